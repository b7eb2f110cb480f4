// Gains, black level and test images of the MT9P001.
#include "device/sensor/micron/mt9p001.h"
#include <algorithm>

namespace sensor {

using namespace chips::micron;

namespace {

// One row per test image. The code goes to the pattern register, takesValue is the one register
// that gets the value chosen by the user, and max is the highest value offered for it.
struct Pattern {
    uint32_t image;
    uint8_t code;
    uint8_t takesValue = 0; // register
    uint16_t max = 0;
    uint16_t green = 0, red = 0, blue = 0; // brightness; bars take turns with that of green and of blue
};
// The row for image 0 must stay first, because PatternOf falls back on it.
constexpr Pattern patterns[] = {
    {0, 0x00},
    {VX_TEST_IMAGE_WHITE, 0x01, 0, 0, 0xFFFF, 0xFFFF, 0xFFFF},
    {VX_TEST_IMAGE_BLACK, 0x01},
    {VX_TEST_IMAGE_HORIZONTAL_RAMP, 0x09},
    {VX_TEST_IMAGE_VERTICAL_RAMP, 0x11},
    {VX_TEST_IMAGE_DIAGONAL_RAMP, 0x19},
    {VX_TEST_IMAGE_COLOR_BARS, 0x41},
    {VX_TEST_IMAGE_LEVEL, 0x21, testValue, 4095},
    {VX_TEST_IMAGE_HORIZONTAL_BARS, 0x31, testBarWidth, 255, 0, 0, 0xFFFF},
    {VX_TEST_IMAGE_VERTICAL_BARS, 0x39, testBarWidth, 255, 0, 0, 0xFFFF},
    {VX_TEST_IMAGE_RED, 0x01, testRed, 4095},
    {VX_TEST_IMAGE_GREEN, 0x01, testGreen, 4095},
    {VX_TEST_IMAGE_BLUE, 0x01, testBlue, 4095},
};

const Pattern &PatternOf(uint32_t image)
{
    const auto found = std::ranges::find(patterns, image, &Pattern::image);
    // An unknown image counts as none, so its range is 0 to 0.
    return found != std::end(patterns) ? *found : patterns[0];
}

} // namespace

// A gain register holds the digital gain above the analog one, both in eighths.
void Mt9p001::AppendGains(RegisterBatch &batch) const
{
    const Gains &gains = state.gains;
    // A monochrome chip has one register for all. Gain 48 gives 0x013E, 49 gives 0x013F, and from
    // there each step adds 0x0100.
    if (!IsColor())
        return batch.Put(row.gains.master,
                         gains.master < 49 ? 0x010E + gains.master : (gains.master - 48) << 8 | 0x3F);
    // An analog stage doubles higher gains, so that the digital gain can be half as high.
    const bool doubled = revised && gains.master >= 9;
    // Gain 20 on a revised chip gives 1 + 11 / 2 = 6 and sets the doubling bit; otherwise it gives
    // 21.
    const int digital = 1 + (doubled ? (gains.master - 9) / 2 : gains.master);
    AppendColorGains(batch, [&](int gain) { return digital << 8 | doubled << 6 | (gain / 2 + 9 + revised); });
}

Amplification Mt9p001::AmplificationAt(int gain) const
{
    if (!IsColor()) return {Percent(gain < 49 ? 1 + gain / 14.0 : 4.5 * (1 + (gain - 49) / 9.0))};
    // With doubling, two neighbouring gains share a digital code, so the even one reports what the
    // odd one below it reaches: 10 counts as 9, and 12 as 11.
    const int reached = revised && gain > 8 ? (gain - 1) | 1 : gain, min = 9 + revised;
    uint32_t master = Percent((reached + 9) / 9.0), color = Percent(double(gain / 2 + min) / min);
    if (revised) { // as it was measured
        master = static_cast<uint32_t>((master - 100) * 1.02 + 100);
        color = static_cast<uint32_t>((color - 100) / 1.04 + 100);
    }
    return {master, color};
}

void Mt9p001::AppendBlackLevel(RegisterBatch &batch) const
{
    // The setting moves either the target of the automatic or the manual offsets, and the unused
    // side is set to 0. By hand, level 0 gives 447 and level 255 gives 511.
    const bool manual = !state.automaticBlackLevel;
    batch.Put(blackOffset, manual ? 0 : 2 * state.blackLevel);
    batch.Put(blackControl, manual, 0x0001);
    if (!model.blackLevelKinds.switches) return;
    for (const uint32_t offset : manualOffsets)
        batch.Put(offset, manual ? (state.blackLevel + 1) / 4 + 447 : 0);
}

std::pair<uint32_t, uint32_t> Mt9p001::TestImageRange(uint32_t image) const
{
    return {0, PatternOf(image).max};
}

void Mt9p001::AppendTestImage(RegisterBatch &batch) const
{
    const TestImage test = OwnTestImage();
    const Pattern &shown = PatternOf(test.image);
    batch.Put(readMode, test.image ? 0 : 0x0040, 0x0040); // no line is corrected by its dark pixels
    batch.Put(testPattern, shown.code);
    // All these registers are written for every image, so that no value of an earlier image stays
    // behind.
    for (const auto &[address, value] :
         std::initializer_list<std::pair<uint8_t, uint32_t>>{{testGreen, shown.green},
                                                             {testRed, shown.red},
                                                             {testBlue, shown.blue},
                                                             {testBarWidth, 0},
                                                             {testValue, 0}})
        batch.Write(address, address == shown.takesValue ? test.value : value);
}

} // namespace sensor
