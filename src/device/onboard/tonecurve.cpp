/*
 * Decides where a camera's curve and gamma take effect and brings the camera's own table into line
 * with that. PlanCurve works from settings and facts alone: SupportOf finds what the camera and
 * the conversion could do, and StateOf picks one of the two places or neither. ToneCurve keeps the
 * settings and the last plan. A change goes through Apply, then PlanCurve, then ApplyPlan, because
 * ForCamera and ForConversion read the settings through the flags of the stored plan and would
 * pair new values with an old place if no new plan followed.
 */
#include "device/onboard/tonecurve.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/boards.h"
#include "devicedriver/cdriver.h"
#include <algorithm>
#include <utility>

using devicedriver::CurveRecord;
using formats::PixelLayout;
using renderer::Curve;
using Table = CurveFacts::Table;

namespace {

constexpr uint32_t cameraBits = 12;
constexpr double minGamma = int{VX_GAMMA_MIN} / 100.0, maxGamma = int{VX_GAMMA_MAX} / 100.0;

Curve Combine(const renderer::Toning &toning)
{
    return (toning.curve ? toning.curve : Curve::Straight())->WithGamma(toning.gamma);
}

// Whether the conversion passes samples on without a curve: YCbCr as the camera sends it, and raw ones.
bool LeavesCurveOut(const CurveFacts &facts)
{
    const PixelLayout &layout = formats::LayoutOf(facts.colorMode);
    return layout.family == PixelLayout::YCbCr && (layout.raw || facts.color == formats::ColorKind::YCbCr);
}

VxLutSupport SupportOf(const CurveSettings &settings, const CurveFacts &facts)
{
    const bool raw = facts.IsRaw(), grey = facts.IsGreyOfMono();
    const bool converted = facts.converter != VX_CONVERTER_HARDWARE && facts.colorMode != VX_CM_JPEG &&
                           (facts.converter != VX_CONVERTER_JPEG || facts.color == formats::ColorKind::YCbCr);
    VxLutSupport support{};
    // The camera has a table for each colour only where it makes the colours itself.
    if (facts.TableKind() != Table::None && (!raw || settings.rawToo))
        support.camera_channels = facts.TableKind() == Table::One || grey || converted || raw ? 1 : 3;
    // One table serves the three colours alike. A colour camera with table kind One and a curve
    // whose red and blue differ gets 1 channel but no support, and so 0 bits; with the curve off,
    // the gamma alone fits again.
    support.camera =
        support.camera_channels == 3 ||
        (support.camera_channels == 1 && (grey || !settings.on || settings.curve->ChannelsEqual()));
    support.camera_bits = support.camera ? cameraBits : 0;

    if (devicedriver::InterfaceOf(facts.boardType) == devicedriver::interface::talvo) return support;
    if (converted) support.conversion_channels = grey ? 1 : 3;
    support.conversion = converted && !raw && !LeavesCurveOut(facts);
    if (support.conversion)
        support.conversion_bits = std::clamp<uint32_t>(formats::LayoutOf(facts.colorMode).bits[0], 8, 12);
    return support;
}

// What the old functions have always reported: most cameras take only the gamma.
uint32_t OldState(uint32_t what, const CurveSettings &settings, const CurveFacts &facts)
{
    const Table table = facts.TableKind();
    const bool whole =
        table == Table::One || (table != Table::None && facts.converter == VX_CONVERTER_HARDWARE);
    // A camera that isn't whole loses the curve bit here, so a curve without gamma ends as 0. With
    // both set and the conversion in software, a colour camera of kind Three keeps the gamma in
    // the camera, while one of kind ThreeOnUsb has it in the conversion.
    if (!whole) what &= VX_LUT_WITH_GAMMA;
    if (!what) return 0;
    const bool color = facts.color != formats::ColorKind::Mono;
    const bool converted = table == Table::None || (!whole && table == Table::ThreeOnUsb && color);
    if (facts.IsRaw() && (converted || !settings.rawToo)) return VX_LUT_NOT_APPLIED;
    return what | (converted ? VX_LUT_IN_CONVERSION : VX_LUT_IN_CAMERA);
}

uint32_t StateOf(const CurveSettings &settings, const CurveFacts &facts, const VxLutSupport &support)
{
    const uint32_t what =
        (settings.Toning().curve ? VX_LUT_WITH_CURVE : 0) | (settings.gamma != 1 ? VX_LUT_WITH_GAMMA : 0);
    if (!what) return 0;
    if (settings.place == VX_LUT_LOCATION_OLD) {
        const uint32_t word = OldState(what, settings, facts);
        const bool lost = (word & VX_LUT_IN_CONVERSION) && LeavesCurveOut(facts);
        return lost ? uint32_t{VX_LUT_NOT_APPLIED} : word;
    }
    // With VX_LUT_LOCATION_ANY both tests let the place through, so the camera wins. A place that
    // was asked for by name has no fallback: without support there, the result is
    // VX_LUT_NOT_APPLIED.
    if (support.camera && settings.place != VX_LUT_LOCATION_CONVERSION) return what | VX_LUT_IN_CAMERA;
    if (support.conversion && settings.place != VX_LUT_LOCATION_CAMERA) return what | VX_LUT_IN_CONVERSION;
    return VX_LUT_NOT_APPLIED;
}

std::array<CurveRecord, 2> HalvesOf(const Curve &curve)
{
    constexpr int full = 1 << cameraBits; // a piece may end there, but not start
    std::array<CurveRecord, 2> halves{{{.command = CurveRecord::lower}, {.command = CurveRecord::upper}}};
    // Even entries start a piece and odd ones end it. A curve value of 1 thus becomes 4095 at an
    // even index and 4096 at an odd one, and 0.5 becomes 2048 at both; fractions are cut off.
    for (size_t color = 0; color < 3; color++)
        for (size_t i = 0; i < 2 * CurveRecord::size; i++)
            halves[i / CurveRecord::size].values[color][i % CurveRecord::size] = static_cast<uint16_t>(
                std::min(static_cast<int>(curve.channels[color][i] * full), i % 2 ? full : full - 1));
    return halves;
}

} // namespace

renderer::Toning CurveSettings::Toning() const
{
    return {on && *curve != *Curve::Straight() ? curve : nullptr, gamma};
}

Curve CurveSettings::Combined() const { return Combine(Toning()); }

Table CurveFacts::TableKind() const
{
    // The order decides: the sensor's own table goes before that of the board, and boards with
    // three curves are told apart before the test that gives newer colour network boards none.
    if (sensorTable) return Table::One;
    if (!(abilities & CurveRecord::ability)) return Table::None;
    const devicedriver::BoardKind board = devicedriver::KindOfBoard(boardType);
    if (board.threeCurves) return Table::Three;
    if (board.newerNetwork && color != formats::ColorKind::Mono) return Table::None;
    const uint8_t interface = devicedriver::InterfaceOf(boardType);
    if (interface == devicedriver::interface::usb3) return Table::ThreeOnUsb;
    return interface == devicedriver::interface::network ? Table::One : Table::None;
}

bool CurveFacts::IsRaw() const
{
    const PixelLayout &layout = formats::LayoutOf(colorMode);
    return layout.raw && layout.family == PixelLayout::Grey;
}

bool CurveFacts::IsGreyOfMono() const
{
    const PixelLayout &layout = formats::LayoutOf(colorMode);
    return color == formats::ColorKind::Mono && !layout.raw &&
           (layout.family == PixelLayout::Grey ||
            (layout.family == PixelLayout::YCbCr && colorMode != VX_CM_CBYCRY_PACKED));
}

CurvePlan PlanCurve(const CurveSettings &settings, const CurveFacts &facts)
{
    const VxLutSupport support = SupportOf(settings, facts);
    const uint32_t word = StateOf(settings, facts, support);
    const uint32_t bits = word & VX_LUT_IN_CAMERA       ? support.camera_bits
                          : word & VX_LUT_IN_CONVERSION ? support.conversion_bits
                                                        : 0;
    return {{settings.on, word, settings.place, bits}, support};
}

void ToneCurve::Apply(Settings next)
{
    Require(next.gamma >= minGamma && next.gamma <= maxGamma);
    Require(next.place <= VX_LUT_LOCATION_CONVERSION || next.place == VX_LUT_LOCATION_OLD);
    // The limited copy is a new object, as others may share the curve that was passed in. A curve
    // that is off is kept as it came.
    if (const Curve limited = next.curve->Limited(); next.on && limited != *next.curve)
        next.curve = std::make_shared<const Curve>(limited);
    settings = std::move(next);
    // The next ApplyPlan then writes to the camera even if its table was off before.
    knownOff = false;
}

renderer::Toning ToneCurve::PartIn(uint32_t place) const
{
    return {plan.Has(place | VX_LUT_WITH_CURVE) ? settings.curve : nullptr,
            plan.Has(place | VX_LUT_WITH_GAMMA) ? settings.gamma : 1};
}

void ToneCurve::ApplyPlan(const CurvePlan &next, const CurveFacts &facts, CDriver &driver)
{
    // Comes first, as WriteTable takes its values through ForCamera from this plan.
    plan = next;
    if (!(facts.abilities & CurveRecord::ability) && !facts.sensorTable) return;
    const auto switchOff = [&] {
        if (facts.sensorTable) return facts.sensorTable({});
        driver.WriteAbility(CurveRecord::ability, CurveRecord(), AbilityHeader::pass);
    };
    const bool off = !plan.Has(VX_LUT_IN_CAMERA);
    // The exchange stores the new state and gives the old one: the writing is skipped only if the
    // table was off and is to stay off.
    if (std::exchange(knownOff, off) && off) return;
    const KEM_RETURN_CODE code = CodeOf([&] { off ? switchOff() : WriteTable(facts, driver); });
    if (code == error::none) return;
    knownOff = false;
    Attempt(switchOff); // the camera may hold half a table
    plan.state.flags = VX_LUT_NOT_APPLIED;
    plan.state.bits = 0;
    Fail(code == error::noCamera ? code : error::unspecified);
}

void ToneCurve::WriteTable(const CurveFacts &facts, CDriver &driver) const
{
    const auto halves = HalvesOf(Combine(ForCamera()));
    // Compared after rounding to table steps: a gamma so near 1 that no entry changes leaves the
    // table off, unless it is forced. For a sensor's own table that means an empty list.
    const bool on = settings.forced || halves != HalvesOf(*Curve::Straight());
    if (facts.sensorTable) {
        std::vector<uint16_t> red;
        for (const CurveRecord &half : halves)
            for (size_t i = 0; on && i < CurveRecord::size; i++) red.push_back(half.values[0][i]);
        return facts.sensorTable(red);
    }
    for (CurveRecord half : halves) {
        if (settings.forced) half.command += CurveRecord::forced;
        // Marks a curve that isn't straight even if it is switched off. Apply limits only curves
        // that are on, hence the limiting here.
        if (settings.curve->Limited() != *Curve::Straight()) half.command += CurveRecord::ownCurve;
        driver.WriteAbility(CurveRecord::ability, half, on ? AbilityHeader::apply : AbilityHeader::pass);
    }
}
