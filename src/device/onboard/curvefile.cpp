/*
 * Stores a tone curve as XML and reads it back. Under the root lie the number of entries, a flag
 * for equal channels, and one element a channel with a child for each value. Loading and saving
 * share the name helpers, which keeps both sides of the format in step. A loaded curve is returned
 * only after all values that it needs were found and checked.
 */
#include "device/onboard/curvefile.h"
#include "core/errors.h"
#include "oslib/files.h"
#include <charconv>
#include <pugixml.hpp>
#include <span>
#include <sstream>

namespace {

constexpr const char *root = "CameraLUT", *entries = "NumberOfEntries", *equal = "ChannelsEqual";

// channels_equal has to be set before this is called.
std::span<const char *const> ChannelNames(const VxCurve &curve)
{
    static constexpr const char *one[] = {"All"}, *three[] = {"Red", "Green", "Blue"};
    if (curve.channels_equal) return one;
    return three;
}

std::string ValueName(size_t index) { return "Value_" + std::to_string(index); }

template <class Number> Number Read(pugi::xml_node parent, const std::string &name)
{
    const std::string_view text = parent.child_value(name.c_str());
    Number number{};
    const auto [end, failure] = std::from_chars(text.begin(), text.end(), number);
    // A missing element reads as empty text and fails here like a malformed one, as does a number
    // with something after it, such as 0.5x.
    Require(failure == std::errc() && end == text.end(), error::formatMismatch);
    return number;
}

void Write(pugi::xml_node parent, const std::string &name, double number)
{
    constexpr int digits = 17; // enough to read the same number back
    char text[32] = {};
    // The last byte stays zero to end the text. Whole numbers get no decimal point, so that Read
    // can take them as integers.
    std::to_chars(text, text + sizeof text - 1, number, std::chars_format::general, digits);
    parent.append_child(name.c_str()).text() = text;
}

} // namespace

VxCurve LoadCurveFile(const std::filesystem::path &path)
{
    std::error_code unreadable;
    Require(std::filesystem::is_regular_file(path, unreadable), error::cannotReadFile);
    pugi::xml_document document;
    // Trimming matters because from_chars accepts no leading spaces.
    const auto status =
        document.load_file(path.c_str(), pugi::parse_default | pugi::parse_trim_pcdata).status;
    Require(status != pugi::status_file_not_found, error::cannotReadFile);
    const pugi::xml_node top = document.child(root);
    // The status comes first, as a failed parse can leave part of a tree behind.
    Require(status == pugi::status_ok && Read<int>(top, entries) == VX_CURVE_VALUES, error::formatMismatch);

    VxCurve curve{};
    curve.channels_equal = Read<int64_t>(top, equal) != 0;
    // With equal channels only the first row of values is filled; the others stay zero.
    for (size_t color = 0; const char *name : ChannelNames(curve))
        for (size_t i = 0; double &value : curve.values[color++]) {
            value = Read<double>(top.child(name), ValueName(i++));
            // Written this way round, the test also refuses NaN, which from_chars can read.
            Require(value >= 0 && value <= 1, error::formatMismatch);
        }
    return curve;
}

void SaveCurveFile(const std::filesystem::path &path, const VxCurve &curve)
{
    pugi::xml_document document;
    pugi::xml_node declaration = document.append_child(pugi::node_declaration);
    declaration.append_attribute("version") = "1.0";
    declaration.append_attribute("encoding") = "utf-8";
    pugi::xml_node top = document.append_child(root);
    Write(top, entries, VX_CURVE_VALUES);
    Write(top, equal, curve.channels_equal);
    for (size_t color = 0; const char *name : ChannelNames(curve)) {
        const pugi::xml_node channel = top.append_child(name);
        for (size_t i = 0; const double value : curve.values[color++]) Write(channel, ValueName(i++), value);
    }
    // The whole text exists in memory before the file is touched.
    std::ostringstream text;
    document.save(text, "    ");
    Require(oslib::ReplaceFile(path, text.view()), error::cannotOpenFile);
}
