/*
 * Turns rows of text into named features and holds the values written to them. Add parses the
 * rows, and a text from the configuration may override a row's own. Write checks a value for
 * access, range and step before it stores it, while Get and Set go straight to the stored values.
 * Those are kept by what the feature's selectors say at the time, so changing a selector changes
 * which value is seen. Store and Load carry the settings through lines of text.
 */
#include "nodes.h"
#include "core/settings.h"
#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <cmath>
#include <iterator>
#include <sstream>

namespace standin {
namespace {

// Commas and white space separate alike, and a run of them yields no empty word.
std::vector<std::string> Words(std::string text)
{
    std::ranges::replace(text, ',', ' ');
    std::istringstream words(text);
    return {std::istream_iterator<std::string>(words), {}};
}

// Decimal, 0x..., or an address with dots.
Number ToNumber(const std::string &word)
{
    if (in_addr address; ::inet_pton(AF_INET, word.c_str(), &address) == 1) return ntohl(address.s_addr);
    const char *end = word.data() + word.size();
    const bool hexadecimal = word.starts_with("0x");
    // The whole word must be used up, so 12.5 stops at the dot and goes on to the floating-point
    // attempt. Trying whole numbers first keeps those beyond 2^53 exact, which a double would
    // round.
    if (int64_t whole; std::from_chars(word.data() + 2 * hexadecimal, end, whole, hexadecimal ? 16 : 10) ==
                       std::from_chars_result{end, {}})
        return whole;
    double number = 0;
    Require(std::from_chars(word.data(), end, number) == std::from_chars_result{end, {}},
            Code::invalidArgument, "A feature's value is no number");
    return number;
}

// Add may call this twice for a feature, so a text that is just an access word changes the access
// and keeps the limits and the initial value. Any longer text starts the range and the list of
// valid numbers afresh.
void Describe(Feature &feature, std::string text)
{
    for (const auto &[word, writable] :
         {std::pair{"open", Feature::Always}, {"locked", Feature::Unlocked}, {"fixed", Feature::Never}}) {
        const std::string first = text.substr(0, text.find(' '));
        if (first != word) continue;
        feature.writable = writable;
        if (first == text) return; // all else stays as it is
        text.erase(0, first.size() + 1);
    }
    feature.range = {.step = Number(feature.kind == Kind::Integer)};
    feature.valid.clear();
    const std::vector<std::string> words = Words(text);
    if (words.empty() || feature.kind == Kind::Command) return;
    if (feature.kind == Kind::String || feature.kind == Kind::Register) {
        // The text itself and not its words, so that spaces and commas survive.
        feature.initial.text = text;
    } else if (feature.kind == Kind::Enumeration) {
        feature.entries = words;
        feature.initial.text = words[0];
    } else if (text.find(',') != text.npos) {
        std::ranges::transform(words, std::back_inserter(feature.valid), ToNumber);
        // Taken before sorting, as the first number listed is the initial one: 8,4,16 starts at 8
        // and ranges from 4 to 16.
        feature.initial.number = feature.valid[0];
        std::ranges::sort(feature.valid);
        feature.range = {feature.valid.front(), feature.valid.back(), 1};
    } else {
        Range &range = feature.range;
        // The order of the words. Those left out keep their defaults, and surplus ones are
        // ignored.
        Number *const fields[] = {&feature.initial.number, &range.min, &range.max, &range.step};
        for (size_t i = 0; i < std::min(words.size(), std::size(fields)); i++)
            *fields[i] = ToNumber(words[i]);
    }
}

// What the feature makes of a value.
Value Taken(const Feature &feature, const Range &range, Value value)
{
    if (feature.kind == Kind::Enumeration)
        Require(std::ranges::count(feature.entries, value.text), Code::notFound, "There is no such entry");
    if (feature.kind != Kind::Integer && feature.kind != Kind::Float) return value;

    Number &number = value.number;
    // Written so that a NaN, for which both comparisons are false, is refused.
    Require(number >= range.min && number <= range.max, Code::outOfRange, "The value is out of range");
    Require(feature.valid.empty() || std::ranges::count(feature.valid, number), Code::outOfRange,
            "The value is none of the valid ones");
    if (range.step <= 0) return value;
    // Steps count from the minimum, not from zero. With minimum 0, maximum 10 and step 4, a Float
    // of 5 becomes 4, while an Integer of 5 is refused. A Float of 10 rounds up to 12, which the
    // maximum then cuts back to 10.
    const Number stepped = range.min + std::round((number - range.min) / range.step) * range.step;
    Require(feature.kind == Kind::Float || stepped == number, Code::outOfRange, "The value is off its step");
    number = std::min(stepped, range.max);
    return value;
}

std::string TextOf(const Value &value)
{
    if (!value.text.empty()) return value.text;
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), double(value.number)).ptr};
}

// Load compares the first line with this, so files stored under another wording are refused.
constexpr std::string_view heading = "# Features of a camera behind the stand-in";

} // namespace

void Features::Add(Life life, const std::vector<Row> &rows, const std::string &section)
{
    std::optional<settings::Ini> ini;
    if (!section.empty()) ini.emplace(settings::Folder() / "simulation.ini");
    for (const Row &row : rows) {
        const std::optional<std::string> configured =
            ini ? ini->Get(section.c_str(), row.name) : std::nullopt;
        const std::string &text = configured ? *configured : row.text;
        // An empty text means that there is no such feature: Find then returns null for it.
        if (text.empty()) continue;
        Feature feature{row.kind, row.name, row.selectors, life};
        Describe(feature, row.text);
        // On top of the row's own description, so that what the configured text leaves alone comes
        // from there.
        if (configured) Describe(feature, *configured);
        feature.isConfigured = configured.has_value();
        features.emplace(row.name, std::move(feature));
    }
}

Feature *Features::Find(std::string_view name)
{
    const auto found = features.find(name);
    return found == features.end() ? nullptr : &found->second;
}

const char *Features::NameAt(size_t index) const
{
    return index < features.size() ? std::next(features.begin(), ptrdiff_t(index))->first.c_str() : nullptr;
}

Access Features::AccessOf(const Feature &feature)
{
    if (feature.writable == Feature::Never || (feature.writable == Feature::Unlocked && IsLocked()))
        return Access::ReadOnly;
    return feature.kind == Kind::Command ? Access::WriteOnly : Access::ReadWrite;
}

Value Features::Read(Feature &feature)
{
    // Must come first: a derived class may bring the value up to date here, and Get looks it up
    // afterwards.
    Refresh(feature.name);
    return Get(feature.name);
}

void Features::Write(Feature &feature, Value value)
{
    Require(AccessOf(feature) != Access::ReadOnly, Code::badAccess, "The feature can't be written now");
    // Taken throws before anything is stored, so a refused value leaves the old one in place and
    // Follow isn't called.
    Set(feature.name, Taken(feature, RangeOf(feature), std::move(value)));
    Follow(feature.name);
}

std::string Features::Selected(const Feature &feature)
{
    std::string selected;
    // Two selectors that say A and 2 give "A/2"; without selectors the key is empty. Get looks up
    // a selector by that one's own selectors in turn, so they must not form a circle.
    for (const char *selector : feature.selectors)
        selected.append(!selected.empty(), '/').append(TextOf(Get(selector)));
    return selected;
}

const Value &Features::Get(std::string_view name)
{
    const Feature *feature = Find(name);
    return Get(name, feature ? Selected(*feature) : "");
}

const Value &Features::Get(std::string_view name, const std::string &selected)
{
    static const Value &none = *new Value;
    const Feature *feature = Find(name);
    if (!feature) return none;
    const auto written = feature->values.find(selected);
    // What was never written under this selection still has the initial value. The result refers
    // into the feature, so copy it before values are forgotten or loaded.
    return written == feature->values.end() ? feature->initial : written->second;
}

void Features::Set(std::string_view name, Value value)
{
    if (const Feature *feature = Find(name)) Set(name, Selected(*feature), std::move(value));
}

void Features::Set(std::string_view name, const std::string &selected, Value value)
{
    if (Feature *feature = Find(name)) feature->values[selected] = std::move(value);
}

void Features::Forget(Life life)
{
    for (auto &[name, feature] : features)
        if (feature.life == life) feature.values.clear();
}

// A line is a name, what was selected if the feature has selectors, and a value.
std::string Features::Store()
{
    std::string lines = std::string(heading) + '\n';
    // Values that were never written are left out, and loading puts those back to their initial
    // state.
    for (const auto &[name, feature] : features)
        if (feature.life == Life::Setting)
            for (const auto &[selected, value] : feature.values)
                lines += name + (selected.empty() ? "" : ' ' + selected) + ' ' + TextOf(value) + '\n';
    return lines;
}

void Features::Load(const std::string &lines)
{
    Require(!IsLocked(), Code::badAccess, "Features can't be loaded while frames come");
    std::istringstream input(lines);
    std::string line;
    Require(std::getline(input, line) && line == heading, Code::invalidArgument, "This is no feature file");
    // Gathers all lines before anything changes, so that a bad one throws while the present
    // settings are still whole.
    std::map<Feature *, std::map<std::string, Value>> loaded;
    while (std::getline(input, line)) {
        const std::vector<std::string> words = Words(line);
        if (words.empty()) continue;
        Feature *feature = Find(words[0]);
        // Two words, or three if the feature has selectors.
        Require(feature && feature->life == Life::Setting && words.size() == 2u + !feature->selectors.empty(),
                Code::invalidArgument, "A line of the file is no setting of this camera");
        const Value value =
            feature->kind == Kind::Enumeration ? Value{0, words.back()} : Value{ToNumber(words.back())};
        // Checks against the feature's own range, without asking RangeOf. If a name and selection
        // come twice, the later line wins.
        loaded[feature][words.size() > 2 ? words[1] : ""] = Taken(*feature, feature->range, value);
    }
    // Settings that the text doesn't mention fall back to their initial values, rather than
    // keeping what was written before.
    Forget(Life::Setting);
    for (auto &[feature, values] : loaded) feature->values = std::move(values);
}

} // namespace standin
