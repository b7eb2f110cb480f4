/*
 * Turns a count of 100 ns steps since 1601 into calendar fields, without applying a time zone.
 */
#include "oslib/calendar.h"
#include <chrono>

VxTime oslib::DateAndTime(uint64_t fileTime)
{
    using namespace std::chrono;
    constexpr int64_t epoch = 11'644'473'600; // seconds from 1601 to 1970
    // Anything below a millisecond is dropped. 116'444'736'000'000'000 becomes 0, the start of
    // 1970.
    const sys_time<milliseconds> time(milliseconds(static_cast<int64_t>(fileTime / 10'000) - 1000 * epoch));
    // Rounding down keeps the clock time from being negative before 1970.
    const auto day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(time - day);
    const auto word = [](auto value) { return static_cast<uint16_t>(value); };
    return {word(int(date.year())),          word(unsigned(date.month())),  word(unsigned(date.day())),
            word(clock.hours().count()),     word(clock.minutes().count()), word(clock.seconds().count()),
            word(clock.subseconds().count())};
}
