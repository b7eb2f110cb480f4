// Named features with their kinds, limits and selectors, and the nodes through which callers reach them.
#pragma once
#include "object.h"
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace standin {

// In the SDK's own numbers.
enum class Kind : int32_t { Integer, Boolean, Command, Float, String, Register, Enumeration = 7, Entry };
enum class Access : int32_t { WriteOnly = 2, ReadOnly, ReadWrite };

using Number = long double; // holds every double and every int64_t

struct Value {
    Number number = 0;
    std::string text = {}; // also an enumeration's entry, and a register's bytes
};
struct Range {
    Number min = INT64_MIN, max = INT64_MAX, step = 0;
};

// How long a value lasts.
enum class Life {
    Setting, // until other settings are loaded: user sets and feature files have it, too
    Passing, // until the power goes
    Lasting,
};

// A line of a table. Its text is that of simulation.ini, which sdk/README.md explains.
struct Row {
    Kind kind;
    const char *name;
    std::string text;
    std::vector<const char *> selectors = {};
};

struct Feature {
    Kind kind;
    std::string name;
    std::vector<const char *> selectors;
    Life life;
    enum { Always, Unlocked, Never } writable = Always;
    bool isConfigured = false; // by simulation.ini
    Range range = {};
    std::vector<std::string> entries = {};
    std::vector<Number> valid = {}; // where a list stands in place of a step
    Value initial = {};
    std::map<std::string, Value> values = {}; // that were written, by what its selectors said then
};

class Features {
public:
    virtual ~Features() = default;

    Feature *Find(std::string_view name);   // null: there is none
    const char *NameAt(size_t index) const; // null: there are fewer
    Access AccessOf(const Feature &feature);
    virtual Range RangeOf(const Feature &feature) { return feature.range; }
    Value Read(Feature &feature);
    void Write(Feature &feature, Value value); // a command is run

    // The settings as lines of text. What can't be loaded changes nothing.
    std::string Store();
    virtual void Load(const std::string &lines);

    // For the stand-in itself, without any check. A missing feature takes nothing, and has the value 0.
    const Value &Get(std::string_view name);
    const Value &Get(std::string_view name, const std::string &selected);
    Number NumberOf(std::string_view name, Number missing = 0)
    {
        return Find(name) ? Get(name).number : missing;
    }
    bool Is(std::string_view name, std::string_view entry) { return Get(name).text == entry; }
    void Set(std::string_view name, Value value);
    void Set(std::string_view name, const std::string &selected, Value value);

    // A section of simulation.ini may change each row.
    void Add(Life life, const std::vector<Row> &rows, const std::string &section = {});

protected:
    void Forget(Life life); // back to the initial values

private:
    virtual bool IsLocked() { return false; }
    virtual void Refresh(const std::string & /*name*/) {} // before it is read
    virtual void Follow(const std::string & /*name*/) {}  // after it was written, or to run it
    std::string Selected(const Feature &feature);

    std::map<std::string, Feature, std::less<>> features;
};

class NodeMap;

struct Node : Object {
    Node(NodeMap &map, Feature &feature, std::string entry)
        : map(map), feature(feature), entry(std::move(entry))
    {
    }
    Kind GetKind() const { return entry.empty() ? feature.kind : Kind::Entry; }

    NodeMap &map;
    Feature &feature;
    const std::string entry; // of an enumeration, if the node stands for that; else empty
};

// Whatever has features is its own module, and that module's only node map. The nodes die with it.
class NodeMap : public Object {
public:
    virtual Features &GetFeatures() = 0; // refuses when they are out of reach
    virtual bool MayWrite() const { return true; }
    virtual bool Exists() const { return true; } // else the module has none
    Node &NodeOf(Feature &feature, const std::string &entry = {})
    {
        return nodes.try_emplace({&feature, entry}, *this, feature, entry).first->second;
    }

private:
    std::map<std::pair<Feature *, std::string>, Node> nodes;
};

} // namespace standin
