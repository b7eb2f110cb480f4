// Puts pixels into X11 windows and pixmaps of the application, through shared memory where the server takes
// it. It connects when it is first needed. One thread at a time. Select and Put wait for the server, which
// may take long: some window managers hold it while a window is moved.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace oslib {

struct Extent {
    int width = 0, height = 0;
    bool operator==(const Extent &) const = default;
};

class Screen {
public:
    // Hears of each new drawable and of each step that fails. A failure that repeats with each picture is
    // reported once.
    using Log = void (*)(uint32_t drawable, const std::string &line);
    explicit Screen(Log log = nullptr);
    ~Screen();

    // Chooses where the next picture goes, and waits until the server has the last one. Nothing without a
    // server, without such a drawable, and for one that has a palette.
    std::optional<Extent> Select(uint32_t drawable);
    // After Select: room for the picture, as pixels of 0xFFRRGGBB in lines without gaps.
    uint32_t *Prepare(Extent size);
    void Put(int x, int y);

private:
    struct State;
    const Log log;
    std::unique_ptr<State> state;
};

} // namespace oslib
