#include "storage/search/question_words.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/databases/connection.h"
#include "storage/search/nearest_word.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace vembra::storage {

namespace {
constexpr size_t MOST_WORDS = 24;
constexpr size_t LONGEST_SHORT_WORD = 3; // it begins too many others: a CV is no CVE
constexpr size_t SHORTEST_CORRECTED = 4;

constexpr std::string_view FUNCTION_WORDS[] = {
    // English
    "i", "me", "my", "mine", "we", "us", "our", "ours", "you", "your", "yours", "he", "him", "his", "she", "her",
    "hers", "it", "its", "they", "them", "their", "theirs", "who", "whom", "whose", "which", "what", "when", "where",
    "why", "how", "is", "are", "was", "were", "be", "been", "being", "am", "do", "does", "did", "done", "has", "have",
    "had", "having", "will", "would", "shall", "should", "can", "could", "may", "might", "must", "the", "a", "an",
    "and", "or", "but", "if", "then", "than", "so", "as", "of", "in", "on", "at", "to", "for", "with", "by", "from",
    "into", "onto", "about", "this", "that", "these", "those", "there", "here", "not", "no", "any", "some", "tell",
    "give", "please", "show", "find", "explain", "describe", "summarize", "summarise", "say", "says", "said", "mean",
    "means", "many", "much",
    // German, Spanish and French, as far as they mean nothing else in English
    "der", "das", "den", "dem", "ein", "eine", "einen", "einem", "einer", "und", "oder", "ist", "sind", "wie", "wer",
    "wo", "wann", "warum", "ich", "du", "wir", "ihr", "mein", "meine", "im", "auf", "fur", "nicht", "von", "zu", "el",
    "los", "las", "un", "una", "y", "es", "que", "como", "cuando", "donde", "quien", "por", "para", "en", "del", "mi",
    "se", "lo", "la", "le", "les", "une", "du", "et", "ou", "est", "sont", "qui", "quoi", "comment", "quand",
    "pourquoi", "je", "il", "elle", "nous", "vous", "mon", "ma", "mes", "au", "aux", "dans", "avec", "ce", "cette"};

// Those that mean something in English: "die", "hat". They are left out only where the question isn't English.
constexpr std::string_view GERMAN[] = {"die", "was", "hat", "hab", "habe", "haben", "hatte", "man", "bei", "mit",
    "nach", "bis", "an", "am", "zum", "zur", "sich", "aus", "war", "wird", "werden", "kann", "muss", "soll", "er",
    "sie", "uns", "unser", "unsere", "viel", "viele", "gibt", "noch", "schon", "auch", "nur", "in", "als", "ob", "dass",
    "welche", "welcher", "welches", "wieviel", "bitte", "ab", "um", "vom", "beim", "ihre", "sein", "seine"};
constexpr std::string_view FRENCH[] = {"de", "des", "quel", "quelle", "quels", "quelles", "pour", "sur", "pas", "ne",
    "son", "sa", "ses", "on", "a", "combien", "notre", "votre", "leur", "par", "plus", "ont", "sommes"};
constexpr std::string_view SPANISH[] = {"de", "con", "cuanto", "cuanta", "cual", "no", "su", "sus", "hay", "esta", "al",
    "a", "tiene", "nuestro", "nuestra"};
using Words = std::span<std::string_view const>;

// Nothing for a question in English.
Words words_of_language(std::string_view question)
{
    std::vector<std::string> tokens;
    for (std::string_view word : text::alphanumeric_runs(question))
        tokens.push_back(text::folded(word));
    auto const count = [&](Words words) {
        return std::ranges::count_if(tokens, [&](std::string const& token) { return is_one_of(token, words); });
    };
    Words const all(FUNCTION_WORDS);
    auto const first_foreign = size_t(std::ranges::find(all, "der") - all.begin());
    auto const english = count(all.first(first_foreign));
    auto const foreign = count(all.subspan(first_foreign));
    Words best;
    for (Words const words : {Words(GERMAN), Words(FRENCH), Words(SPANISH)}) {
        if (count(words) > count(best) && count(words) + foreign > english && count(words) + foreign > 1)
            best = words;
    }
    return best;
}

// As the index sees them.
bool is_token_character(char32_t c)
{
    return text::is_letter_or_number(c) || c == U'+' || c == U'#';
}

bool is_short(std::string_view token)
{
    return text::char_len(token) <= LONGEST_SHORT_WORD;
}

std::string beginning_of(std::string const& word)
{
    constexpr std::string_view ENDINGS[] = {"ies", "ied", "ly", "y", "ing", "ed", "es", "s"};
    constexpr std::string_view DOUBLING[] = {"ing", "ed"};
    constexpr size_t SHORTEST = 4;
    if (word.ends_with("ss") || !std::ranges::all_of(word, text::is_ascii_letter))
        return word;
    for (std::string_view ending : ENDINGS) {
        if (!word.ends_with(ending) || word.size() - ending.size() < SHORTEST)
            continue;
        std::string beginning = word.substr(0, word.size() - ending.size());
        char const last = beginning.back();
        bool const is_doubled = is_one_of(ending, DOUBLING) && beginning[beginning.size() - 2] == last
            && !text::contains("flsz", last); // "planning", but not "calling"
        if (is_doubled && beginning.size() > SHORTEST)
            beginning.pop_back();
        return beginning;
    }
    return word;
}

QuestionWord word_of(std::string const& token)
{
    std::string beginning = beginning_of(token);
    bool const has_forms = !is_short(beginning);
    return {.tokens = {std::move(beginning)}, .has_forms = has_forms, .written = token};
}

std::vector<std::string> tokens_of(std::string_view text)
{
    std::vector<std::string> tokens;
    for (std::string_view token : text::runs_of(text, is_token_character)) {
        if (!text::alphanumeric_runs(token).empty())
            tokens.push_back(text::folded(token));
    }
    return tokens;
}

// "notes-2.md" is looked for as it stands, and its parts too; a number alone stands in too many other names.
void add_words(std::string_view written, QuestionWords& words)
{
    std::vector<std::string> const tokens = tokens_of(written);
    if (tokens.size() == 1)
        add_new(words, word_of(tokens[0]));
    if (tokens.size() < 2)
        return;
    add_new(words, QuestionWord {.tokens = tokens, .written = text::folded(written)});
    for (std::string const& token : tokens) {
        if (token.size() > 1 && !std::ranges::any_of(token, text::is_ascii_digit) && !is_one_of(token, FUNCTION_WORDS))
            add_new(words, word_of(token));
    }
}

Result<int64_t> count_passages(Connection& db, QuestionWord const& word)
{
    return db.one<int64_t>(
        "SELECT COUNT(*) FROM document_chunks_fts_v2 WHERE document_chunks_fts_v2 MATCH ?1", word.term());
}

// "GPT4" for a passage's "GPT 4"; as it is where letters and digits don't meet just once.
std::vector<std::string> letters_and_digits(std::string const& token)
{
    auto const is_other = [&](char c) { return text::is_ascii_digit(c) != text::is_ascii_digit(token[0]); };
    auto const second = std::ranges::find_if(token, is_other);
    if (second == token.end() || !std::all_of(second, token.end(), is_other))
        return {token};
    return {std::string(token.begin(), second), std::string(second, token.end())};
}

bool is_number(QuestionWord const& word)
{
    return word.tokens.size() == 1 && std::ranges::all_of(word.tokens[0], text::is_ascii_digit);
}

// What a word may stand for that no passage has: a name that is written in one or in two parts, or the beginning of the
// word that is being typed. Within a question a short word begins too many others.
Result<void> widen(Connection& db, QuestionWords& words, size_t at)
{
    QuestionWord& word = words[at];
    if (word.tokens.size() != 1 || is_number(word))
        return {};
    std::string const& token = word.tokens[0];
    bool const is_last = at + 1 == words.size();
    std::vector<QuestionWord> others;
    if (auto parts = letters_and_digits(token); parts.size() > 1)
        others.push_back({.tokens = std::move(parts)});
    if (!is_last && is_number(words[at + 1]))
        others.push_back({.tokens = {token + words[at + 1].tokens[0]}});
    if (is_last && !word.has_forms && token.size() > 1)
        others.push_back({.tokens = {token}, .has_forms = true});
    for (QuestionWord& other : others) {
        other.passages = TRY(count_passages(db, other));
        if (other.passages == 0)
            continue;
        other.written = word.written;
        word = std::move(other);
        return {};
    }
    return {};
}

bool may_be_slip(QuestionWord const& word)
{
    return word.tokens.size() == 1 && word.has_forms && text::char_len(word.written) >= SHORTEST_CORRECTED
        && std::ranges::none_of(word.written, text::is_ascii_digit);
}

std::string expression_of(
    std::span<QuestionWord const> words, std::span<std::string const> phrases, std::string_view joiner)
{
    std::vector<std::string> terms;
    for (QuestionWord const& word : words)
        terms.push_back(word.term());
    std::vector<std::string> wanted;
    for (std::string const& phrase : phrases) {
        if (QuestionWord const word = phrase_word(phrase); !word.tokens.empty() && wanted.size() < MOST_WORDS)
            wanted.push_back(word.term());
    }
    std::string const any = text::join(terms, joiner);
    if (wanted.empty())
        return any;
    std::string const all = text::join(wanted, " AND ");
    // The words only rank what holds the phrases.
    return any.empty() ? all : fmt::format("({0}) AND ({1} OR {2})", all, wanted[0], text::join(terms, " OR "));
}
} // namespace

std::string QuestionWord::term() const
{
    return fmt::format("\"{}\"{}", text::join(tokens, " "), has_forms ? "*" : "");
}

QuestionWords question_words(std::string_view question)
{
    constexpr std::string_view AROUND_WORDS = "\"'`(),.:;!?[]{}<>";
    Words const foreign = words_of_language(question);
    QuestionWords all;
    QuestionWords words;
    for (std::string_view written = text::next_word(question); !written.empty() && words.size() < MOST_WORDS;
         written = text::next_word(question)) {
        written = text::trim_unless(written,
            [&](char32_t c) { return c != U'¿' && c != U'¡' && (c > 0x7f || !text::contains(AROUND_WORDS, char(c))); });
        written = written.substr(0, std::min(written.find("'s"), written.find("\u2019s"))); // Anna's
        std::string const folded = text::folded(written);
        bool const is_negation = folded.ends_with("n't") || folded.ends_with("n\u2019t"); // "isn't"
        if (is_negation || is_one_of(folded, FUNCTION_WORDS) || is_one_of(folded, foreign)) {
            if (all.size() < MOST_WORDS)
                add_words(written, all);
        } else {
            add_words(written, words);
        }
    }
    if (words.empty())
        words = std::move(all);
    words.resize(std::min(words.size(), MOST_WORDS));
    return words;
}

bool has_subject(std::string_view question)
{
    Words const foreign = words_of_language(question);
    return std::ranges::any_of(text::alphanumeric_runs(question), [&](std::string_view word) {
        std::string const folded = text::folded(word);
        return !is_one_of(folded, FUNCTION_WORDS) && !is_one_of(folded, foreign);
    });
}

QuestionWord phrase_word(std::string_view phrase)
{
    return {.tokens = tokens_of(phrase)};
}

Result<void> weigh(Connection& db, QuestionWords& words)
{
    // In a memory of three passages, a word that all of them hold still says something.
    constexpr double FEWEST = 20;
    auto const all = FEWEST + double(TRY(db.one<int64_t>("SELECT COALESCE(MAX(rowid), 0) FROM document_chunks_v2")));
    for (size_t at = 0; at < words.size(); ++at) {
        QuestionWord& word = words[at];
        if (word.passages == 0)
            word.passages = TRY(count_passages(db, word));
        if (word.passages == 0)
            TRY(widen(db, words, at));
        if (word.passages == 0 && may_be_slip(word)) {
            if (std::string const nearest = TRY(nearest_word(db, word.written)); !nearest.empty()) {
                size_t const slips = text::within_edit_distance(word.written, nearest, 1) ? 1 : 2;
                word = word_of(nearest);
                word.slips = slips;
                word.passages = TRY(count_passages(db, word));
            }
        }
        auto const holding = double(word.passages);
        word.weight = std::log1p(std::max(all - holding, 0.0) / (holding + 0.5));
    }
    // "Wich" was no word of the subject either.
    auto const is_function_word = [](QuestionWord const& word) {
        return word.slips > 0 && is_one_of(word.written, FUNCTION_WORDS);
    };
    if (!std::ranges::all_of(words, is_function_word))
        std::erase_if(words, is_function_word);
    return {};
}

std::string any_word_expression(std::span<QuestionWord const> words, std::span<std::string const> phrases)
{
    return expression_of(words, phrases, " OR ");
}

std::string all_words_expression(std::span<QuestionWord const> words, std::span<std::string const> phrases)
{
    return expression_of(words, phrases, " AND ");
}

std::vector<WordPlace> find_words(std::span<QuestionWord const> words, std::string_view text)
{
    // Folding takes long, and of most tokens the first letter tells that it is none of these.
    std::array<bool, 0x80> begins {};
    for (QuestionWord const& word : words) {
        for (std::string const& token : word.tokens)
            begins[token.empty() ? 0 : uint8_t(token[0]) & 0x7f] = true;
    }
    auto const may_be_wanted = [&](std::string_view token) {
        return uint8_t(token[0]) >= 0x80 || begins[uint8_t(text::ascii_lower(token[0]))];
    };
    struct Token {
        std::string folded;
        size_t at;
        size_t length;
    };
    std::vector<Token> tokens;
    for (std::string_view token : text::runs_of(text, is_token_character))
        tokens.push_back(
            {may_be_wanted(token) ? text::folded(token) : "", size_t(token.data() - text.data()), token.size()});
    std::vector<WordPlace> places;
    for (size_t i = 0; i < tokens.size(); ++i) {
        if (tokens[i].folded.empty())
            continue;
        for (size_t word = 0; word < words.size(); ++word) {
            std::vector<std::string> const& wanted = words[word].tokens;
            size_t const last = i + wanted.size() - 1;
            if (wanted.empty() || last >= tokens.size()
                || !std::equal(wanted.begin(), wanted.end() - 1, tokens.begin() + ptrdiff_t(i),
                    [](std::string const& a, Token const& b) { return a == b.folded; })
                || !(words[word].has_forms ? tokens[last].folded.starts_with(wanted.back())
                                           : tokens[last].folded == wanted.back()))
                continue;
            places.push_back({tokens[i].at, tokens[last].at + tokens[last].length - tokens[i].at, word});
        }
    }
    return places;
}

} // namespace vembra::storage
