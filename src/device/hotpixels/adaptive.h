// The library's own way to find and replace pixels that stand out. It lists them by row, then column.
#pragma once
#include "device/hotpixels/corrector.h"
#include "device/renderer/instructionsets.h"
#include "device/renderer/strips.h"

namespace hotpixels {

class Adaptive final : public Corrector {
public:
    explicit Adaptive(const renderer::InstructionSet &set = renderer::CurrentInstructionSet())
        : loops(*set.loops)
    {
    }

    bool Correct(const Samples &frame, const Task &task) override;

private:
    template <class Sample> bool CorrectAs(const Samples &frame, const Task &task);
    void Find(const Samples &frame, const Task &task, std::vector<Spot> &spots);
    void FindClusters(const Samples &frame, const Task &task);

    const renderer::Loops &loops;
    int width = 0, height = 0; // of the frame in which the listed pixels were found
    bool bayer = false, clustersKnown = false;

    // Memory that is kept from frame to frame.
    renderer::Strips strips;
    std::vector<std::vector<Spot>> ofStrips;
    std::vector<Spot> remaining;
    std::vector<uint16_t> values;
};

} // namespace hotpixels
