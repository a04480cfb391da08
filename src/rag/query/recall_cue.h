#pragma once

#include <string>
#include <string_view>

namespace vembra::rag {

// Whether somebody looks for something that they half remember, and the words that they remember it by.
struct RecallCue {
    std::string key_terms;
    bool has_recall_phrase = false;
};

RecallCue analyse_recall_cue(std::string_view question);

} // namespace vembra::rag
