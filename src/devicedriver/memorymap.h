// What lies where in a camera's memory, a row for each place. Code that uses one takes it from here.
#pragma once
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace devicedriver {

struct MemoryPlace {
    enum Area : uint32_t {
        Board = 1,
        Sensor = 2,
        Id = 3,
        Eeprom = 4,
        HotPixels = 5,
        Settings = 8,
        User = 19,
        Link = 20,
        Lens = 22
    };
    // The sensors with which a camera has the place. What is only another view of a place belongs to nobody.
    enum Family : uint32_t {
        Nobody = 0,
        Ad9895 = 1,
        T3 = 2,
        Micron = 4,
        Cmosis = 8,
        Python = 16,
        E2v = 32,
        Others = 64,
        Cmos = Micron | Cmosis | Python | E2v | Others,
        All = Ad9895 | T3 | Cmos
    };

    Area area;
    uint32_t offset, size;
    Family family = All;

    constexpr uint32_t End() const { return offset + size; }
    constexpr bool Overlaps(const MemoryPlace &other) const
    {
        return area == other.area && (family & other.family) && offset < other.End() && other.offset < End();
    }
};

struct MemoryMap {
    using enum MemoryPlace::Area;
    using Of = MemoryPlace;

    // clang-format off
    MemoryPlace boardId            {Board,     0x0000,     8};
    MemoryPlace board              {Board,     0x1F00,    64};

    MemoryPlace sensorId           {Sensor,    0x0000,     3};
    MemoryPlace boardSubType       {Sensor,    0x0006,     2};
    // The factory's hot pixels: 5 bytes, and 4 for each. They end where the family keeps something else.
    MemoryPlace ad9895HotPixels    {Sensor,    0x0020, 5 + 4 * 20, Of::Ad9895};
    MemoryPlace t3HotPixels        {Sensor,    0x0020, 5 + 4 * 502, Of::T3};
    MemoryPlace hotPixels          {Sensor,    0x0020, 5 + 4 * 1014, Of::Cmos};
    MemoryPlace ad9895Calibration  {Sensor,    0x0080,   739, Of::Ad9895};
    MemoryPlace t3Calibration      {Sensor,    0x0800,   740, Of::T3};
    MemoryPlace t3Voltage          {Sensor,    0x1B00,     5, Of::T3};
    MemoryPlace micronCalibration  {Sensor,    0x1000,    40, Of::Micron};
    MemoryPlace noiseHeader        {Sensor,    0x1B10,    16};
    MemoryPlace secondNoiseHeader  {Sensor,    0x1B20,    16};
    MemoryPlace partNumber         {Sensor,    0x1BD0,    11, Of::Python};
    MemoryPlace measuredNoise      {Sensor,    0x2000, 35328, Of::Python};
    MemoryPlace factoryNoise       {Sensor,    0x2000, 10240, Of::Cmosis};
    MemoryPlace secondFactoryNoise {Sensor,    0x4800,  8192, Of::Cmosis};
    MemoryPlace cmosisBlackLevels  {Sensor,    0x6800,    12, Of::Cmosis};
    MemoryPlace e2vBlackLevels     {Sensor,    0x6800,     8, Of::E2v};

    MemoryPlace cameraId           {Id,        0x0000,     1};

    MemoryPlace parameterSet       {Eeprom,    0x0000,   512};
    MemoryPlace secondParameterSet {Eeprom,    0x0200,   512};
    MemoryPlace configurationBlock {Eeprom,    0x0000,   512, Of::Nobody}; // the parameter set as bytes
    MemoryPlace userBytes          {Eeprom,    0x0400,    64};
    MemoryPlace revision           {Eeprom,    0x0480,   132};

    MemoryPlace addedHotPixels     {HotPixels, 0x0000,  2304};
    MemoryPlace settings           {Settings,  0x0000,     8};
    MemoryPlace persistent         {User,      0x0000, 65535};
    MemoryPlace link               {Link,      0x0000,   140};
    MemoryPlace lensBoard          {Lens,      0x0000,    15};
    // clang-format on
};
inline constexpr MemoryMap memoryMap;

constexpr uint32_t PixelsIn(const MemoryPlace &list) { return (list.size - 5) / 4; }

static_assert(
    [] {
        constexpr size_t count = sizeof(MemoryMap) / sizeof(MemoryPlace);
        const auto places = std::bit_cast<std::array<MemoryPlace, count>>(memoryMap);
        for (size_t i = 0; i < count; i++)
            for (size_t j = 0; j < i; j++)
                if (places[i].Overlaps(places[j])) return false;
        return true;
    }(),
    "Two places overlap that one camera can have.");

} // namespace devicedriver
