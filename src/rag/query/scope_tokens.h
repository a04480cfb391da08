#pragma once

#include <string_view>
#include <vector>

namespace vembra::rag {

inline constexpr std::string_view SCOPE_PUNCTUATION = "()[]{},.?!;:";

// The words of a question, where a quoted title stays in one piece and "@docs,@code" are two. They keep their quotes.
std::vector<std::string_view> scope_token_split(std::string_view question);

// The token without the punctuation and quotes around it; a colon at its end stays, for it may open an operand.
std::string_view normalize_scope_token(std::string_view token);

// The name that a directive is given, without punctuation and quotes.
std::string_view clean_scope_value(std::string_view operand);

std::string_view strip_leading_punctuation(std::string_view);

} // namespace vembra::rag
