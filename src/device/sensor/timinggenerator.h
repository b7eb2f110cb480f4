// What only a CCD has: a timing generator, whose registers applications reach past all settings, and rules of
// its own for the factory's list of hot pixels.
#pragma once
#include "device/sensor/model.h"

namespace sensor {

class RegisterMap;

class TimingGenerator {
public:
    // Numbers from here on are no registers: they move the picture, where a sensor can do that.
    static constexpr uint32_t moves = 4096;

    virtual ~TimingGenerator() = default;
    virtual FactoryRules RulesOfFactoryList() const = 0;
    virtual RegisterMap *GetRegisterMap() { return nullptr; }
    virtual void WriteTimingRegister(uint8_t /*value*/, uint32_t number, bool /*apply*/)
    {
        Require(number >= moves);
    }
};

// The rules of any sensor; null: it has no generator.
inline FactoryRules FactoryRulesOf(const TimingGenerator *generator)
{
    return generator ? generator->RulesOfFactoryList() : FactoryRules();
}

} // namespace sensor
