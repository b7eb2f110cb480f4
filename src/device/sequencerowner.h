// What a camera does for its sequencer: each feature belongs to another part.
#pragma once
#include "device/features/sequencer.h"

// The declaration is enough, as only a reference is held here.
class CDevice;

// Lets the sequencer read, set and record features through an interface, without knowing CDevice.
// It keeps just a reference, so the camera must outlive it.
class SequencerOwner final : public sequencer::Camera {
public:
    explicit SequencerOwner(CDevice &camera) : camera(camera) {}

    uint32_t BoardFeatures() const override;
    uint32_t SequencedFeatures() const override;
    bool IsReady() const override;
    bool IsLive() const override;

    sequencer::Value Get(sequencer::Feature feature) override;
    void Set(sequencer::Feature feature, const sequencer::Value &value) override;
    sequencer::Content Record(uint32_t features) override;
    void Change(const std::function<void()> &change) override;
    void ExpectFrameTime(double milliseconds) override;

private:
    CDevice &camera;
};
