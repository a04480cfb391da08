#include "rules/recovery_phrases.h"

#include "base/lists.h"
#include "base/text.h"
#include "crypto/hmac.h"
#include "rules/character_set.h"

#include <algorithm>

namespace vembra::rules {

namespace {
constexpr size_t FEWEST = 12;
constexpr size_t LENGTHS[] = {33, 24, 21, 20, 18, 15, 12}; // in words
constexpr WordLists ALL_LISTS = WordLists(~0);
constexpr CharacterSet BETWEEN = " \t\r\n0123456789.):,;|\"'-*"; // words of a list
constexpr std::string_view MARK = "[REDACTED_PHRASE]";

// Most texts are only passed over, so this looks at as few bytes as it can.
bool separates(std::string_view text, size_t at)
{
    auto const first = uint8_t(text[at]);
    if (first < 0x80)
        return !text::is_ascii_letter(text[at]);
    // Blanks, dashes, quotation marks and full stops of all scripts
    return first == 0xc2 || first == 0xe2 || first == 0xef
        || (first == 0xe3 && at + 1 < text.size() && uint8_t(text[at + 1]) == 0x80);
}
bool goes_on(char c) // a character that began before
{
    return (uint8_t(c) & 0xc0) == 0x80;
}
size_t word_end(std::string_view text, size_t at)
{
    while (at < text.size() && (text::is_ascii_letter(text[at]) || goes_on(text[at]) || !separates(text, at)))
        ++at;
    return at;
}
} // namespace

// An empty one where none follows soon.
RecoveryPhrases::Word RecoveryPhrases::word_behind(size_t at) const
{
    constexpr size_t FARTHEST = 80;
    constexpr size_t LONGEST = 1000; // of words without blanks between
    Word word {.begin = at, .end = at};
    while (word.begin < m_text.size() && (goes_on(m_text[word.begin]) || separates(m_text, word.begin))) {
        if (++word.begin - at > FARTHEST)
            return {.begin = at, .end = at};
    }
    word.end = word_end(m_text.substr(0, word.begin + LONGEST), word.begin);
    word.lists = lists_with(text_of(word));
    std::string_view const between = m_text.substr(at, word.begin - at);
    word.is_numbered = std::ranges::any_of(between, text::is_ascii_digit);
    word.is_set_off = text::trim(between).size() > 0 || text::contains(between, '\n');
    bool const is_apart =
        std::ranges::any_of(between, [](char c) { return is_any(c, " \t\n,;|") || uint8_t(c) >= 0x80; });
    bool const is_plain =
        count_first(between, word.is_numbered ? CharacterSet(" \t\r\n0123456789.):") : CharacterSet(" \t\r\n"))
        == between.size();
    bool const is_in_list = std::ranges::all_of(between, [](char c) { return BETWEEN.has(c) || uint8_t(c) >= 0x80; });
    bool const is_name = !between.empty() && text::is_ascii_digit(between[0]); // "lamp7"
    word.gap = !is_apart || !is_in_list || is_name ? Gap::Other : is_plain ? Gap::Plain : Gap::List;
    return word;
}

// The one at `end` or before it, but not before `least`.
RecoveryPhrases::Word RecoveryPhrases::word_before(size_t end, size_t least) const
{
    auto const character_before = [&](size_t at) {
        do
            --at;
        while (at > least && goes_on(m_text[at]));
        return at;
    };
    size_t last = character_before(end);
    for (; last > least && separates(m_text, last); last = character_before(last)) {
        if (uint8_t(m_text[last]) < 0x80 && !BETWEEN.has(m_text[last]))
            return {.begin = last, .end = last + 1}; // no phrase goes on over it
    }
    size_t begin = last;
    while (begin > least) {
        size_t const before = text::is_ascii_letter(m_text[begin - 1]) ? begin - 1 : character_before(begin);
        if (separates(m_text, before))
            break;
        begin = before;
    }
    Word word {.begin = begin, .end = word_end(m_text, last)};
    word.lists = lists_with(text_of(word));
    return word;
}

void RecoveryPhrases::find_all()
{
    constexpr size_t SHORTEST = FEWEST * 3 + FEWEST - 1;
    // One that begins here reaches so far at least: look from there backwards for a word that can't belong.
    for (size_t begin = 0; begin + SHORTEST <= m_text.size();) {
        size_t at = begin + SHORTEST;
        WordLists lists = ALL_LISTS;
        while (at > begin && lists != 0) {
            Word const word = word_before(at, begin);
            if (word.begin == word.end) // only signs are left
                break;
            lists &= word.lists;
            at = lists == 0 ? word.end : word.begin;
        }
        begin = lists == 0 || lists == ALL_LISTS ? at : read_run(begin);
    }
}

// The words from here on that stand in one list. Returns their end.
size_t RecoveryPhrases::read_run(size_t begin)
{
    std::vector<Word> run;
    WordLists lists = ALL_LISTS;
    for (Word word = word_behind(begin); (lists & word.lists) != 0; word = word_behind(word.end)) {
        if (!run.empty() && word.gap == Gap::Other)
            break;
        lists &= word.lists;
        run.push_back(word);
    }
    if (run.empty())
        return begin + 1;
    cut_from(run, false);
    return run.back().end;
}

bool RecoveryPhrases::cut_from(std::span<Word const> run, bool is_told)
{
    size_t const known = m_cuts.size();
    // What parts each word from the next begins and ends nothing.
    auto const is_edge = [&](size_t at, size_t inside) {
        return at == 0 || at == run.size() || (run[at].is_set_off && (is_told || !run[inside].is_set_off));
    };
    for (int const edges : {2, 1}) { // an ordinary word beside it may stand in the list, too
        for (size_t first = 0; first + FEWEST <= run.size() && (edges == 2 || m_cuts.size() == known);) {
            auto const length = std::ranges::find_if(LENGTHS, [&](size_t words) {
                size_t const end = first + words;
                return end <= run.size() && is_edge(first, first + 1) + is_edge(end, end - 1) >= edges
                    && is_phrase(run.subspan(first, words), is_told && edges == 2, words == run.size());
            });
            if (length == std::end(LENGTHS)) {
                ++first;
                continue;
            }
            size_t begin = run[first].begin;
            std::string_view const before = text::trim_end_chars(m_text.substr(0, begin), " .):");
            if (run[first].is_numbered && !before.empty() && text::is_ascii_digit(before.back()))
                begin = text::trim_end_chars(before, "0123456789").size();
            first += *length;
            m_cuts.push_back({begin, run[first - 1].end, MARK});
        }
    }
    return m_cuts.size() > known;
}

// Whether it may be a misspelt one or from another list.
bool RecoveryPhrases::may_belong(Word const& word) const
{
    static constexpr std::string_view IN_SENTENCES[] = {"the", "and", "for", "are", "was", "not", "has", "you", "your",
        "with", "from", "der", "die", "das", "und", "les"};
    constexpr size_t SHORTEST = 3;
    constexpr size_t LONGEST = 11;
    std::string_view const written = text_of(word);
    if (word.lists != 0)
        return word.gap != Gap::Other;
    return word.gap == Gap::Plain && written.size() >= SHORTEST && text::char_len(written) <= LONGEST
        && !is_one_of(text::ascii_lower(written), IN_SENTENCES);
}

bool RecoveryPhrases::is_phrase(std::span<Word const> words, bool is_told, bool is_alone) const
{
    auto const is_parted_alike = [&](Word const& word) { return word.gap == words.back().gap; };
    if (!std::ranges::all_of(words.subspan(1), is_parted_alike))
        return false;
    auto const is_varied = [&] { // unlike "case 1: case 2:"
        std::vector<std::string_view> different;
        for (Word const& word : words)
            add_new(different, text_of(word));
        return different.size() * 4 >= words.size() * 3;
    };
    bool const is_of_shares = words.size() == 20 || words.size() == 33;
    for (size_t list = 0; list <= LIST_OF_SHARES; ++list) {
        auto const known =
            size_t(std::ranges::count_if(words, [&](Word const& word) { return word.lists >> list & 1; }));
        // Others have lists that share many of the words, and anybody may misspell one.
        if (is_of_shares != (list == LIST_OF_SHARES) || known * 3 < words.size() * 2
            || (known < words.size() && !is_told))
            continue;
        if (!is_varied())
            return false;
        if (is_told && is_alone)
            return true;
        auto const place_of = [&](Word const& word) { return place_in_list(text_of(word), list); };
        if (std::ranges::adjacent_find(words, std::greater_equal(), place_of) == words.end())
            return false; // it's a part of the list itself
        bool const is_clear = is_told || is_of_shares || std::ranges::all_of(words, &Word::is_numbered);
        if (is_clear || (known == words.size() && (has_checksum(words, list) || is_of_electrum(words))))
            return true;
    }
    return false;
}

// Each word tells eleven bits; the last of them are the first ones of the digest of the others.
bool RecoveryPhrases::has_checksum(std::span<Word const> words, size_t list) const
{
    constexpr size_t BITS = 11;
    std::vector<uint8_t> bytes(words.size() * BITS / 8 + 1);
    for (size_t i = 0; i < words.size(); ++i) {
        auto const place = place_in_list(text_of(words[i]), list);
        for (size_t bit = 0; bit < BITS; ++bit) {
            size_t const at = i * BITS + bit;
            bytes[at / 8] |= uint8_t((place.value_or(0) >> (BITS - 1 - bit) & 1) << (7 - at % 8));
        }
    }
    size_t const sum_bits = words.size() / 3;
    size_t const size = (words.size() * BITS - sum_bits) / 8;
    return crypto::sha256(ByteView(bytes).first(size))[0] >> (8 - sum_bits) == bytes[size] >> (8 - sum_bits);
}

// This one takes words until a digest of them begins so.
bool RecoveryPhrases::is_of_electrum(std::span<Word const> words) const
{
    if (words.size() != FEWEST)
        return false;
    std::string phrase;
    for (Word const& word : words)
        phrase += (phrase.empty() ? "" : " ") + text::folded(text_of(word));
    auto const digest = crypto::hmac_sha512(bytes_of("Seed version"), bytes_of(phrase));
    return digest[0] == 0x01 || (digest[0] == 0x10 && digest[1] >> 4 <= 2);
}

void RecoveryPhrases::read_behind(size_t begin)
{
    constexpr size_t FARTHEST = 200;
    constexpr size_t MOST_WORDS = 60;
    if (cut_joined(word_behind(begin)))
        return;
    size_t const last = begin + FARTHEST;
    for (size_t at = std::max(begin, m_done); at < last; m_done = at) { // each word begins one at most once
        std::vector<Word> run;
        Word word = word_behind(at);
        word.gap = Gap::Plain; // whatever stands before the first
        for (; may_belong(word) && run.size() < MOST_WORDS; word = word_behind(word.end))
            run.push_back(word);
        std::vector<std::string_view> different;
        for (Word const& each : run)
            add_new(different, text_of(each));
        if (different.size() >= FEWEST / 2 && cut_from(run, true)) {
            m_done = m_cuts.back().end;
            return;
        }
        Word const first = word_behind(at);
        if (first.begin == first.end)
            return;
        at = run.empty() || run.size() >= FEWEST ? first.end : run.back().end;
    }
}

// Chinese, Japanese and Korean ones may have no blanks.
bool RecoveryPhrases::cut_joined(Word const& all)
{
    constexpr size_t LONGEST = 33; // of a word
    constexpr size_t MOST_STEPS = 10'000;
    if (all.end - all.begin < FEWEST * 3 || all.end - all.begin > 24 * LONGEST
        || text::is_ascii_letter(m_text[all.begin]))
        return false;
    size_t steps = 0;
    std::vector<Word> words;
    auto const goes_through = [&](auto const& self, size_t at, WordLists lists) -> bool {
        if (at == all.end)
            return std::ranges::find(LENGTHS, words.size()) != std::end(LENGTHS) && is_phrase(words, false, true);
        for (size_t end = std::min(at + LONGEST, all.end); end > at && ++steps < MOST_STEPS; --end) {
            WordLists const both = lists & lists_with(m_text.substr(at, end - at));
            if (both == 0)
                continue;
            words.push_back({.begin = at, .end = end, .lists = both});
            if (self(self, end, both))
                return true;
            words.pop_back();
        }
        return false;
    };
    if (!goes_through(goes_through, all.begin, ALL_LISTS))
        return false;
    m_cuts.push_back({all.begin, all.end, MARK});
    return true;
}

} // namespace vembra::rules
