// A library that is loaded while the program runs.
#pragma once
#include <string>

namespace oslib {

class SharedLibrary {
public:
    explicit SharedLibrary(const std::string &file); // as the system finds it
    // From a folder below the one that a variable of the environment names by an absolute path; if it isn't
    // there, as the system finds it. Never from the current folder.
    SharedLibrary(const char *variable, const std::string &folder, const std::string &file);
    ~SharedLibrary();
    SharedLibrary(const SharedLibrary &) = delete;

    void *Find(const char *name) const; // null also when there is no library
    void Keep() { module = nullptr; }   // it stays loaded to the end of the process

private:
    void *module;
};

} // namespace oslib
