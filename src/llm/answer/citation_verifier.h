#pragma once

#include "base/hex.h"
#include "rag/query/task_classifier.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {
class RecordTable;
}

namespace vembra::llm {

// A passage that an answer may rest on.
struct CitedPassage {
    std::optional<uint64_t> page_number;
    std::string chunk_id;
    std::string artifact_id;
    std::string document_title;
    std::string file_path;
    std::string text;
    std::optional<Bytes> embedding; // as it is stored
    uint64_t byte_start = 0;
    uint64_t byte_end = 0;
};

struct VerifiedCitation {
    std::string chunk_id;
    std::string artifact_id;
    std::string document_title;
    std::string file_path;
    std::string exact_quote;
    uint64_t byte_start = 0;
    uint64_t byte_end = 0;
    std::optional<uint64_t> page_number;
    double alignment_score = 0;

    static records::RecordTable const& record();
    bool operator==(VerifiedCitation const&) const = default;
};

struct AttributedSentence {
    uint64_t sentence_index = 0;
    std::string sentence_text;
    bool has_citation = false;
    std::vector<VerifiedCitation> citations; // one or none
    bool is_hallucination_pruned = false;

    static records::RecordTable const& record();
    bool operator==(AttributedSentence const&) const = default;
};

// Checks an answer sentence by sentence: each is either shown with the quote that supports it, or marked as made up.
// Without an embedding model the words alone decide.
std::vector<AttributedSentence> verify_long_citations(
    std::string_view answer, std::span<CitedPassage const> passages, rag::EmbedText const& embed = {});

// "[1]", "[Page 4]" and the like say nothing themselves.
std::string strip_citation_markers(std::string_view text);

} // namespace vembra::llm
