#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// The documents that a question names without a directive: every file name ("what does Budget Plan Q3.xlsx say"), or
// else one title behind words like "in the paper".
std::vector<std::string> infer_doc_scopes(std::string_view question);

} // namespace vembra::rag
