#include "device/sensor/multicast.h"
#include "devicedriver/cameraname.h"
#include "devicedriver/multicast/camera.h"
#include <variant>

namespace sensor {
namespace {

using devicedriver::Received;
using multicast::Format;

constexpr uint16_t ownId = multicast::Camera::sensorId;

// Colour modes. Each is on offer while the camera sends samples of the mode's depth.
constexpr uint32_t colorModes[] = {
    VX_CM_SENSOR_RAW8,    VX_CM_MONO8,          VX_CM_BGR8_PACKED,     VX_CM_RGB8_PACKED,
    VX_CM_BGRA8_PACKED,   VX_CM_RGBA8_PACKED,   VX_CM_SENSOR_RAW10,    VX_CM_MONO10,
    VX_CM_BGR10_UNPACKED, VX_CM_RGB10_UNPACKED, VX_CM_SENSOR_RAW12,    VX_CM_MONO12,
    VX_CM_BGR12_UNPACKED, VX_CM_RGB12_UNPACKED, VX_CM_BGRA12_UNPACKED, VX_CM_RGBA12_UNPACKED};

Received Ask(const Board &board)
{
    Received received{};
    board.Driver().Control(devicedriver::Request::Received, received);
    return received;
}

// A driver without a camera. With it and BareBoard a sensor can be constructed just to read its row. What the
// sensor reads of its camera is zeros.
class BlankDriver final : public devicedriver::IDriver {
    using Status = devicedriver::Status;
    Status Open() override { return devicedriver::status::success; }
    void Close() override {}
    bool IsOpen() const override { return true; }
    Status IoControl(uint32_t, std::span<std::byte>) override { return devicedriver::status::success; }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(devicedriver::RemoteEvent) override { return nullptr; }
};

class BareBoard final : public Board {
public:
    BareBoard(CDriver &blank, uint8_t type) : Board(blank, {.type = type}) {}
    uint32_t ColorMode() const override { return VX_CM_BGR8_PACKED; }
    uint32_t Converter() const override { return VX_CONVERTER_NORMAL; }
    uint32_t TriggerMode() const override { return VX_TRIGGER_OFF; }
    bool IsCapturing() const override { return false; }
    void SetSensorFlags(uint32_t, bool) override {}
    void ResendConfiguration() override {}

private:
    void BlockCapture() override {}
    void UnblockCapture() noexcept override {}
    void SuspendCapture() override {}
    void ResumeCapture() noexcept override {}
    void SetSoftwareColorGains(double, double, double) override {}
};

// To read a sensor's row we construct it on a bare board. A sensor refuses boards that it doesn't fit;
// each fits one of these two.
constexpr uint8_t takeAllSensors[] = {0x60, 0x81};

// Stands in place of a row. Takes from the real sensor's row only what is true of any picture.
struct Description {
    Description(uint16_t realId, uint8_t boardType)
    {
        const auto real =
            std::ranges::find_if(formats::sensorTypes, [=](auto &row) { return row.Has(realId); });
        if (real != std::end(formats::sensorTypes)) {
            name = CameraName(*real, realId, boardType, 0);
            type.pixelSize = real->pixelSize;
            color = real->ColorOf(realId) != formats::ColorKind::Mono;
            for (const uint8_t board : takeAllSensors)
                if (Attempt([&] { ReadRow(realId, board); })) break;
        }
        type.name = name += "-RO";
    }
    Description(const Description &) = delete;

    void ReadRow(uint16_t realId, uint8_t boardType)
    {
        CDriver blank(std::make_unique<BlankDriver>());
        BareBoard board(blank, boardType);
        const auto real = MakeSensor(realId, board);
        const Model &row = real->GetModel();
        model.firstColor = row.firstColor;
        model.quirks.bottomUp = row.quirks.bottomUp;
        model.hotPixels = {row.hotPixels.mono, row.hotPixels.color, row.hotPixels.monoOnSmallLogic};
        if (row.colors) model.colors = &(colors = *row.colors);
    }

    std::string name = "MULTICAST";
    bool color = false;
    formats::SensorType type{{}, nullptr, 0, 0, 0};
    ColorMatrices colors{};
    Model model{.type = type,
                .globalShutter = false,
                .ownPower = true,
                .masterOnly = {ownId}, // it has no colour gains
                .automatics = 0,
                .byBoard = allItCanDo};
};

class MulticastSensor final : public Programmed<std::monostate> {
public:
    MulticastSensor(std::unique_ptr<Description> given, const Format &first, Board &board)
        : Programmed(given->model, ownId, board), description(std::move(given))
    {
        Require(first.SampleBits() != 0, error::pixelFormatNotSupported);
        Adopt(first);
    }

    bool SendsOtherPicture() const override { return Format::Of(Ask(board).leader) != format; }
    AoiLimits Limits() const override { return {.min = model.size, .max = model.size, .sizeStep = {1, 1}}; }
    uint32_t Converters(uint32_t colorMode, uint32_t mask) const override
    {
        const bool fits = formats::ModeOf(colorMode).SampleBits() == format.SampleBits();
        return fits && std::ranges::count(colorModes, colorMode) ? mask : 0;
    }

    bool HasMasterGain() const override { return false; }

    // The computer that controls the camera doesn't report clock, frame rate and exposure.
    Clocks PixelClocks() const override { return {}; }
    Range FrameTimes() const override { return {1, 1, 1}; }
    double DefaultFrameRate() const override { return 1; }
    Range Exposures() const override { return {}; }

private:
    void Derive() override
    {
        state.frameRate = 1, state.exposure = 0, state.gains = {}, state.blackLevel = 0;
    }
    void PowerUp() override {}
    void Write(Frames) override {}

    void ReadBack() override
    {
        Adopt(Format::Of(Ask(board).leader));
        state.area = onChip.area = RectOf(0, 0, model.size.width, model.size.height);
        state.measuring = {};
    }

    // When the camera goes over to a pixel type that can't be watched, the row keeps the old one, and no
    // frame fits.
    void Adopt(const Format &next)
    {
        format = next;
        Model &row = description->model;
        row.size = row.firstArea = {static_cast<int>(next.width), static_cast<int>(next.lines)};
        if (!next.SampleBits()) return;
        const bool color = next.IsMosaic().value_or(description->color);
        description->type.mono[0] = color ? 0 : ownId;
        description->type.bayer[0] = color ? ownId : 0;
        row.pixelTypes = formats::Find(formats::RawType(color, next.SampleBits()))->Mask();
    }

    const std::unique_ptr<Description> description;
    Format format;
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMulticast(uint16_t id, Board &board)
{
    if (id != ownId) return nullptr;
    const Received received = Ask(board);
    const VxDeviceInfo camera = received.camera;
    return std::make_unique<MulticastSensor>(
        std::make_unique<Description>(camera.sensor_id, camera.board_type), Format::Of(received.leader),
        board);
}

} // namespace sensor
