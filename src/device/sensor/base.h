// The sensor layer of an open camera. It owns the sensor, which keeps all settings, and knows every rule that
// holds for all chips: what may be set, and whether sensor or board reduces the image. What concerns the
// picture stands in picture.cpp, DeviceFeature in features.cpp, all else in base.cpp.
#pragma once
#include "device/sensor/announcer.h"
#include "device/sensor/programmed.h"
#include <optional>
#include <string>

class CSensorBase : private sensor::Layer {
public:
    // Fails with invalidParameter for an id that no family knows.
    CSensorBase(sensor::Owner &owner, uint16_t sensorId);

    using Settings = sensor::Settings;
    Settings GetSettings() const { return chip->Collect(); }
    Settings DefaultSettings() const { return standard; }
    // Sets all or nothing. Clock and times become the nearest that are possible. In standby the settings are
    // only kept, for the next start.
    void Apply(const Settings &settings);
    // Runs an action that only asks, and gets its answers as if these settings were in force.
    void EvaluateWith(const Settings &settings, const std::function<void()> &action);
    // Runs an action that may change exposure, frame rate, gains and the area's place. Afterwards they are as
    // they were. Only chip and board learn of the changes, not the rest of the camera.
    void WithTemporarySettings(const std::function<void()> &action);

    // Starts the sensor and writes all settings: when the camera was opened, when it leaves standby, and
    // whenever the sensor has to start again.
    void SensorInitialize();
    // Works out what follows from the settings, even if the sensor isn't started.
    void Derive()
    {
        chip->Reprogram([] {}, sensor::Frames::KeepRunning);
    }
    void SetCameraStandby(bool on);
    void PrepareCapture(); // ends standby, and writes again what a disturbance has cut off
    // The sensor is as it was when the camera was opened: neither started nor switched off since.
    bool IsUntouched() const { return untouched; }
    bool HasStandby() const { return chip->GetModel().supplies.hasStandby; }
    bool IsStandby() const { return standby; }

    // For questions that need no rule of this class.
    const sensor::Sensor &Chip() const { return *chip; }
    // For applications that read and write registers past all rules.
    sensor::Sensor &Registers() { return *chip; }
    sensor::TimingGenerator *GetTimingGenerator() { return chip->GetTimingGenerator(); }
    std::string Name() const;
    bool IsOwnI2cAddress(int address) const; // the library itself drives the device there

    // Picture. Sizes and positions count pixels of the image.
    const sensor::PictureGeometry &GetPicture() const { return picture; }
    sensor::AoiLimits GetAoiLimits() const;
    // Binning, subsampling and scaler begin with the area as it was set. With part, only its place or only
    // its size is new.
    void SetAoi(const Rect &area, sensor::AreaPart part = sensor::AreaPart::all,
                std::optional<PlaceAtAoi> placeAtAoi = {}); // nothing: that stays as it is
    void MoveAoi(int left, int top); // frames go on, and the next ones may still show the old place
    // Several areas in one frame, which replace the one of SetAoi. The check writes the status of each entry,
    // and returns the size of the image that they make, or nothing if they make none.
    const sensor::AoiList &GetAoiList() const { return wanted.areas; }
    std::optional<sensor::Size> CheckAoiList(std::span<sensor::AoiEntry> entries) const;
    void SetAoiList(std::vector<sensor::AoiEntry> entries);
    // Several areas in the older form: they go with binning and subsampling, and the next SetAoi replaces
    // them.
    void SetBriefAoiList(std::vector<sensor::AoiEntry> entries);
    // Several areas of the sensor's full width. They go with binning, subsampling and mirroring. Stripes
    // count lines of the image, while GetAoiList has them in lines of the sensor.
    void SetStripes(const sensor::AreaGrid::Strips &stripes);
    sensor::AreaGrid::Strips GetStripes() const;
    void ResetAoiList();                               // one area again: the whole sensor
    sensor::Reductions GetSupportedReductions() const; // of the sensor or the board
    sensor::ModeWord GetBinning() const { return wanted.binning; }
    sensor::ModeWord GetSubsampling() const { return wanted.subsampling; }
    void SetBinning(sensor::ModeWord mode);     // any but 0 switches subsampling off
    void SetSubsampling(sensor::ModeWord mode); // any but 0 switches binning off
    void SetScaler(sensor::Scaling scaler);     // the picture still shows the same part of the scene
    const sensor::AlternatingAreas &GetAlternatingAreas() const { return wanted.alternating; }
    void SetAlternatingAreas(const sensor::AlternatingAreas &alternating);
    std::vector<sensor::ImageFormat> GetImageFormats() const;
    void SetImageFormat(uint32_t id); // one of GetImageFormats
    void SetMirror(uint32_t effects); // VX_MIRROR_...
    uint32_t GetMirror() const { return wanted.mirror; }
    // Where automatics measure: a part of the image's area. A new area resets it to the whole.
    Rect GetMeasuringArea(sensor::Measuring kind) const;
    void SetMeasuringArea(sensor::Measuring kind, std::optional<Rect> area);

    // Time. Setters return what the sensor really does.
    void SetPixelClock(uint32_t mhz);
    double GetFrameRate() { return chip->FrameRate(); }
    double SetFrameRate(double framesPerSecond);
    double GetExposure() { return chip->Exposure(); }
    double SetExposure(double milliseconds);
    void SetTrigger(bool on);
    void CheckTrigger(uint32_t mode) const; // VX_TRIGGER_...: refuses what the present settings exclude

    // Signal.
    sensor::Gains GetHardwareGains();
    void SetHardwareGain(const sensor::Gains &gains);
    bool IsAutomaticBlackLevel() const { return wanted.automaticBlackLevel; }
    uint8_t GetBlackLevel() const { return wanted.blackLevel; }
    void SetBlackLevel(bool automatic, uint8_t offset);
    uint32_t GetSupportedTestImages() const; // of the sensor or the board
    std::pair<uint32_t, uint32_t> GetTestImageValueRange(uint32_t image) const;
    void SetSensorTestImage(uint32_t image, uint32_t value);

    bool HasNoiseTable() { return chip->HasNoiseTable(); }

    double Get(sensor::Prop prop) const { return wanted[prop]; }
    void Set(sensor::Prop prop, double value);
    void Command(sensor::Group group, uint32_t number, std::span<std::byte> record);
    void SetOwnFlash(const sensor::Flash &flash) { chip->SetOwnFlash(flash); }
    void WriteCurve(std::span<const uint16_t> values) { chip->WriteCurve(values); }
    void AdoptCameraSettings() { chip->AdoptCameraSettings(); }
    void OnColorMode(); // the owner's colour mode or converter changed
    void OnBoardExit() { chip->OnBoardExit(); }
    void OnStopLive() { chip->OnStopLive(); }
    void OnFlash() { chip->OnFlash(); }
    void OnHotPixelMode() { chip->OnHotPixelMode(); }
    void LeaveStill() { TakesStills() ? GetModule()->LeaveStill() : void(); }
    void TakeStill() { TakesStills() ? GetModule()->TakeStill() : void(); }

    // Parts that a sensor may have; null without. What they change goes the way of all settings.
    sensor::Hdr *GetHdr() { return chip->GetHdr(); }
    sensor::NoiseCalibration *GetNoiseCalibration() { return chip->GetNoiseCalibration(); }
    sensor::Automatics *GetAutomatics() { return chip->GetAutomatics(); }
    sensor::Module *GetModule() { return chip->GetModule(); }
    void EditModule(const std::function<void(sensor::ModuleSettings &)> &change) { chip->EditModule(change); }

    std::optional<sensor::Sequenced> SequencedRegisters() { return chip->SequencedRegisters(); }

private:
    void DeviceFeature(uint32_t number, std::span<std::byte> record);
    bool TakesStills() { return wanted.triggered && GetModule(); }

    sensor::Reductions ReadBoardModes() const;
    void Divide(sensor::Setup &settings, sensor::ChipGeometry &onChip) override;
    void Announce(sensor::Frames frames, bool restarted) override;
    sensor::Size BoardFactors() const; // by which the board reduces the image
    void ChangePicture(sensor::ModeWord binning, sensor::ModeWord subsampling, const sensor::Scaling &scaler,
                       const sensor::View &view, std::optional<PlaceAtAoi> placeAtAoi = {});
    void ChangeModes(sensor::ModeWord binning, sensor::ModeWord subsampling);
    sensor::View Rescaled(sensor::ModeWord binning, sensor::ModeWord subsampling,
                          const sensor::Scaling &scaler) const;
    void ChangeStripes(sensor::ModeWord binning, sensor::ModeWord subsampling,
                       std::vector<sensor::AoiEntry> entries);
    void CheckValues(const Settings &settings); // each by itself
    void CheckAoi(const Rect &area) const;
    void CheckScaler(const sensor::Scaling &scaler) const;
    void CheckAlternatingAreas(const sensor::AlternatingAreas &alternating) const;
    void CheckReadout() const;
    void CheckTestImage(const sensor::TestImage &test) const;
    void CheckProp(sensor::Prop prop, double value) const;
    Rect Fit(const Rect &area) const;
    void FitArea();
    void DropWhatNoLongerFits();

    sensor::Owner &owner;
    const std::unique_ptr<sensor::ProgrammedSensor> chip;
    const sensor::Setup &wanted = chip->Current();
    const sensor::Reductions boardModes;
    Settings standard;
    sensor::PictureGeometry picture;
    sensor::Announcer announcer{owner, *chip, picture};
    bool standby = false, temporary = false, untouched = true;
};
