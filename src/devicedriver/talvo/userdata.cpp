/*
 * Reads and writes a range of bytes within the camera's file UserData1 through the SDK's file
 * features. Both directions first fetch the whole file into a buffer of its full capacity; a write
 * lays the new bytes over that copy and sends all of it back. The selected file, the operation and
 * the open mode are state in the camera, so the order is close, select, open, transfer, close.
 */
#include "devicedriver/talvo/userdata.h"
#include "core/errors.h"
#include <algorithm>

namespace talvo {
namespace {

constexpr int64_t largestFile = 1 << 24; // a camera that reports more is not believed

void Execute(Features &features, const char *operation)
{
    features.Write("FileOperationSelector", operation);
    features.Run("FileOperationExecute");
}

void Close(Features &features)
{
    // The status is asked first, so this may be called whether or not a file is open.
    if (features.Get<std::string>("FileOpenStatus") != "Close") Execute(features, "Close");
}

void WhileOpen(Features &features, const char *mode, const auto &action)
{
    const auto use = [&] {
        features.Write("FileOpenMode", mode);
        Execute(features, "Open");
        action();
    };
    ChangeOrUndo(use, [&] { Close(features); });
    Close(features);
}

// Each piece follows the one before it; the camera says how long they are.
void Transfer(Features &features, std::span<std::byte> rest, bool write)
{
    if (rest.empty()) return;
    features.Write("FileOperationSelector", write ? "Write" : "Read");
    const auto length = features.Get<int64_t>("FileAccessLength");
    // A length of zero would make empty pieces and the loop below would never end.
    Require(length > 0, error::unspecified);
    while (!rest.empty()) {
        // The last piece may be shorter: 1200 bytes at a length of 512 go as 512, 512 and 176.
        const auto piece = rest.first(std::min(rest.size(), static_cast<size_t>(length)));
        // The buffer is filled before the operation runs when writing, but emptied after it when
        // reading.
        if (write) features.WriteRegister("FileAccessBuffer", piece);
        features.Run("FileOperationExecute");
        Require(features.Get<std::string>("FileOperationStatus") == "Success", error::unspecified);
        if (!write) features.ReadRegister("FileAccessBuffer", piece);
        rest = rest.subspan(piece.size());
    }
}

size_t Capacity(const Features &features)
{
    const int64_t max = features.Limits<int64_t>("FileSize").max;
    // Checked before the cast, which would turn a negative number into a huge size.
    Require(max >= 0 && max <= largestFile, error::unspecified);
    return static_cast<size_t>(max);
}

std::vector<std::byte> ReadFile(Features &features)
{
    Close(features); // it, or another file, may have been left open
    features.Write("FileSelector", "UserData1");
    std::vector<std::byte> file;
    WhileOpen(features, "Read", [&] {
        // Bytes past the reported file size keep this filling: with a capacity of 1024 and a
        // FileSize of 100, bytes 100 to 1023 stay 0xFF.
        file.resize(Capacity(features), std::byte{0xFF});
        const auto size = static_cast<size_t>(std::max<int64_t>(features.Get<int64_t>("FileSize"), 0));
        Require(size <= file.size(), error::unspecified);
        Transfer(features, std::span(file).first(size), false);
    });
    return file;
}

std::span<std::byte> PartOf(std::span<std::byte> file, size_t offset, size_t size)
{
    // Subtracting instead of adding offset and size keeps a huge offset from wrapping round.
    Require(offset <= file.size() && size <= file.size() - offset);
    return file.subspan(offset, size);
}

} // namespace

size_t UserDataSize(Features &features)
{
    features.Try("FileSelector", "UserData1");
    return Capacity(features);
}

void ReadUserData(Features &features, size_t offset, std::span<std::byte> data)
{
    const auto paused = features.Pause();
    std::vector<std::byte> file = ReadFile(features);
    std::ranges::copy(PartOf(file, offset, data.size()), data.begin());
}

bool WriteUserData(Features &features, size_t offset, std::span<const std::byte> data)
{
    const auto paused = features.Pause();
    std::vector<std::byte> file = ReadFile(features);
    std::ranges::copy(data, PartOf(file, offset, data.size()).begin());
    // The reading and the range check are over by now, so a failure there leaves the file
    // unwritten. Each try sends the copy in memory, as a broken write may have spoiled the
    // camera's own.
    return TryTwice([&] {
        Close(features);
        WhileOpen(features, "Write", [&] { Transfer(features, file, true); });
    });
}

} // namespace talvo
