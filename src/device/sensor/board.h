// All that a sensor sees of its camera.
#pragma once
#include "devicedriver/cdriver.h"
#include <cstdint>

namespace sensor {

// Constant while the camera is open.
struct BoardFacts {
    uint8_t type = 0;      // its upper four bits are the interface: 0x40, 0x60, 0x80, 0xE0, 0xF0
    uint32_t features = 0; // one bit for each camera feature that exists
    bool fullRateLink = false;
    bool highClock = false; // takes the sensor's highest clocks only
    bool mode2 = false;     // second kind of data link
    bool anyClock = false;  // pixel clocks without rounding
    uint8_t Interface() const { return type & 0xF0; }
};

class Board {
public:
    virtual ~Board() = default;

    const BoardFacts &Facts() const { return facts; }
    CDriver &Driver() const { return driver; }

    virtual uint32_t ColorMode() const = 0;
    virtual uint32_t Converter() const = 0; // selected for the colour mode; 8: the camera sends 8 bits

    // Words of the capture configuration that depend on the sensor's timing.
    virtual void SetTimingWord(uint32_t value) = 0;
    virtual void SetSensorFlags(uint32_t value) = 0;

    // Keeps the transfer of frames still while the sensor is reprogrammed. Guards nest: only the outermost
    // one stops and restarts capture.
    class Pause {
    public:
        explicit Pause(Board &board) : board(board) { board.Suspend(); }
        ~Pause() { board.Resume(); }
        Pause(const Pause &) = delete;

    private:
        Board &board;
    };

    static void Wait(uint32_t milliseconds);

protected:
    Board(CDriver &driver, const BoardFacts &facts) : driver(driver), facts(facts) {}
    virtual void Suspend() = 0;
    virtual void Resume() noexcept = 0;

private:
    CDriver &driver;
    BoardFacts facts;
};

} // namespace sensor
