/*
 * Turns the sequencer's sets into an XML document and back. Two tables give the element names of
 * the quantities and of the path fields, and both directions loop over them, so a new row is read
 * as well as written. Reading is strict about the frame, that is the version, the needed elements
 * and the indices, but a quantity or path field that is missing or unreadable is just left out.
 * Numbers pass through streams with the classic locale, so that a file means the same on every
 * system.
 */
#include "device/onboard/sequencerfile.h"
#include "oslib/files.h"
#include <limits>
#include <optional>
#include <pugixml.hpp>
#include <sstream>
#include <tuple>

namespace sequencer {
namespace {

using Node = pugi::xml_node;

// The newest version that can be read, and the one that is written.
constexpr uint32_t version = 1;
constexpr KEM_RETURN_CODE malformed = error::unhandledException;

constexpr struct {
    Quantity quantity;
    const char *name;
    // Only the type of this value matters: it chooses how the text is parsed. The 0.0 stands for a
    // double, the plain 0 for an int32_t.
    Value kind;
} quantities[] = {
    {VX_SEQUENCER_EXPOSURE, "Exposure", 0.0},
    {VX_SEQUENCER_GAIN, "Gain", VxSequencerGains()},
    {VX_SEQUENCER_AOI_X, "AoiOffsetX", 0},
    {VX_SEQUENCER_AOI_Y, "AoiOffsetY", 0},
    {VX_SEQUENCER_FLASH, "Flash", VxSequencerFlash()},
};

constexpr struct {
    const char *name;
    // A pointer to the member, through which the same row reads and writes the field.
    uint32_t Path::*field;
} pathFields[] = {
    {"NextIndex", &Path::next}, {"TriggerActivation", &Path::activation}, {"TriggerSource", &Path::source}};

// ---- Values as text

// The numbers of a value, in the order in which its text has them.
auto NumbersOf(auto &number) { return std::tie(number); }
// The tuple holds references, so parsing writes through it straight into the value.
auto NumbersOf(VxSequencerGains &gains) { return std::tie(gains.red, gains.green, gains.blue, gains.master); }
auto NumbersOf(VxSequencerFlash &flash) { return std::tie(flash.mode, flash.duration, flash.delay); }

// Negative numbers have a sign, or stand as the same 32 bits read without sign, as in older files.
std::istream &Read(std::istream &text, double &number) { return text >> number; }
std::istream &Read(std::istream &text, auto &number)
{
    // Reading into 64 bits lets both notations in: for an int32_t, "-1" and "4294967295" both give
    // -1. What fits neither range makes the stream fail.
    int64_t whole = 0;
    text >> whole;
    if (whole < INT32_MIN || whole > UINT32_MAX) text.setstate(std::ios::failbit);
    number = static_cast<std::remove_reference_t<decltype(number)>>(whole);
    return text;
}

template <class Type> std::optional<Type> Parse(Node node)
{
    std::istringstream text(node.child_value());
    text.imbue(std::locale::classic());
    Type value{};
    std::apply([&](auto &...numbers) { (Read(text, numbers), ...); }, NumbersOf(value));
    char rest;
    // All numbers must be there and nothing but white space may follow: for one number, "12 " is
    // read, "12 x" is not. A missing node has empty text and so gives no value either.
    return text && !(text >> rest) ? std::optional(value) : std::nullopt;
}

template <class Type> void Append(Node parent, const char *name, Type value)
{
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text.precision(std::numeric_limits<double>::max_digits10); // fewer shorten an exposure at each loading
    // Values of several numbers get a blank after each, the last one too, as in "1 2 3 4 "; Parse
    // skips it.
    const char *separator = std::is_class_v<Type> ? " " : "";
    std::apply([&](auto... numbers) { ((text << numbers << separator), ...); }, NumbersOf(value));
    parent.append_child(name).text() = text.str().c_str();
}

// ---- Reading

Node Needed(Node parent, const char *name)
{
    const Node child = parent.child(name);
    Require(!child.empty(), malformed);
    return child;
}

uint32_t ReadIndex(Node node, uint32_t count, KEM_RETURN_CODE beyond)
{
    const auto index = Parse<uint32_t>(node.child("Index"));
    Require(index.has_value(), malformed);
    // "-1" is read as 4294967295 and so fails here as well. The caller chooses the error: an index
    // beyond the sets differs from one beyond the paths.
    Require(*index < count, beyond);
    return *index;
}

Document::Set ReadSet(Node node)
{
    Document::Set set{ReadIndex(node, setCount, error::invalidParameter), {}, {}};
    const Node values = Needed(node, "Features");
    for (const auto &row : quantities) {
        const auto read = [&]<class Type>(const Type &) {
            // A value that can't be read leaves the set without this quantity; it isn't replaced
            // by 0.
            if (const auto value = Parse<Type>(values.child(row.name))) set.values[row.quantity] = *value;
        };
        std::visit(read, row.kind);
    }
    for (const Node given : Needed(node, "Paths").children("Path")) {
        Path &path = set.paths[ReadIndex(given, pathCount, malformed)];
        for (const auto &[name, field] : pathFields)
            path.*field = Parse<uint32_t>(given.child(name)).value_or(path.*field);
    }
    return set;
}

// ---- Writing

void WriteSet(Node node, const Document::Set &set)
{
    Append(node, "Index", set.index);
    const Node values = node.append_child("Features");
    for (const auto &row : quantities)
        if (const auto found = set.values.find(row.quantity); found != set.values.end())
            std::visit([&](const auto &value) { Append(values, row.name, value); }, found->second);
    Node paths = node.append_child("Paths");
    for (uint32_t index = 0; index < pathCount; index++) {
        const Node path = paths.append_child("Path");
        Append(path, "Index", index);
        for (const auto &[name, field] : pathFields) Append(path, name, set.paths[index].*field);
    }
}

} // namespace

Document ReadDocument(const char *file)
{
    std::error_code unreadable;
    // With the error code this doesn't throw: a missing file or a folder fails as one that can't
    // be opened.
    Require(std::filesystem::is_regular_file(file, unreadable), error::cannotOpenFile);
    pugi::xml_document xml;
    const pugi::xml_parse_status status = xml.load_file(file).status;
    Require(status != pugi::status_file_not_found && status != pugi::status_io_error, error::cannotOpenFile);
    Require(status == pugi::status_ok, malformed);

    // If an element is missing, pugixml gives an empty node, whose children are empty too. So
    // these lines need no checks of their own, and the ones below fail instead.
    const Node root = xml.child("Sequencer"), configuration = root.child("Configuration");
    // A file without a readable version counts as the highest number, and is refused like one that
    // is too new.
    Require(Parse<uint32_t>(root.child("Version")).value_or(UINT32_MAX) <= version);
    Document document{.start = Parse<uint32_t>(configuration.child("StartSet")).value_or(0)};
    for (const Node set : Needed(configuration, "Sets").children("Set"))
        document.sets.push_back(ReadSet(set));
    return document;
}

void WriteDocument(const char *file, const std::string &model, const Document &document)
{
    pugi::xml_document xml;
    Node declaration = xml.append_child(pugi::node_declaration);
    declaration.append_attribute("version") = "1.0";
    declaration.append_attribute("encoding") = "utf-8";

    Node root = xml.append_child("Sequencer");
    Append(root, "Version", version);
    // For the reader of the file only: ReadDocument doesn't look at it.
    root.append_child("Model").text() = model.c_str();
    Node configuration = root.append_child("Configuration");
    Append(configuration, "StartSet", document.start);
    Node sets = configuration.append_child("Sets");
    for (const Document::Set &set : document.sets) WriteSet(sets.append_child("Set"), set);

    // The text is complete in memory before the file is touched.
    std::ostringstream text;
    xml.save(text, "    ");
    Require(oslib::ReplaceFile(file, text.str()), error::cannotOpenFile);
}

} // namespace sequencer
