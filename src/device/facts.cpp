#include "device/facts.h"
#include <array>

namespace {

// The output lines that can carry the flash.
uint32_t FlashLinesOf(const sensor::BoardFacts &board)
{
    return board.Kind().flashLines && !board.secondLink ? board.outputLines : 0;
}

} // namespace

sensor::BoardFacts ReadBoardFacts(CDriver &driver, const devicedriver::DeviceStatus &status)
{
    constexpr uint8_t hasLinkRecord = 0x08, anyClock = 0x04;
    devicedriver::LinkRecord link{};
    if (status.flags & hasLinkRecord) link = driver.ReadMemory<devicedriver::LinkRecord>(20, 0);
    return {
        .type = status.boardType,
        .subType = driver.ReadMemory<uint16_t>(2, 6),
        .triggerInputs = status.triggerEdges,
        .outputLines = status.outputLines,
        .features = driver.ReadFeature<std::array<uint32_t, 3>>(0)[0],
        .fullRateLink = link.IsFullRate(),
        .secondLink = link.mode == 2,
        .persistentMemory = link.HasPersistentMemory(),
        .anyClock = (status.extension & anyClock) != 0,
        .longestFlash = devicedriver::KindOfBoard(status.boardType).smallLogic && !(link.flags & 0x300)
                            ? 1'000'000U
                            : 4'000'000U,
    };
}

CaptureFacts CaptureFactsOf(const sensor::BoardFacts &board, const sensor::Sensor &sensor,
                            uint64_t pixelTypes)
{
    const sensor::Model &model = sensor.Row();
    return {
        .boardType = board.type,
        .features = board.features,
        .pixelTypes = pixelTypes,
        .color = sensor.Colors(),
        .width = model.size.width,
        .height = model.size.height,
        .extraColumns = model.extraColumns,
        .extraLines = model.extraLines,
        .bufferParameter = model.bufferParameter,
        .timeoutFactor = model.timeoutFactor,
        .fullRateLink = board.fullRateLink,
        .sequencerTrailer = board.fullRateLink && board.Has(devicedriver::SequencerCommand::feature),
        .framesPerTrigger = board.IsUsb3() || board.IsNetwork(),
        .synchronousTrigger = board.TakesSynchronousTriggers(),
        .globalShutter = model.globalShutter,
        .earlyFlash = board.anyClock,
        .longestFlash = board.longestFlash,
        .flashLines = FlashLinesOf(board),
    };
}
