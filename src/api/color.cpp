// Colour modes, and how a raw frame becomes a picture in them.
#include "api/sensor.h"
#include "device/renderer/edges.h"
#include <algorithm>
#include <iterator>

namespace {

using namespace api;

// VX_CM_PACKED_TRANSFER would have the camera pack 10-bit samples on their way, which none does.
uint32_t WithoutFlag(int32_t colorMode)
{
    const auto mode = static_cast<uint32_t>(colorMode);
    // The value for all modes is passed on whole, because clearing a bit in it could turn it into
    // some other number.
    return mode == VX_COLOR_MODE_ALL ? mode : mode & ~uint32_t{VX_CM_PACKED_TRANSFER};
}

// Starts from the converters listed for the colour mode and lets the sensor's chip decide which of
// them remain.
uint32_t SupportedConverters(const CDevice &camera, uint32_t colorMode)
{
    return camera.Sensor().Chip().Converters(colorMode, camera.colors.Modes().Find(colorMode).supported);
}

// The index is the mode number of vx_SetEdgeEnhancement: mode 1 stands for strength 4, mode 2 for
// strength 16.
constexpr uint8_t edgeModes[] = {0, 4, 16}; // strengths

// Where a strength stands in a list. One that is missing counts as the first.
int PlaceOf(std::span<const uint8_t> strengths, uint8_t strength)
{
    const auto found = std::ranges::find(strengths, strength);
    return found == strengths.end() ? 0 : static_cast<int>(found - strengths.begin());
}

VxIntegerRange GetEdgeRange(CDevice &) { return {0, std::size(renderer::edgeStrengths) - 1, 1}; }

// The engine keeps a strength, while applications count in levels, so the level is searched for
// each time. A strength that is not in the renderer's list reads as level 0.
int GetEdgeLevel(CDevice &camera)
{
    return PlaceOf(renderer::edgeStrengths, camera.engine.GetSettings().edgeStrength);
}

void SetEdgeLevel(CDevice &camera, uint32_t level)
{
    // The level is unsigned, so the upper bound is the only one to test before it is used as an
    // index.
    Require(level < std::size(renderer::edgeStrengths));
    camera.engine.SetEdgeStrength(renderer::edgeStrengths[level]);
}

constexpr Command edgeCommands[] = {
    Row<GetEdgeRange>(VX_EDGE_GET_RANGE),
    Row(VX_EDGE_GET_DEFAULT, [](CDevice &) { return 0; }),
    Row<GetEdgeLevel>(VX_EDGE_GET),
    Row<SetEdgeLevel>(VX_EDGE_SET),
};

// Answers in two stages. The first three questions return their value directly and work without a
// data pointer, even where correction is unavailable; the rest write to data and need both support
// and a pointer.
Answer QueryColorCorrection(const renderer::ColorCorrection &correction, uint32_t question, double *data)
{
    const bool unavailable = correction.GetSupported() == 0;
    switch (question) {
    case VX_QUERY:
        return Value(unavailable ? VX_COLOR_CORRECTION_UNAVAILABLE : static_cast<int>(correction.GetMode()));
    case VX_COLOR_CORRECTION_QUERY_SUPPORTED:
        return Value(static_cast<int>(correction.GetSupported()));
    case VX_COLOR_CORRECTION_QUERY_DEFAULT:
        return Value(static_cast<int>(correction.GetRecommended()));
    }
    Require(!unavailable, error::notSupported);
    CheckPointer(data);
    switch (question) {
    case VX_COLOR_CORRECTION_QUERY_FACTOR:
        *data = correction.GetFactor();
        return {};
    case VX_COLOR_CORRECTION_QUERY_FACTOR_MIN:
        *data = 0;
        return {};
    case VX_COLOR_CORRECTION_QUERY_FACTOR_MAX:
        *data = 1;
        return {};
    case VX_COLOR_CORRECTION_QUERY_FACTOR_DEFAULT:
        *data = 1;
        return {};
    case VX_COLOR_CORRECTION_QUERY_MATRIX:
        // Writes the whole matrix, so data must have room for all its elements and not just for
        // one number.
        std::ranges::copy(correction.Current(), data);
        return {};
    case VX_COLOR_CORRECTION_QUERY_MATRIX_OF_MODE:
        // Here data is input and output: its first element names the mode and is then overwritten
        // by the matrix. The range is tested before the cast, and a NaN fails the comparison too.
        Require(*data >= 0 && *data < 256);
        std::ranges::copy(correction.MatrixOf(static_cast<uint32_t>(*data)), data);
        return {};
    }
    Fail(error::invalidParameter);
}

// Takes the name as an argument so that Call gets the exported function's name and not this
// helper's. The caller works out the size beforehand; 0 means that there is none for the colour
// mode, and then the answer stays unwritten.
int ReturnSize(const char *name, uint32_t handle, int size, uint32_t *answer)
{
    return Call(name, handle, [=](CDevice &) {
        CheckPointer(answer);
        Require(size != 0, error::unspecified);
        *answer = static_cast<uint32_t>(size);
    });
}

} // namespace

int vx_SetColorMode(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (mode == VX_QUERY) return Value(static_cast<int>(camera.capture.GetColorMode()));
        camera.colors.SetMode(WithoutFlag(mode));
        return {};
    });
}

int vx_SetColorConverter(uint32_t handle, int32_t color_mode, uint32_t converter)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const uint32_t mode = WithoutFlag(color_mode);
        // One bit in common with the supported converters is enough, and a converter of 0 is
        // refused for a single mode. For all modes together nothing is tested here.
        Require(mode == VX_COLOR_MODE_ALL || (SupportedConverters(camera, mode) & converter) != 0,
                error::notSupported);
        camera.colors.SetConverter(mode, converter);
    });
}

int vx_GetColorConverter(uint32_t handle, int32_t color_mode, uint32_t *current, uint32_t *default_converter,
                         uint32_t *supported)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto &entry = camera.colors.Modes().Find(WithoutFlag(color_mode));
        // Each pointer is optional, so a caller can ask for just one of the values.
        if (current) *current = entry.current;
        if (default_converter) *default_converter = entry.standard;
        // Uses the number of the entry that was found, not the argument, so that the answer
        // belongs to the same mode as the other two.
        if (supported) *supported = SupportedConverters(camera, entry.mode.number);
    });
}

int vx_SetBayerConversion(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // Answered from the engine's settings before AwakeSensor, so a query leaves a sleeping
        // sensor alone.
        if (mode == VX_QUERY) return Value(static_cast<int>(camera.engine.GetSettings().bayerMode));
        AwakeSensor(camera);
        Require(mode <= VX_BAYER_BEST || mode == VX_BAYER_NEIGHBORS);
        camera.colors.SetBayerConversion(mode);
        return {};
    });
}

int vx_SetColorCorrection(uint32_t handle, uint32_t mode, double *data)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // Questions are numbered from VX_QUERY upwards and real modes below it, so one comparison
        // separates reading from setting.
        if (mode >= VX_QUERY) return QueryColorCorrection(camera.colors.Correction(), mode, data);
        AwakeSensor(camera);
        camera.colors.SetCorrection(mode, data);
        return {};
    });
}

int vx_SetSaturation(uint32_t handle, int32_t u, int32_t v)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const renderer::ColorCorrection &correction = camera.colors.Correction();
        // Adding 0.5 before the cast rounds to the nearest percent. A factor of 1.15 times 100 is
        // slightly below 115 in a double, and would otherwise read back as 114.
        const auto percent = [](double factor) { return Value(static_cast<int>(factor * 100 + 0.5)); };
        // The two query numbers must be looked for before the range test. Each counts in its own
        // argument only, and u is examined first.
        if (u == VX_SATURATION_QUERY_U) return percent(correction.GetSaturationU());
        if (v == VX_SATURATION_QUERY_V) return percent(correction.GetSaturationV());
        // Testing the smaller against 0 and the larger against 200 covers both values. 100 becomes
        // a factor of 1.
        Require(std::min(u, v) >= 0 && std::max(u, v) <= 200);
        Require(camera.Sensor().Chip().GetModel().softwareTones, error::notSupportedByCamera);
        camera.colors.SetSaturation(u / 100.0, v / 100.0);
        return {};
    });
}

int vx_EdgeEnhancement(uint32_t handle, int32_t command, uint32_t *data, int32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(edgeCommands, {}, camera, static_cast<uint32_t>(command), data,
                   static_cast<uint32_t>(size));
    });
}

int vx_SetEdgeEnhancement(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const uint8_t strength = camera.engine.GetSettings().edgeStrength;
        // A strength set through the finer levels may be missing from edgeModes, and PlaceOf then
        // gives 0. Raising that to 1 keeps an enhancement that is on from reading as off: 8 reads
        // as 1, 16 as 2, and only 0 as 0.
        if (mode == VX_QUERY) return Value(strength == 0 ? 0 : std::max(1, PlaceOf(edgeModes, strength)));
        Require(mode < std::size(edgeModes));
        camera.engine.SetEdgeStrength(edgeModes[mode]);
        return {};
    });
}

int vx_RetrievePixelsizeFromColormode_B(uint32_t handle, uint16_t color_mode, uint32_t *bytes)
{
    return ReturnSize(__func__, handle, formats::ColorModeBytesPerPixel(color_mode), bytes);
}

int vx_RetrievePixelsizeFromColormode_b(uint32_t handle, uint16_t color_mode, uint32_t *bits)
{
    return ReturnSize(__func__, handle, formats::ColorModeBitsPerPixel(color_mode), bits);
}
