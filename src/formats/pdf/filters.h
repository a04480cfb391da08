#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <string>
#include <vector>

// The stream filters of PDF files, none of which ever produces more than its cap: a few kilobytes can unfold into
// gigabytes.
namespace vembra::formats::pdf {

struct Filter {
    std::string name;
    // How rows were turned into differences before compression; 1 is not at all.
    int predictor = 1;
    int colors = 1;
    int bits = 8;
    int columns = 1;
    bool early_change = true; // of LZW
};

// Text can't be had from a stream behind an image filter: that is an error.
Result<std::string> decode_filters(ByteView raw, std::vector<Filter> const&, size_t cap);

} // namespace vembra::formats::pdf
