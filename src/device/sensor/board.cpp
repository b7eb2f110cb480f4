/*
 * Turns requests for cropping, colour gains, reductions and test images into ability records for
 * the driver, and derives the trigger modes from the board's facts. These facts choose the path:
 * without the ability, cropping does nothing, colour gains go to the software conversion, and the
 * questions for reductions and test images give 0. TestImages and SetTestImage have to branch
 * alike, because boards that number their images take a different record from those with newer
 * logic.
 */
#include "device/sensor/board.h"
#include "device/sensor/model.h"
#include "devicedriver/abilityrecords.h"
#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <numeric>

namespace sensor {
namespace {

using ability::colorGains, ability::testImages;

// The test images of boards that take the number of one, in the order of these numbers.
constexpr uint32_t numberedImages[] = {VX_TEST_IMAGE_GRAY_STRIPES,
                                       VX_TEST_IMAGE_COLOR_STRIPES,
                                       VX_TEST_IMAGE_MOVING_GRAY_STRIPES,
                                       VX_TEST_IMAGE_MOVING_COLOR_STRIPES,
                                       VX_TEST_IMAGE_BOARD_1,
                                       VX_TEST_IMAGE_BOARD_2,
                                       VX_TEST_IMAGE_BOARD_3};

// The three pairs are the 24 bytes that the header announces. SetTestImage sends six words in the
// same order, with value and phase last.
struct TestImageRecord {
    AbilityHeader header{testImages, AbilityHeader::apply, 24};
    uint32_t image[2] = {}, reported[2] = {}, values[2] = {};
};

} // namespace

void Board::Crop(uint32_t ability, int first, int count) const
{
    if (!facts.Has(ability)) return;
    const std::array words{static_cast<uint16_t>(first), static_cast<uint16_t>(count)};
    driver.WriteAbility(ability, words, count ? AbilityHeader::apply : AbilityHeader::pass);
}

uint32_t BoardFacts::TriggerModes() const
{
    constexpr uint32_t bothEdges = VX_TRIGGER_FALLING | VX_TRIGGER_RISING, bySoftware = 4;
    if (Interface() == devicedriver::interface::multicast) return VX_TRIGGER_SOFTWARE;
    if (IsNetwork())
        return bothEdges | VX_TRIGGER_SOFTWARE | VX_TRIGGER_WHILE_LOW | VX_TRIGGER_WHILE_HIGH |
               VX_TRIGGER_LIVE;
    const uint32_t edges = triggerInputs & bothEdges;
    // The product moves both edge bits to their synchronous flags at once, so edges 3 gives 3 *
    // VX_TRIGGER_FALLING_SYNC. This needs the two synchronous flags to be neighbours, as the plain
    // ones are.
    return edges | (TakesSynchronousTriggers() ? edges * VX_TRIGGER_FALLING_SYNC : 0) |
           (triggerInputs & bySoftware ? VX_TRIGGER_SOFTWARE : 0);
}

void Board::SetColorGains(double red, double green, double blue)
{
    if (!facts.Has(colorGains)) return SetSoftwareColorGains(red, green, blue);
    // Fixed point with 8 fractional bits: 1.5 becomes 384. Factors have to stay below 16, as only
    // 12 bits are kept.
    const auto code = [](double factor) { return static_cast<uint32_t>(factor * 256) & 0xFFF; };
    driver.WriteAbility(colorGains, std::array{1U, code(red), code(green), code(blue)});
}

uint32_t Board::ReadReductions(uint32_t vertical, uint32_t horizontal) const
{
    const auto factors = [&](uint32_t ability) -> uint32_t { // bit f - 1: factor f
        return facts.Has(ability) ? driver.ReadAbility<std::array<uint32_t, 2>>(ability)[0] : 0;
    };
    const uint32_t ofLines = factors(vertical), ofColumns = factors(horizontal);
    uint32_t modes = 0;
    for (int factor = 2; factor <= 16; factor++) {
        // The mode has the factor in both directions, and the masks keep the one on offer. If
        // ofLines is binary 1010, lines can be reduced by 2 and by 4.
        const ModeWord bits = ModeWord::Of(factor, factor);
        if (ofLines >> (factor - 1) & 1) modes |= bits.bits & ModeWord::vertical;
        if (ofColumns >> (factor - 1) & 1) modes |= bits.bits & ModeWord::horizontal;
    }
    return modes;
}

uint32_t Board::TestImages() const
{
    if (!facts.Has(testImages)) return 0;
    if (facts.Kind().numbersTestImages)
        return std::accumulate(std::begin(numberedImages), std::end(numberedImages), 0u, std::bit_or());
    if (!facts.HasNewerLogic()) return 0;
    TestImageRecord record;
    driver.Control(devicedriver::Request::ReadAbility, record);
    return record.reported[0];
}

void Board::SetTestImage(uint32_t image, uint32_t value, uint32_t phase)
{
    if (facts.Kind().numbersTestImages) {
        // The position in the list is what the board gets, so colour stripes go as 1. For image 0
        // the result isn't used.
        const auto number = std::ranges::find(numberedImages, image) - std::begin(numberedImages);
        driver.WriteAbility(testImages,
                            image ? std::array{2U, static_cast<uint32_t>(number)} : std::array{0U, 0U},
                            image ? AbilityHeader::apply : AbilityHeader::pass);
    } else if (facts.HasNewerLogic()) {
        driver.WriteAbility(testImages, std::array{image, 0U, 0U, 0U, value, phase});
    }
}

} // namespace sensor
