#pragma once

#include "base/result.h"

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

namespace vembra::speech {

// What the numbers that a recogniser writes stand for.
class TokenWords {
public:
    enum class Spelling {
        ByteLetters, // every byte is a letter of its own, as GPT-2 writes them
        Pieces, // "▁" is a blank, "<0xC3>" one byte
    };
    static Result<TokenWords> load_json(std::filesystem::path const&, Spelling); // a published tokenizer.json
    static Result<TokenWords> load_list(std::filesystem::path const&); // lines of a piece and its number

    std::string text(std::span<int64_t const> tokens) const; // without marks that aren't said
    size_t size() const { return m_pieces.size(); }

private:
    void add(int64_t token, std::string piece);
    std::vector<std::string> m_pieces; // as bytes; a character may be torn between two
};

// Where the greatest number is. Of equal ones the last counts.
size_t greatest(std::span<float const>);

} // namespace vembra::speech
