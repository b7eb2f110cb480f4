#include "oslib/sharedlibrary.h"
#include <cstdlib>
#include <dlfcn.h>

namespace oslib {
namespace {

std::string PathOf(const char *variable, const std::string &folder, const std::string &file)
{
    const char *root = ::secure_getenv(variable);
    return root && *root == '/' ? root + ("/" + folder + "/" + file) : file;
}

} // namespace

SharedLibrary::SharedLibrary(const std::string &file) : module(::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL))
{
}

SharedLibrary::SharedLibrary(const char *variable, const std::string &folder, const std::string &file)
    : SharedLibrary(PathOf(variable, folder, file))
{
    if (!module) module = ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
}

SharedLibrary::~SharedLibrary()
{
    if (module) ::dlclose(module);
}

void *SharedLibrary::Find(const char *name) const { return module ? ::dlsym(module, name) : nullptr; }

} // namespace oslib
