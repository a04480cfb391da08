#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rag {

// Whether a document is one of those that a question names: by path or title, with other punctuation between the words,
// or with a slip in the file name. Made once for a question and asked for every document.
class DocumentNames {
public:
    DocumentNames() = default;
    explicit DocumentNames(std::span<std::string const> names);
    bool match(std::string_view path_or_url, std::string_view title) const; // never, without names
    bool empty() const { return m_names.empty(); }

    // Hears of a document that there is. When one is called exactly as the question says, "review Q2.md" is no slip for
    // "review Q3.md".
    void note_existing(std::string_view path_or_url, std::string_view title);

private:
    struct Name {
        std::string path; // as a path in lower case
        std::string words;
        std::string letters; // the words without blanks
        bool exists = false; // a document is called exactly so
    };
    std::vector<Name> m_names;
};

// Lower-case words with single blanks between them.
std::string normalize_words(std::string_view text);
// In lower case and with "/" for "\"; the second also without one at the end.
std::string slashed(std::string_view path);
std::string normalize_scope_path(std::string_view path);
// Whether a path names this file, allowing for slips. Both come normalised.
bool file_name_matches(std::string_view requested, std::string_view path);

} // namespace vembra::rag
