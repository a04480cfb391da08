#pragma once

#include "base/result.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace vembra::vector {

// Texts as numbers for a model, row by row. Shorter ones are filled up to the longest and masked there.
struct TokenBatch {
    size_t texts = 0;
    size_t length = 0;
    std::vector<int64_t> ids;
    std::vector<int64_t> attention_mask;
    std::vector<int64_t> type_ids;
};

// Cuts a text into the pieces that one family of models knows.
class Vocabulary {
public:
    virtual ~Vocabulary() = default;
    // No more than `most`, so that a long text costs no more than what is used of it.
    virtual std::vector<int64_t> pieces(std::string_view text, size_t most) const = 0;
};

// A model's tokenizer, as its published tokenizer.json describes it.
class Tokenizer {
public:
    static Result<Tokenizer> load(std::filesystem::path const& tokenizer_json, size_t most_tokens);

    TokenBatch encode(std::span<std::string_view const> texts) const;
    // Each second text with the first before it. Of a pair that is too long the longer text is cut first.
    TokenBatch encode_pairs(std::string_view first, std::span<std::string_view const> seconds) const;

private:
    friend class TokenizerFile;
    struct Token {
        int64_t id;
        int64_t type;
    };
    // What a model wants around the texts, as in [CLS] first [SEP] second [SEP].
    struct Part {
        enum { Special, First, Second } kind;
        Token token; // for a text, only its type counts
    };
    using Pieces = std::vector<int64_t>;
    static std::vector<Token> fill(std::vector<Part> const& frame, Pieces const& first, Pieces const& second);
    TokenBatch batch(std::vector<std::vector<Token>> const& rows) const;

    std::shared_ptr<Vocabulary const> m_vocabulary;
    std::vector<Part> m_single;
    std::vector<Part> m_pair;
    size_t m_most_tokens = 0;
    int64_t m_padding = 0;
};

} // namespace vembra::vector
