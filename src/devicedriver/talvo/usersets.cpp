/*
 * Loads and saves the camera's sets by selecting one by name and then running a command on it. A
 * set's number is its index in the table of names and is not checked, so it has to be 0 to 2.
 */
#include "devicedriver/talvo/usersets.h"
#include "core/errors.h"

namespace talvo {
namespace {

constexpr auto selector = "UserSetSelector", load = "UserSetLoad";
constexpr const char *names[] = {"Default", "UserSet0", "UserSet1"};

void Run(Features &features, const char *command, uint32_t number)
{
    // Selecting and running belong together: the command acts on whichever set is selected.
    const auto hold = features.Hold();
    features.Select(selector, names[number]);
    features.Run(command);
}

} // namespace

bool HasUserSet(const Features &features, uint32_t number)
{
    return features.Offers(selector, names[number]);
}

void LoadUserSet(Features &features, uint32_t number)
{
    const auto paused = features.Pause(); // just after a picture the command may still be locked
    // The user's sets go straight to the load, and a failure reaches the caller. The defaults are
    // first probed, and skipped if the command is locked or they can't be selected.
    if (number || (features.CanWrite(load) && features.Try(selector, names[0]))) Run(features, load, number);
    EndTestImage(features);
}

void EndTestImage(Features &features)
{
    constexpr auto test = "TestPattern";
    if (!features.Has(test)) return;
    const auto paused = features.PauseFor(test);
    features.Try(test, "Off");
}

void SaveUserSet(Features &features, uint32_t number) { Run(features, "UserSetSave", number); }

void LoadUserSetAtOpening(Features &features, uint32_t number)
{
    if (!TryTwice([&] { LoadUserSet(features, number); })) LoadUserSet(features, 0);
}

} // namespace talvo
