// Tables for calls that take a command number, a record and its size. A row is made from a function, whose
// parameters say what record the command takes; so no function sees a record that is missing or too short.
#pragma once
#include "core/errors.h"
#include <algorithm>
#include <cstdint>
#include <span>
#include <type_traits>

// How many bytes the record of a command may have.
struct RecordSizes {
    uint32_t min = 0, max = UINT32_MAX, step = 1;
    bool needed = true; // false: the record may be null
    constexpr bool Has(uint32_t size) const { return size >= min && size <= max && size % step == 0; }
};

template <class Target> struct CommandOf {
    uint32_t number;
    RecordSizes sizes;
    void (*run)(Target, void *record, uint32_t size);
};

namespace detail {

template <class> constexpr bool isSpan = false;
template <class Element> constexpr bool isSpan<std::span<Element>> = true;

template <class Function, class Target> constexpr CommandOf<Target> RowOf(uint32_t number, void (*)(Target))
{
    return {number, {.needed = false}, [](Target target, void *, uint32_t) { Function()(target); }};
}

template <class Function, class Target, class Record>
requires(!std::is_void_v<Record>) constexpr CommandOf<Target> RowOf(uint32_t number, Record (*)(Target))
{
    static_assert(!std::is_same_v<Record, bool>, "its record would have one byte");
    return {number, {sizeof(Record), sizeof(Record)}, [](Target target, void *record, uint32_t) {
                *static_cast<Record *>(record) = Function()(target);
            }};
}

template <class Function, class Target, class Parameter>
constexpr CommandOf<Target> RowOf(uint32_t number, void (*)(Target, Parameter))
{
    using Record = std::remove_reference_t<Parameter>;
    if constexpr (isSpan<Record>) {
        using Element = typename Record::element_type;
        return {number, {.step = sizeof(Element)}, [](Target target, void *record, uint32_t size) {
                    Function()(target, Record(static_cast<Element *>(record), size / sizeof(Element)));
                }};
    } else if constexpr (std::is_pointer_v<Parameter>) {
        return {number, {}, [](Target target, void *record, uint32_t) {
                    Function()(target, static_cast<Parameter>(record));
                }};
    } else {
        return {number, {sizeof(Record), sizeof(Record)}, [](Target target, void *record, uint32_t) {
                    Function()(target, *static_cast<Record *>(record));
                }};
    }
}

template <class Function, class Target, class Record>
constexpr CommandOf<Target> RowOf(uint32_t number, void (*)(Target, Record &, uint32_t))
{
    return {number, {sizeof(Record)}, [](Target target, void *record, uint32_t size) {
                Function()(target, *static_cast<Record *>(record), size);
            }};
}

} // namespace detail

// A row, from a function or from a lambda that captures nothing. A command that takes records of several
// sizes has a row for each. The record that the caller has to pass follows from the function:
//
//   void F(Target)                            none
//   Record F(Target)                          exactly a Record, which gets the answer
//   void F(Target, Record &), or by value     exactly a Record
//   void F(Target, Record &, uint32_t size)   a Record, or more bytes
//   void F(Target, std::span<Element>)        any number of elements; of std::byte: any size
//   void F(Target, Record *)                  anything but null: its size isn't checked
template <auto function> constexpr auto Row(uint32_t number)
{
    return detail::RowOf<std::integral_constant<decltype(function), function>>(number, function);
}
template <class Lambda> constexpr auto Row(uint32_t number, Lambda lambda)
{
    return detail::RowOf<Lambda>(number, +lambda);
}

// The codes by which a family of commands refuses a call.
struct Refusals {
    KEM_RETURN_CODE unknown = error::notSupported;
    KEM_RETURN_CODE size = error::invalidParameter;
    KEM_RETURN_CODE null = error::invalidParameter;
    bool sizeFirst = false; // a record that is null and has a wrong size: true answers `size`, false `null`
};

template <class Table> bool HasCommand(const Table &table, uint32_t number)
{
    return std::ranges::any_of(table, [=](const auto &command) { return command.number == number; });
}

template <class Table, class Target> void RunCommand(const Table &table, const Refusals &refusals,
                                                     Target &&target, uint32_t number, void *record,
                                                     uint32_t size, Where where = Where::current())
{
    const std::span rows(table);
    const auto row = std::ranges::find_if(
        rows, [=](const auto &command) { return command.number == number && command.sizes.Has(size); });
    if (row == rows.end()) {
        Require(HasCommand(table, number), refusals.unknown, where);
        Fail(record || refusals.sizeFirst ? refusals.size : refusals.null, where);
    }
    Require(record || !row->sizes.needed, refusals.null, where);
    row->run(target, record, size);
}

template <class Table, class Target>
void RunCommand(const Table &table, const Refusals &refusals, Target &&target, uint32_t number,
                std::span<std::byte> record, Where where = Where::current())
{
    RunCommand(table, refusals, target, number, record.data(), static_cast<uint32_t>(record.size()), where);
}
