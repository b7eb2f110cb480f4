// Pixels that stand out are found and replaced by the SDK's image-processing library. It knows no clusters.
#pragma once
#include "device/hotpixels/corrector.h"
#include "devicedriver/talvo/ipl.h"
#include <tuple>

namespace hotpixels {

class IplCorrector final : public Corrector {
public:
    bool Correct(const Samples &frame, const Task &task) override;

private:
    void Find(talvo::ipl::Handle image, uint64_t width, uint64_t height);

    talvo::ipl::Owned corrector;
    std::vector<talvo::ipl::Point> points, fetched;
    // The width, height and format of the frame in which the points were found.
    std::tuple<int, int, uint32_t> searched;
    int searches = 0; // since Task::find was set
};

} // namespace hotpixels
