#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/heads.h"
#include "rag/heads/passage_hits.h"
#include "rag/query/phrases.h"
#include "rag/query/terms.h"
#include "rag/rank/overview_passage.h"
#include "rag/retrieval.h"

#include <algorithm>
#include <unordered_set>

namespace vembra::rag::heads {

namespace {
using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::DocumentSearchHit;

constexpr size_t MOST_DOCUMENTS = 6;
constexpr size_t LONGEST_SNIPPET = 560; // characters
constexpr std::string_view TOKEN_PUNCTUATION = "!'(),.:;?[]\"`";
constexpr std::string_view GENERIC_NAME_PIECES[] = {"html", "htm", "mhtml", "pdf", "docx", "doc", "md", "txt", "web",
    "file", "files", "page", "pages", "document", "documents"};
constexpr std::string_view FILE_EXTENSIONS[] = {"html", "htm", "mhtml", "pdf", "docx", "doc", "xlsx", "xls", "pptx",
    "ppt", "md", "markdown", "txt", "csv", "json", "jsonl", "yaml", "yml", "toml", "xml", "rs", "py", "ts", "tsx", "js",
    "jsx", "go", "java", "cpp", "c", "h", "hpp", "cs", "rb", "php", "sql", "sh", "ps1", "png", "jpg", "jpeg", "svg",
    "dxf", "ifc", "dcm", "com", "org", "net", "io", "ai", "gov", "edu"};
constexpr std::string_view ANCHOR_STOP_WORDS[] = {"what", "which", "where", "when", "who", "whom", "whose", "why",
    "how", "the", "and", "for", "are", "was", "were", "have", "has", "had", "been", "does", "did", "can", "could",
    "would", "should", "will", "from", "into", "with", "about", "this", "that", "these", "those", "our", "your",
    "their", "they", "them", "its", "you", "all", "explain", "describe", "summarize", "summary", "compare", "detail",
    "details", "connect", "relates", "relate", "recorded", "according", "inside", "within", "across", "between", "show",
    "list", "find", "tell", "give", "work", "works", "used", "using"};

bool is_word(std::string_view text)
{
    return !text.empty() && text::trim_unless(text, is_word_char).size() == text.size()
        && text::runs_of(text, is_word_char).size() == 1;
}

// "parse_scope", "HashMap", "std::vector", "config.load": names that programs use, and people who ask about them.
bool is_identifier(std::string_view token)
{
    if (text::contains(token, "::"))
        return std::ranges::all_of(text::split(token, "::"), is_word);
    if (size_t const dot = token.find('.'); dot != token.npos) {
        std::string_view const last = token.substr(dot + 1);
        return dot >= 2 && last.size() >= 2 && is_word(token.substr(0, dot)) && is_word(last)
            && !is_one_of(text::ascii_lower(last), FILE_EXTENSIONS);
    }
    return is_word(token)
        && (text::contains(token, '_') ? text::is_ascii_letter(token.front()) : has_inner_capital(token));
}

std::vector<std::string> words_of_identifier(std::string_view identifier)
{
    std::vector<std::string> words;
    for (std::string_view piece : text::runs_of(identifier, text::is_letter_or_number)) {
        words.push_back(text::ascii_lower(piece));
        size_t begin = 0;
        for (size_t at = 1; at <= piece.size(); ++at) {
            if (at == piece.size() || (text::is_ascii_lower(piece[at - 1]) && text::is_ascii_upper(piece[at]))) {
                words.push_back(text::ascii_lower(piece.substr(begin, at - begin)));
                begin = at;
            }
        }
    }
    return words;
}

// What to look for in the named documents: the question without their names.
class AnchorTerms {
public:
    AnchorTerms(std::string_view question, std::vector<std::string> const& documents)
    {
        for (std::string const& document : documents)
            add_name(document);
        for (std::string_view word : text::words(question)) {
            std::string_view const token = text::trim_chars(word, TOKEN_PUNCTUATION);
            std::string lowered = text::ascii_lower(token);
            if (token.size() < 4 || m_file_names.contains(lowered) || !is_identifier(token)
                || is_one_of(lowered, identifiers))
                continue;
            identifiers.push_back(std::move(lowered));
            for (std::string const& part : words_of_identifier(token))
                add(part, true);
        }
        for (bool const without_names : {true, false}) {
            for (std::string_view word : text::alphanumeric_runs(question))
                add(text::ascii_lower(word), without_names);
            if (!words.empty())
                break;
        }
    }

    std::vector<std::string> identifiers;
    std::vector<std::string> words;

private:
    void add_name(std::string_view document)
    {
        std::string const name = text::ascii_lower(text::file_name(document));
        std::string const stem = name.substr(0, name.rfind('.'));
        m_file_names.insert(name);
        m_file_names.insert(stem);
        for (std::string_view piece :
            text::runs_of(stem, [](char32_t c) { return c != U'_' && c != U'-' && c != U'.'; })) {
            if (piece.size() >= 2)
                m_name_pieces.emplace(piece);
        }
    }
    void add(std::string const& word, bool without_names)
    {
        bool const is_name = m_name_pieces.contains(word) || is_one_of(word, GENERIC_NAME_PIECES);
        if (word.size() >= 3 && !is_one_of(word, ANCHOR_STOP_WORDS) && !(without_names && is_name)
            && !is_one_of(word, words))
            words.push_back(word);
    }

    std::unordered_set<std::string> m_file_names;
    std::unordered_set<std::string> m_name_pieces;
};

// A text in lower case, ready to be asked for many terms.
class SearchedText {
public:
    explicit SearchedText(std::string_view text)
        : lowered(text::ascii_lower(text))
    {
        for (std::string_view token : text::runs_of(lowered, is_word_char)) {
            if (token.size() <= 2)
                continue;
            m_tokens.push_back(token);
            if (std::string_view const stem = light_stem(token); stem.size() > 4)
                m_stems.push_back(stem);
        }
    }
    size_t count_identifiers(AnchorTerms const& terms) const
    {
        return size_t(std::ranges::count_if(terms.identifiers,
            [&](std::string const& term) { return text::contains(lowered, term) || has_similar(term); }));
    }
    size_t count_words(AnchorTerms const& terms) const
    {
        return size_t(std::ranges::count_if(terms.words, [&](std::string const& term) {
            std::string_view const stem = light_stem(term);
            return text::contains(lowered, term) || (stem.size() > 4 && is_one_of(stem, m_stems))
                || (term.size() >= 6 && has_similar(term));
        }));
    }

    std::string const lowered;

private:
    bool has_similar(std::string_view term) const
    {
        return std::ranges::any_of(m_tokens, [&](std::string_view token) { return fuzzy_term_equal(term, token); });
    }

    std::vector<std::string_view> m_tokens;
    std::vector<std::string_view> m_stems;
};

size_t count_solid(std::string_view text)
{
    size_t count = 0;
    for (auto const& character : text::characters(text))
        count += !text::is_white_space(character.value);
    return count;
}

// Headings alone and lists of links hold words but no answers.
int penalty_of(std::string_view text)
{
    size_t const solid = count_solid(text);
    if (solid < 60)
        return 6;
    size_t links = 0;
    for (size_t at = 0; (at = text.find("](", at)) != text.npos; ++at)
        ++links;
    return links > 5 && solid < 500 ? 4 : 0;
}

struct ScoredPassage {
    DocumentChunkV2 const* passage;
    int score;
    bool is_written_overview;
};

ScoredPassage score(DocumentChunkV2 const& passage, AnchorTerms const& terms)
{
    SearchedText const text(passage.raw_text);
    int score = int(12 * text.count_identifiers(terms) + 4 * text.count_words(terms));
    if (passage.section_heading) {
        SearchedText const heading(*passage.section_heading);
        auto const named = std::ranges::count_if(
            terms.identifiers, [&](std::string const& term) { return text::contains(heading.lowered, term); });
        score += 6 * int(size_t(named) + heading.count_words(terms));
    }
    return {&passage, std::max(score - penalty_of(passage.raw_text), 0),
        text::contains(passage.raw_text, WRITTEN_OVERVIEW_TITLE)};
}

// Begins a little before what the question asks for.
std::string_view snippet_of(std::string_view text, AnchorTerms const& terms)
{
    constexpr size_t BEFORE = 100;
    std::string const lowered = text::ascii_lower(text);
    size_t at = lowered.npos;
    for (std::string const& identifier : terms.identifiers)
        at = std::min(at, lowered.find(identifier));
    if (at == lowered.npos && !terms.words.empty()) {
        auto const longest = std::ranges::max_element(
            terms.words.rbegin(), terms.words.rend(), {}, [](std::string const& word) { return word.size(); });
        at = lowered.find(*longest);
    }
    size_t begin = at == lowered.npos || at < BEFORE ? 0 : at - BEFORE;
    return text::first_chars(text.substr(text::next_char_boundary(text, begin)), LONGEST_SNIPPET);
}
} // namespace

void inject_named_documents(Retrieval& retrieval)
{
    std::vector<std::string> const names = retrieval.named_documents();
    if (names.empty())
        return;
    AnchorTerms const terms(retrieval.search_text, names);
    std::vector<DocumentSearchHit> chosen;
    size_t documents = 0;
    for (DocumentArtifact const& document : retrieval.vault.documents()) {
        if (documents == MOST_DOCUMENTS)
            break;
        if (!retrieval.named.match(document.file_path_or_url, document.title))
            continue;
        ++documents;
        std::vector<ScoredPassage> passages;
        for (DocumentChunkV2 const& passage : retrieval.vault.passages_of(document.artifact_id))
            passages.push_back(score(passage, terms));
        std::ranges::stable_sort(passages, [](ScoredPassage const& a, ScoredPassage const& b) {
            return std::tuple(a.is_written_overview, -a.score) < std::tuple(b.is_written_overview, -b.score);
        });
        bool const speaks_of_it = !passages.empty() && !passages[0].is_written_overview && passages[0].score > 0;
        size_t const examined = std::min<size_t>(passages.size(), names.size() == 1 ? 4 : 3);
        for (size_t i = 0; i < examined; ++i) {
            DocumentChunkV2 const& passage = *passages[i].passage;
            if (contains_passage(chosen, passage.chunk_id) || (speaks_of_it && passages[i].score == 0))
                continue;
            chosen.push_back(hit_of(document, passage, snippet_of(passage.raw_text, terms), i == 0 ? 0.99F : 0.95F));
        }
    }
    put_first(std::move(chosen), retrieval.passages);
}

} // namespace vembra::rag::heads
