#pragma once

#include "records/documents.h"
#include "storage/search/question_words.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vembra::storage {

// What is shown of passages, one after the other: each whole and filled up from the passage before or behind it, or the
// part of a long one that says most about the question.
class Excerpts {
public:
    static constexpr size_t FOR_ASSISTANTS = 1600; // characters
    static constexpr size_t FOR_PEOPLE = 600;

    explicit Excerpts(std::span<QuestionWord const> words, size_t characters = FOR_ASSISTANTS)
        : m_words(words)
        , m_characters(characters)
    {
    }

    // Nothing for a passage whose text has nearly all been shown already. `around` holds the passage with its
    // neighbours, or nothing.
    std::optional<std::string> next(
        std::string_view passage, uint64_t index, std::span<records::DocumentChunkV2 const> around);

private:
    bool was_shown(std::string_view passage) const;

    std::span<QuestionWord const> m_words;
    size_t m_characters;
    std::string m_shown;
};

// The words of the question between <b> and </b>. The rest is the text itself, unchanged: whoever shows it makes
// elements of the marks and plain text of everything else.
std::string mark_words(std::span<QuestionWord const>, std::string_view text);

} // namespace vembra::storage
