#pragma once

#include <string_view>

namespace vembra::rules {

// Rates extracted text from 0, garbage, to 1, clean prose. The first takes any script; the second judges by the vowels,
// function words and word shapes of Latin text.
float text_quality_score(std::string_view);
float score_text_quality(std::string_view);

// Whether letters behind a number are a unit: "KB", "GHz".
bool is_unit(std::string_view letters);

} // namespace vembra::rules
