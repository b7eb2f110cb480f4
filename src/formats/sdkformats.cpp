/*
 * Translates between pixel types, the codes of frames and the names of entries by searching one
 * constant table, and works out from the list of a camera's entries what it can send. The lookups
 * by code, type or name go through RowOf, which answers a failed search with an empty row instead
 * of an error. PixelFormatNameOf picks the entry that gives a type directly, and SubstituteFor
 * builds on it to search a second table for a replacement. Nothing here changes state, so the
 * functions can be called in any order.
 */
#include "formats/sdkformats.h"
#include <algorithm>

namespace formats {
namespace {

using enum PixelType;

// One entry of "PixelFormat". It has the name of its pixel type.
struct SdkFormat {
    // These defaults are also the answer to a failed lookup: no type, code 0 and no particular
    // colour mode.
    PixelType type = Invalid;
    uint32_t code = 0;
    // A row with sentAs equal to its own type is the entry to select for that type. One that has
    // sentAs but no raw counts as packed in PixelFormatNameOf.
    PixelType sentAs = Invalid, raw = Invalid; // what a camera that offers it can send
    uint16_t colorMode = VX_COLOR_MODE_ALL;
};

// A frame only carries its code. Where two rows have the same code, the first one is taken.
// clang-format off
constexpr SdkFormat sdkFormats[] = {
    {Raw8,              0x01080009},
    {Mono8,             0x01080001, Mono8,      Raw8,    VX_CM_MONO8},
    {Mono10,            0x01100003, Mono10,     Raw10,   VX_CM_MONO10},
    {Mono12,            0x01100005, Mono12,     Raw12,   VX_CM_MONO12},
    {Mono10p,           0x010A0046, Mono10p,    Invalid, VX_CM_MONO10},
    {Mono12p,           0x010C0047, Mono12p,    Invalid, VX_CM_MONO12},
    {Mono10g40ORVO,     0x4000000F, Mono10,     Raw10},
    {Mono12g24ORVO,     0x4000001F, Mono12,     Raw12},
    {BayerRG8,          0x01080009, BayerRG8,   Raw8,    VX_CM_BGR8_PACKED},
    {BayerGR8,          0x01080008, BayerRG8,   Raw8,    VX_CM_BGR8_PACKED},
    {BayerGB8,          0x0108000A, BayerRG8,   Raw8,    VX_CM_BGR8_PACKED},
    {BayerBG8,          0x0108000B, BayerRG8,   Raw8,    VX_CM_BGR8_PACKED},
    {BayerRG10,         0x0110000D, BayerRG10,  Raw10,   VX_CM_BGR10_UNPACKED},
    {BayerGR10,         0x0110000C, BayerRG10,  Raw10,   VX_CM_BGR10_UNPACKED},
    {BayerGB10,         0x0110000E, BayerRG10,  Raw10,   VX_CM_BGR10_UNPACKED},
    {BayerBG10,         0x0110000F, BayerRG10,  Raw10,   VX_CM_BGR10_UNPACKED},
    {BayerRG12,         0x01100011, BayerRG12,  Raw12,   VX_CM_BGR12_UNPACKED},
    {BayerGR12,         0x01100010, BayerRG12,  Raw12,   VX_CM_BGR12_UNPACKED},
    {BayerGB12,         0x01100012, BayerRG12,  Raw12,   VX_CM_BGR12_UNPACKED},
    {BayerBG12,         0x01100013, BayerRG12,  Raw12,   VX_CM_BGR12_UNPACKED},
    {BayerRG10p,        0x010A0058, BayerRG10p, Invalid, VX_CM_BGR10_PACKED},
    {BayerGR10p,        0x010A0056, BayerRG10p, Invalid, VX_CM_BGR10_PACKED},
    {BayerGB10p,        0x010A0054, BayerRG10p, Invalid, VX_CM_BGR10_PACKED},
    {BayerBG10p,        0x010A0052, BayerRG10p, Invalid, VX_CM_BGR10_PACKED},
    {BayerRG12p,        0x010C0059, BayerRG12p, Invalid, VX_CM_BGR12_UNPACKED},
    {BayerGR12p,        0x010C0057, BayerRG12p, Invalid, VX_CM_BGR12_UNPACKED},
    {BayerGB12p,        0x010C0055, BayerRG12p, Invalid, VX_CM_BGR12_UNPACKED},
    {BayerBG12p,        0x010C0053, BayerRG12p, Invalid, VX_CM_BGR12_UNPACKED},
    {BayerRG10g40ORVO,  0x40000001, BayerRG10,  Raw10},
    {BayerGR10g40ORVO,  0x40000003, BayerRG10,  Raw10},
    {BayerGB10g40ORVO,  0x40000002, BayerRG10,  Raw10},
    {BayerBG10g40ORVO,  0x40000004, BayerRG10,  Raw10},
    {BayerRG12g24ORVO,  0x40000011, BayerRG12,  Raw12},
    {BayerGR12g24ORVO,  0x40000013, BayerRG12,  Raw12},
    {BayerGB12g24ORVO,  0x40000012, BayerRG12,  Raw12},
    {BayerBG12g24ORVO,  0x40000014, BayerRG12,  Raw12},
    {RGB8,              0x02180014, RGB8,       Invalid, VX_CM_RGB8_PACKED},
    {BGR8,              0x02180015, BGR8,       Invalid, VX_CM_BGR8_PACKED},
    {RGB10p32,          0x0220001D, RGB10p32,   Invalid, VX_CM_RGB10_PACKED},
    {BGR10p32,          0x0220001E, BGR10p32,   Invalid, VX_CM_BGR10_PACKED},
    {RGBa10,            0x0240005F, RGB10},
    {BGRa10,            0x0240004C, BGR10},
    {RGBa12,            0x02400061, RGB12},
    {BGRa12,            0x0240004E, BGR12},
    {RGB8a32,           0x02200016},
    {BGR8a32,           0x02200017},
    {RGB10,             0x02300018},
    {BGR10,             0x02300019},
    {RGB12,             0x0230001A},
    {BGR12,             0x0230001B},
    {Raw10,             0x0110000D},
    {Raw12,             0x01100011},
};

// What can stand for a plain pixel type, the best first.
constexpr struct {
    // The row of BayerRG10 fills all nine places, so a tenth substitute doesn't compile until the
    // array is made larger.
    PixelType plain, others[9];
} substitutes[] = {
    {Mono10,    {Mono10g40ORVO}},
    {Mono12,    {Mono12g24ORVO}},
    {BayerRG8,  {BayerGB8, BayerGR8, BayerBG8}},
    {BayerRG10, {BayerGR10, BayerGB10, BayerBG10, BayerGR10g40ORVO, BayerBG10g40ORVO, BayerRG10g40ORVO,
                 BayerGB10g40ORVO, BayerBG10p, BayerGR10p}},
    {BayerRG12, {BayerBG12, BayerGB12, BayerGR12, BayerRG12g24ORVO, BayerGB12g24ORVO, BayerGR12g24ORVO,
                 BayerBG12g24ORVO}},
    {RGB10,     {RGBa10}},
    {BGR10,     {BGRa10}},
    {RGB12,     {RGBa12}},
    {BGR12,     {BGRa12}},
};
// clang-format on

SdkFormat RowOf(const auto &key, auto column)
{
    // The column is a member pointer or a function such as NameOf, applied to each row before it
    // is compared with the key.
    const SdkFormat *row = std::ranges::find(sdkFormats, key, column);
    return row == std::end(sdkFormats) ? SdkFormat{} : *row;
}

// The result of Find is used unchecked, so each type in the table must be one that it knows.
std::string_view NameOf(const SdkFormat &format) { return Find(format.type)->name; }

struct Masks { // of what a camera sends as it is, and in the form of a substitute
    uint64_t plain = 0, substituted = 0;
};
Masks MasksOf(std::span<const std::string> names)
{
    Masks masks;
    for (const std::string_view name : names) {
        // A name that the table lacks gives the empty row, whose two Invalid types add no bits.
        const SdkFormat format = RowOf(name, NameOf);
        // The entry decides which mask gets the bits, not the type sent: Mono10 adds Mono10 and
        // Raw10 to plain, Mono10g40ORVO adds the same two to substituted.
        for (const PixelType type : {format.sentAs, format.raw})
            if (type != Invalid)
                (IsSubstitute(format.type) ? masks.substituted : masks.plain) |= Find(type)->Mask();
    }
    return masks;
}

} // namespace

// The order of rows matters here: 0x01080009 gives Raw8, which comes before BayerRG8, but
// 0x0110000D gives BayerRG10, because Raw10 is near the end.
PixelType PixelTypeFromPixelFormat(uint32_t code) { return RowOf(code, &SdkFormat::code).type; }

// Not the exact reverse of the above: Raw10 gives 0x0110000D, and that code leads back to
// BayerRG10.
uint32_t PixelFormatFromPixelType(PixelType type) { return RowOf(type, &SdkFormat::type).code; }

uint64_t GetPixelTypeMask(std::span<const std::string> names)
{
    const auto [plain, substituted] = MasksOf(names);
    return plain | substituted;
}

uint64_t GetSubstitutedTypes(std::span<const std::string> names)
{
    const auto [plain, substituted] = MasksOf(names);
    // A type that a plain entry delivers too is left out: with both Mono10 and Mono10g40ORVO the
    // result is 0.
    return substituted & ~plain;
}

std::string_view PixelFormatNameOf(PixelType type, bool colorCamera)
{
    for (const SdkFormat &format : sdkFormats) {
        // Without the test for Invalid, that type would match the raw column of packed rows such
        // as Mono10p.
        if (format.sentAs != format.type || type == Invalid) continue;
        const bool bayer = NameOf(format).starts_with("Bayer"), packed = format.raw == Invalid;
        // Bayer types have an entry only on colour cameras, and packed ones such as BayerRG10p get
        // none at all.
        if (format.type == type && (!bayer || (colorCamera && !packed))) return NameOf(format);
        // A raw type takes the entry that suits the camera: Raw10 is BayerRG10 on a colour camera
        // and Mono10 on another.
        if (format.raw == type && bayer == colorCamera) return NameOf(format);
    }
    return {};
}

std::string_view SubstituteFor(PixelType type, bool colorCamera, std::span<const std::string> names)
{
    const std::string_view lacking = PixelFormatNameOf(type, colorCamera);
    for (const auto &[plain, others] : substitutes) {
        // The name lets raw types find their row: Raw10 on a mono camera lacks Mono10, whose row
        // offers Mono10g40ORVO. RGB10 has no entry name, and matches by its type.
        if (plain != type && Find(plain)->name != lacking) continue;
        // The order in the table decides, not that of the camera's list: of BayerBG8 and BayerGB8,
        // BayerGB8 is taken.
        for (const PixelType other : others)
            if (other != Invalid && std::ranges::count(names, Find(other)->name)) return Find(other)->name;
    }
    return {};
}

PixelType PlainTypeOf(PixelType type)
{
    if (!IsSubstitute(type)) return type;
    const PixelType sentAs = RowOf(type, &SdkFormat::type).sentAs;
    // BayerGR10p is sent as BayerRG10p, which is still packed, so this goes one step further to
    // BayerRG10.
    return sentAs == BayerRG10p ? BayerRG10 : sentAs == BayerRG12p ? BayerRG12 : sentAs;
}

MosaicStart StartOf(PixelType type)
{
    const std::string_view name = Find(type)->name;
    // BG has red neither in its first line nor in its first column, so it sets both flags; GB sets
    // only redBelow, GR only redRight.
    const bool blueFirst = name.starts_with("BayerBG");
    return {blueFirst || name.starts_with("BayerGB"), blueFirst || name.starts_with("BayerGR")};
}

bool HasMosaic(std::span<const std::string> names)
{
    return std::ranges::any_of(names, [](const std::string &name) { return name.starts_with("Bayer"); });
}

bool HasPacked10BitFormat(std::span<const std::string> names)
{
    // Finds the mono and the Bayer variants alike; entries such as BayerRG10p don't count.
    return std::ranges::any_of(names,
                               [](const std::string &name) { return name.find("10g40ORVO") != name.npos; });
}

std::optional<uint32_t> ColorModeOfPixelFormat(std::string_view name)
{
    const uint32_t colorMode = RowOf(name, NameOf).colorMode;
    // Covers unknown names as well as rows without a colour mode, such as Raw8.
    return colorMode == VX_COLOR_MODE_ALL ? std::nullopt : std::optional(colorMode);
}

} // namespace formats
