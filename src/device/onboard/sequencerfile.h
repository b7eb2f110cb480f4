// The sets of a sequencer as an XML file.
#pragma once
#include "device/onboard/sequencer.h"
#include <string>

namespace sequencer {

struct Document {
    struct Set {
        uint32_t index;
        Values values;
        Paths paths;
    };
    uint32_t start = 0;
    std::vector<Set> sets = {};
};

// Indices are checked, values are not; those that can't be read are left out.
Document ReadDocument(const char *file);
void WriteDocument(const char *file, const std::string &model, const Document &document);

} // namespace sequencer
