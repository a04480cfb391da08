#pragma once

#include "rules/cuts.h"

#include <span>
#include <string_view>

namespace vembra::rules {

// Secrets that are known by their form alone, because it's published: tokens by the prefixes of who hands them out,
// hashes of passwords, addresses with a login in them, what the head of a request or a statement of SQL says.
std::span<std::string_view const> signs_of_published_secrets();

class PublishedSecrets {
public:
    PublishedSecrets(std::string_view text, std::vector<Cut>& cuts)
        : m_text(text)
        , m_cuts(cuts)
    {
    }
    void read(size_t begin, size_t end, size_t sign); // an index of signs_of_published_secrets()
    // Groups of letters and digits with nothing else in their line, as programs show keys.
    void read_line(size_t end);
    // A word with letters and digits next to each other.
    void read_mixed(size_t begin, size_t end);

private:
    void read_token(size_t begin, size_t end, size_t token);
    void read_address(size_t end);
    bool is_key_of_wallet(size_t begin, size_t end) const;
    void search(size_t begin, size_t end, size_t form);

    std::string_view m_text;
    std::vector<Cut>& m_cuts;
    std::vector<size_t> m_searched; // for each form, up to where
    size_t m_no_token = 0; // before it there are none in parts
};

} // namespace vembra::rules
