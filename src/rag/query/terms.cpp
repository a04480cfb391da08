#include "rag/query/terms.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <array>

namespace vembra::rag {

namespace {
constexpr std::string_view STOP_WORDS[] = {"the", "and", "for", "with", "what", "how", "why", "when", "where", "about",
    "this", "that", "was", "were", "our", "your", "their", "did", "does", "are", "can", "could", "would", "should",
    "from", "into", "have", "has", "had", "been", "will", "there", "here", "which", "who", "whom", "whose", "any",
    "some", "all", "out", "also", "just", "tell", "give", "show", "find", "list", "get", "explain", "summarize",
    "summary", "describe", "detail", "details", "appears", "appear", "listed", "saying", "says", "said", "mentioned",
    "shown", "contains", "contain", "found", "used", "using", "findings", "steps", "overview", "please", "file",
    "files", "document", "documents", "text", "content", "contents", "info", "information", "according", "captured",
    "synthesize", "synthesizing", "connected", "connection", "connections", "relationship", "relationships",
    "knowledge", "graph", "trace", "provenance", "offsets", "offset", "byte", "bytes", "spelled", "typo", "recognized",
    "words", "exact"};
constexpr std::string_view GENERIC_WORDS[] = {"master", "main", "default", "global", "local", "peravinth", "personal",
    "enterprise", "system", "systems", "service", "services", "project", "projects", "vault", "control", "config",
    "configuration", "schema", "repository", "repositories", "repo", "repos", "codebase", "codebases", "cluster",
    "clusters", "cloud", "server", "servers", "client", "database", "agreement", "report", "summary", "briefing",
    "verification", "topics", "topic", "architecture", "architectural", "technical", "engineering", "recorded",
    "tracked", "indexed", "recent", "today", "yesterday", "evening", "morning", "handoff", "standup", "final", "actual",
    "implementation", "relates", "combine", "across", "covering", "provide", "captures", "capture", "sessions",
    "session", "decisions", "decision", "notes", "note", "papers", "paper", "research", "entities", "text", "extracted",
    "extract", "standalone", "image", "images", "corpus", "file", "files", "document", "documents", "content",
    "contents", "details", "information", "book", "books", "ebook", "spreadsheet", "presentation", "slides", "slide",
    "chapter", "section", "sections", "page", "pages", "passages", "records", "entries", "items", "explain", "describe",
    "listed", "shown", "stored", "written", "found", "inside", "contain", "contains", "mention", "mentions", "about",
    "currently", "active", "latest", "list", "show", "primary", "programming", "language", "languages", "format",
    "formats", "kind", "kinds", "source", "sources", "according", "captured", "synthesize", "synthesizing", "connected",
    "connection", "connections", "relationship", "relationships", "knowledge", "graph", "trace", "provenance",
    "offsets", "offset", "byte", "bytes", "spelled", "typo", "recognized", "words", "exact", "executive", "production",
    "polyglot", "specifications", "specification", "runtime", "fields", "sign", "signoff", "readiness", "verified"};
constexpr std::string_view SUFFIXES[] = {"ations", "ation", "itions", "ition", "ments", "ment", "encies", "ency",
    "ences", "ence", "ances", "ance", "ings", "ing", "ent", "ant", "ed", "es"};
constexpr size_t SHORTEST_SPECIFIC_TERM = 4;
constexpr size_t SHORTEST_STEM = 5;
constexpr size_t SHORTEST_FUZZY_TERM = 6;
constexpr size_t LONGEST_FUZZY_TEXT = 64;

bool has_digit(std::string_view word)
{
    return std::any_of(word.begin(), word.end(), text::is_ascii_digit);
}

bool ends_in_single_s(std::string_view word)
{
    return word.ends_with('s') && !word.ends_with("ss");
}

std::string_view singular(std::string_view word)
{
    return word.size() >= 4 && ends_in_single_s(word) ? word.substr(0, word.size() - 1) : word;
}

struct ShortText {
    std::array<char32_t, LONGEST_FUZZY_TEXT> characters;
    size_t length = 0;
    bool too_long = false;

    explicit ShortText(std::string_view text)
    {
        for (text::Character const& character : text::characters(text)) {
            if (length == characters.size()) {
                too_long = true;
                return;
            }
            characters[length++] = character.value;
        }
    }
};
} // namespace

std::vector<std::string> query_content_terms(std::string_view lowered)
{
    std::vector<std::string> terms;
    for (std::string_view word : text::alphanumeric_runs(lowered)) {
        bool const too_short = word.size() < 2 || (word.size() == 2 && !has_digit(word));
        if (!too_short && !is_one_of(word, STOP_WORDS) && !is_one_of(word, terms))
            terms.emplace_back(word);
    }
    return terms;
}

std::vector<std::string> specific_terms(std::vector<std::string> const& terms)
{
    std::vector<std::string> specific;
    std::copy_if(terms.begin(), terms.end(), std::back_inserter(specific), [](std::string const& term) {
        return term.size() >= SHORTEST_SPECIFIC_TERM && !std::all_of(term.begin(), term.end(), text::is_ascii_digit)
            && !is_one_of(term, GENERIC_WORDS);
    });
    return specific;
}

std::vector<HyphenatedIdentifier> hyphenated_identifiers(std::string_view question)
{
    std::vector<HyphenatedIdentifier> identifiers;
    for (std::string_view word : text::words(question)) {
        word = text::trim_unless(word, [](char32_t c) { return c == '-' || text::is_letter_or_number(c); });
        HyphenatedIdentifier identifier {text::folded(word)};
        std::vector<std::string_view> parts = text::split(identifier.token, "-");
        std::erase(parts, "");
        if (parts.size() < 2)
            continue;
        // "X-123" is an identifier, "A-12" could be anything.
        auto const digits = [](std::string_view part) {
            return std::count_if(part.begin(), part.end(), text::is_ascii_digit);
        };
        bool const long_number = std::any_of(parts.begin(), parts.end(), [&](auto part) { return digits(part) >= 3; });
        for (std::string_view part : parts) {
            if (std::count_if(part.begin(), part.end(), text::is_ascii_letter) >= (long_number ? 1 : 2))
                identifier.letter_parts.emplace_back(part);
            if (digits(part) > 0)
                identifier.digit_parts.emplace_back(part);
        }
        if (!identifier.letter_parts.empty() && !identifier.digit_parts.empty())
            identifiers.push_back(std::move(identifier));
    }
    return identifiers;
}

TokenSet evidence_token_set(std::string_view evidence)
{
    std::string const lowered = text::folded(evidence);
    TokenSet tokens;
    for (std::string_view word : text::alphanumeric_runs(lowered)) {
        tokens.emplace(word);
        tokens.emplace(singular(word));
    }
    return tokens;
}

std::string_view light_stem(std::string_view word)
{
    for (std::string_view suffix : SUFFIXES) {
        if (word.ends_with(suffix) && word.size() - suffix.size() >= SHORTEST_STEM)
            return word.substr(0, word.size() - suffix.size());
    }
    return word.size() >= 6 && ends_in_single_s(word) ? word.substr(0, word.size() - 1) : word;
}

TokenSet stems_of(TokenSet const& tokens)
{
    TokenSet stems;
    for (std::string const& token : tokens)
        stems.emplace(light_stem(token));
    return stems;
}

bool term_present(std::string_view term, TokenSet const& tokens, TokenSet const& stems)
{
    std::string const stem(light_stem(term));
    return tokens.contains(std::string(term)) || tokens.contains(std::string(singular(term)))
        || (stem.size() >= SHORTEST_STEM && stems.contains(stem));
}

bool term_covered(std::string_view term, TokenSet const& tokens, TokenSet const& stems)
{
    return term_present(term, tokens, stems)
        || (term.size() >= SHORTEST_FUZZY_TERM
            && std::any_of(
                tokens.begin(), tokens.end(), [&](std::string const& token) { return fuzzy_term_equal(term, token); }));
}

bool fuzzy_term_equal(std::string_view a, std::string_view b)
{
    if (a == b)
        return true;
    size_t const shorter = std::min(a.size(), b.size());
    return shorter >= SHORTEST_FUZZY_TERM && a[0] == b[0] && within_edit_distance(a, b, shorter < 9 ? 1 : 2);
}

bool within_edit_distance(std::string_view text_a, std::string_view text_b, size_t bound)
{
    if (text_a == text_b)
        return true;
    ShortText const a(text_a);
    ShortText const b(text_b);
    if (a.too_long || b.too_long || std::max(a.length, b.length) - std::min(a.length, b.length) > bound)
        return false;
    std::array<std::array<size_t, LONGEST_FUZZY_TEXT + 1>, 3> distances; // of this row and the two above it
    for (size_t column = 0; column <= b.length; ++column)
        distances[0][column] = column;
    for (size_t row = 1; row <= a.length; ++row) {
        auto const& previous = distances[(row - 1) % 3];
        auto const& before_previous = distances[(row + 1) % 3];
        auto& current = distances[row % 3];
        size_t least = current[0] = row;
        for (size_t column = 1; column <= b.length; ++column) {
            bool const differ = a.characters[row - 1] != b.characters[column - 1];
            size_t distance = std::min({previous[column] + 1, current[column - 1] + 1, previous[column - 1] + differ});
            if (row > 1 && column > 1 && a.characters[row - 1] == b.characters[column - 2]
                && a.characters[row - 2] == b.characters[column - 1])
                distance = std::min(distance, before_previous[column - 2] + 1);
            current[column] = distance;
            least = std::min(least, distance);
        }
        if (least > bound)
            return false;
    }
    return distances[a.length % 3][b.length] <= bound;
}

} // namespace vembra::rag
