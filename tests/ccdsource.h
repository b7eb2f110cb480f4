// Prints the numbers of a CCD with T3 as source text, so that a failed test shows them.
#pragma once
#include "device/sensor/ccd/models.h"
#include <string>
#include <tuple>

namespace sensor::t3 {

// Writes the parts of a Ccd as they stand in the tables of device/sensor/ccd/models.cpp.
struct Source {
    // The items are joined from left to right. An empty text marks the first one, which gets the
    // opening brace, so at least one item is needed.
    static std::string List(const auto &...items)
    {
        std::string text;
        ((text += (text.empty() ? "{" : ", ") + Of(items)), ...);
        return text + "}";
    }
    static std::string Of(const std::string &text) { return text; }
    static std::string Of(int number) { return std::to_string(number); }
    // The low two bits choose the form and the other six hold the number: 5 gives "V(1)" and 6
    // gives "Gate(1)". With both low bits clear, 0 stays "0" and other values become "high".
    static std::string Of(uint8_t bus)
    {
        // The shift yields an int, so this calls the overload for numbers and not itself.
        const std::string number = Of(bus >> 2) + ")";
        switch (bus & 3) {
        case 1:
            return "V(" + number;
        case 2:
            return "Gate(" + number;
        case 3:
            return "sub";
        default:
            return bus ? "high" : "0";
        }
    }
    static std::string Of(const Ccd::Pulse &pulse) { return List(pulse.first, pulse.second, pulse.polarity); }
    static std::string Of(const Ccd::Output &output)
    {
        const auto &[edges, length] = output.fetch;
        return List(output.polarity, output.start, output.edge,
                    List(List(edges[0], edges[1], edges[2]), length), output.fetchStart);
    }
    template <class Item, size_t count> static std::string Of(const std::array<Item, count> &all)
    {
        // The doubled braces are one pair for the std::array and one for the C array within it.
        return List(std::apply([](const auto &...items) { return List(items...); }, all));
    }
};

inline std::string SourceOf(const Ccd &ccd)
{
#define MEMBER(name) "." #name " = " + Source::Of(ccd.name)
    // Designated initializers must follow the order in which Ccd declares its members, so a new
    // member belongs at its own place in this list.
    return Source::List(MEMBER(rowsAbove), MEMBER(rows), MEMBER(additionalLines), MEMBER(top), MEMBER(left),
                        MEMBER(line), MEMBER(transfer), MEMBER(transferOffset), MEMBER(cdsGain),
                        MEMBER(blanking), MEMBER(preblanking), MEMBER(clamp), MEMBER(shutter), MEMBER(gates),
                        MEMBER(outputs), MEMBER(buses), MEMBER(countsSwapped));
#undef MEMBER
}

} // namespace sensor::t3
