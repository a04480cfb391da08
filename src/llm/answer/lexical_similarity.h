#pragma once

#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

// How much two texts share their words.
namespace vembra::llm {

using Tokens = std::vector<std::string_view>;
using TokenSpan = std::span<std::string_view const>;

// The words of a text that is in lower case already, with repeats.
Tokens content_tokens(std::string_view lowered);
bool is_stop_word(std::string_view token);

// A passage that many sentences are compared with.
class ComparedPassage {
public:
    explicit ComparedPassage(Tokens const&); // which stay where they are
    // From 0 to 1, by how often each word occurs: in the whole, or in the part of a long passage that fits best.
    double similarity(Tokens const& sentence) const;

private:
    TokenSpan m_tokens;
    // Of a long passage without its stop words: the parts' lengths as vectors, and where each word stands.
    std::vector<double> m_norms;
    std::unordered_map<std::string_view, std::vector<size_t>> m_places;
};

} // namespace vembra::llm
