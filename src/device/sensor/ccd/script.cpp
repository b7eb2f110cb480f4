/*
 * Plays a timing script into an AD9895. One interpreter takes the text word by word, and each
 * command reads its own arguments from the same stream, so a handler has to consume exactly the
 * words that belong to it. Offsets, the line's length and the log switches are kept between
 * commands and act only on those that follow. Failed commands are gathered as text beside the
 * first failure's code; the run tells them at its end and then fails with that code.
 */
#include "device/sensor/ccd/script.h"
#include "oslib/time.h"
#include <charconv>
#include <sstream>

namespace sensor::icx {
namespace {

// The whole word has to be a number that fits an int. The empty word that Next gives at the end of
// the text fails too. from_chars takes a minus but no plus, so a plus is cut off first.
int NumberOf(std::string_view word)
{
    if (word.starts_with('+')) word.remove_prefix(1);
    int number = 0;
    const auto [end, failure] = std::from_chars(word.data(), word.data() + word.size(), number);
    Require(failure == std::errc() && end == word.data() + word.size());
    return number;
}

class Interpreter {
public:
    Interpreter(Ad9895 &chip, const std::string &name, const std::string &text,
                const std::function<void(const std::string &)> &tell)
        : chip(chip), name(name), words(text), tell(tell)
    {
    }

    void Run()
    {
        bool comment = false;
        for (std::string word = Next(); !word.empty(); word = Next())
            if (comment)
                comment = word.find("*/") == word.npos;
            else if (word.find("/*") != word.npos)
                comment = word != "/**/";
            else
                Do(word);
        LogErrors();
        if (failure) tell(name + "\n" + errors);
        // Each black clamp is active between its edges, also if they have gone round the line's end.
        for (int clamp = reg::blackClamps, n = 0; n < 4; n++, clamp += reg::perWindow)
            chip.Write(clamp, chip.Get(clamp + 1) < chip.Get(clamp + 3));
        // The failure comes last, so that the errors are told and the clamps written even if a
        // command failed.
        Require(failure == error::none, failure);
    }

private:
    std::string Next()
    {
        std::string word;
        words >> word;
        return word;
    }

    void Do(const std::string &key)
    {
        if (key == "REG6" || key == "REG12") return DoRegister(key);
        if (key == "SYNC") return DoCall(key, "SetSync", [this](int code) { chip.Sync(code); });
        if (key == "LED") return DoCall(key, "SetLED", [this](int value) { chip.SetLed(value); });
        if (key == "SLEEP")
            return DoCall(key, "KEM_SLEEP", [](int ms) {
                if (ms > 0) oslib::Sleep(static_cast<uint32_t>(ms) + 10);
            });
        if (key == "LOG") return DoLog(Next());
        if (key == "HD_OFFSET") return DoOffset(Next());
        // The script goes on afterwards and the trace isn't emptied, so a second STOP tells the
        // first part again.
        if (key == "STOP") return tell(trace + "\n" + (failure ? errors : "") + "Press OK to continue ..");
        if (key == "HD_LEN")
            line = Measure("SetHdLen");
        else if (key == "VD_OFFSET")
            down = Measure("SetVdOffset");
        else if (key == "VD_LEN")
            Measure("SetVdLen");
        else if (key == "SUB_END")
            Measure("SetSubEnd");
        else if (key == "SG_START")
            Measure("SetSgStart");
        else
            return Error(key);
        trace += key + " ";
    }

    int WithOffset(int address, int value) const
    {
        const RegisterRow row = RowOf(address);
        if (row.offset == row.vertical) return value + down;
        if (row.offset == row.asItIs || !shifts) return value;
        value += right + (row.offset == row.leftAndRight ? left : 0);
        return row.offset == row.rightInLine && value > line ? value - line : value;
    }

    void DoRegister(const std::string &key)
    {
        const bool pair = key == "REG12";
        // Both arguments are taken before the name is looked up, so that after an unknown name the
        // next command is still read from its own place.
        const std::string which = Next(), word = Next(), command = key + " " + which + " " + word;
        const std::optional<int> address = FindRegister(which);
        if (!address) return Error((pair ? "Unknown: " : "Unknown:  ") + command);
        const int value = NumberOf(word) & (pair ? 0xFFFF : 0xFF);
        const KEM_RETURN_CODE code = CodeOf([&] {
            // A pair is addressed by its low half, and REG12 on a register of another kind counts
            // as a failed command. REG6 on a low half gets no offset.
            const bool low = RowOf(*address).kind == RegisterRow::low;
            Require(low || !pair, error::unspecified);
            if (pair)
                chip.Set(*address, WithOffset(*address, value));
            else
                chip.SetHalf(*address, low ? value : WithOffset(*address, value));
            chip.Send(*address);
        });
        if (code) return Error("Couldn't write " + command, code);
        trace += command + "\n";
        Log((pair ? "Set12 (" : "Set6  (") + which + ", " + std::to_string(value) + ");");
        Log("Write (" + which + ");");
    }

    void DoCall(const std::string &key, const std::string &function, const std::function<void(int)> &call)
    {
        const std::string word = Next(), text = function + " (" + word + ")";
        // Stands outside CodeOf: a malformed number leaves the interpreter, while a failing call
        // is only noted.
        const int value = NumberOf(word);
        if (const KEM_RETURN_CODE code = CodeOf([&] { call(value); })) return Error("Couldn't " + text, code);
        trace += key + " " + word + "\n";
        Log(text + ";");
    }

    int Measure(const std::string &function)
    {
        const std::string word = Next();
        // Keeps 16 bits, so -5 comes back as 65531.
        const int value = NumberOf(word) & 0xFFFF;
        Log(function + " (" + word + ");\n");
        return value;
    }

    void DoOffset(const std::string &which)
    {
        trace += "HD_OFFSET " + which;
        if (which == "LEFT") {
            left = Measure("SetHdOffsetLeft");
        } else if (which == "RIGHT") {
            right = Measure("SetHdOffsetRight");
        } else if (which == "ENABLE" || which == "DISABLE") {
            shifts = which == "ENABLE";
            Log(shifts ? "EnableHdOffset (TRUE);\n" : "EnableHdOffset (FALSE);\n");
        } else {
            Error("Unknown HD_OFFSET parameter: " + which);
        }
    }

    void DoLog(std::string what)
    {
        if (what == "OPEN") {
            what.append(" ").append(Next());
            logIsOpen = true;
            Log("/*" + name + "*/\n");
        } else if (what == "CLOSE") {
            // Has to precede the closing, as Log is silent afterwards.
            LogErrors();
            logIsOpen = false;
        } else if (what == "ENABLE" || what == "DISABLE") {
            logs = what == "ENABLE";
        } else {
            return Error("Unknown LOG parameter: " + what);
        }
        trace += "LOG " + what + "\n";
    }

    void Log(const std::string &text) const
    {
        if (logs && logIsOpen) tell(text);
    }
    void LogErrors() const { Log(failure ? "/* ERRORS:\n" + errors + "\n*/" : "/* NO ERRORS */"); }
    void Error(const std::string &text, KEM_RETURN_CODE code = error::unspecified)
    {
        errors += text + "\n";
        // Later failures add their text, but the first code stays.
        if (!failure) failure = code;
    }

    Ad9895 &chip;
    const std::string &name;
    std::istringstream words;
    const std::function<void(const std::string &)> &tell;

    int down = 0, left = 0, right = 0, line = 0;
    bool shifts = false, logs = false, logIsOpen = false;
    // The heading is in errors from the start, so only failure says whether there are any.
    std::string trace, errors = "Errors:\n\n";
    KEM_RETURN_CODE failure = error::none;
};

} // namespace

void RunTimingScript(Ad9895 &chip, const std::string &name, const std::string &text,
                     const std::function<void(const std::string &)> &tell)
{
    Interpreter(chip, name, text, tell).Run();
}

} // namespace sensor::icx
