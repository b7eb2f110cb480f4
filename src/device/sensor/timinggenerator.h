// The timing generator that only CCDs have. Applications reach its registers past all settings, and cameras
// with one keep the factory's list of hot pixels at other places.
#pragma once
#include "device/sensor/model.h"

namespace sensor {

class RegisterMap;

class TimingGenerator {
public:
    // Numbers of WriteTimingRegister from here on are no registers: they move the picture on the sensor, if
    // it can.
    static constexpr uint32_t moves = 4096;

    virtual ~TimingGenerator() = default;
    virtual FactoryRules GetFactoryRules() const = 0;
    virtual RegisterMap *GetRegisterMap() { return nullptr; }
    virtual void WriteTimingRegister(uint8_t /*value*/, uint32_t number, bool /*apply*/)
    {
        Require(number >= moves);
    }
};

// The rules for a sensor with this generator, or for one without (null).
inline FactoryRules FactoryRulesOf(const TimingGenerator *generator)
{
    return generator ? generator->GetFactoryRules() : FactoryRules();
}

} // namespace sensor
