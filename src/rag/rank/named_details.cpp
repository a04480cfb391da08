#include "rag/rank/named_details.h"

#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "rag/query/phrases.h"
#include "rag/rank/judge.h"

#include <algorithm>
#include <charconv>
#include <ranges>

namespace vembra::rag {

namespace {
using Citations = std::span<records::ChatCitation const>;
using Words = std::vector<std::string_view>;
using storage::QuestionWord;

constexpr size_t ANALYSED = 10;
constexpr std::string_view COMMON_TECHNICAL_WORDS[] = {"sha256", "sha512", "aes256", "aes128", "ed25519", "x25519",
    "base64", "utf16be", "sqlite3", "iso20022", "oatuh2", "oauth2", "float32", "float64", "vembra"};
constexpr std::string_view CODE_NAME_LEADS[] = {"project", "operation", "codename", "initiative"};
constexpr std::string_view NO_CODE_NAMES[] = {"architecture", "architectural", "intelligence", "overview", "summary",
    "decisions", "decision", "management", "workspace", "workspaces", "structure"};
constexpr std::string_view PORT_WORDS[] = {"port", "ports", "tcp", "udp", "listen", "listening", "bind", "socket"};
constexpr std::string_view UNITS[] = {"px", "mb", "gb", "kb", "-bit", "bit", "hz", "ms"};
constexpr std::string_view NAMES_OF_TIMES[] = {"monday", "tuesday", "wednesday", "thursday", "friday", "saturday",
    "sunday", "january", "february", "march", "april", "june", "july", "august", "september", "october", "november",
    "december", "christmas", "easter"};
constexpr int64_t LARGEST_TIME_IN_SECONDS = 99'999'999'999;
constexpr size_t SHORTEST_TECHNICAL_WORD = 6;
constexpr size_t SHORTEST_PART = 4;
constexpr size_t SHORTEST_CODE_NAME = 5;

// What the passages say together.
class Evidence {
public:
    explicit Evidence(Citations citations)
    {
        for (records::ChatCitation const& citation : citations.first(std::min(citations.size(), ANALYSED)))
            m_text += text_of(citation) + "\n" + citation.file_path_or_url + "\n";
    }
    // As it stands, with other separators between its parts.
    bool holds(std::string_view name) const
    {
        storage::QuestionWord const word = storage::phrase_word(name);
        return !storage::find_words({&word, 1}, m_text).empty();
    }
    // In any form of the word.
    bool speaks_of(std::string_view written) const
    {
        return !find_words(storage::question_words(written), m_text).empty();
    }
    // Also within another word: "mongolia" in "mongoliareise.txt".
    bool contains(std::string_view text) const { return text::contains_ignoring_ascii_case(m_text, text); }

private:
    std::string m_text;
};

bool misses_file(Question const& question, Citations citations, Evidence const& evidence)
{
    std::vector<std::string> files = question.names;
    std::erase_if(files, [](std::string const& name) { return !text::contains(name, '.'); });
    DocumentNames const wanted(files);
    return !files.empty() && std::ranges::none_of(files, [&](std::string const& file) { return evidence.holds(file); })
        && std::ranges::none_of(citations, [&](records::ChatCitation const& citation) {
               return wanted.match(citation.file_path_or_url, citation.title);
           });
}

// "INC-2041", but not "follow-up". "A-12" could be anything.
bool is_identifier(std::string_view word)
{
    std::vector<std::string_view> const parts = text::split(word, "-");
    auto const most = [&](auto const& belongs) {
        ptrdiff_t count = 0;
        for (std::string_view part : parts)
            count = std::max(count, std::ranges::count_if(part, belongs));
        return count;
    };
    ptrdiff_t const digits = most(text::is_ascii_digit);
    return parts.size() > 1 && digits > 0 && most(text::is_ascii_letter) >= (digits >= 3 ? 1 : 2);
}

bool misses_identifier(Words const& words, Evidence const& evidence)
{
    return std::ranges::any_of(words, [&](std::string_view word) {
        word = text::trim_unless(word, [](char32_t c) { return c == '-' || text::is_letter_or_number(c); });
        return is_identifier(word) && !evidence.holds(word);
    });
}

std::optional<CivilTime> date_in(std::string_view word) // 2026-01-31
{
    if (word.size() != 10 || word[4] != '-' || word[7] != '-')
        return std::nullopt;
    CivilTime date;
    auto const read = [&](size_t at, size_t length, int& value) {
        char const* const end = word.data() + at + length;
        return text::is_ascii_digit(word[at]) && std::from_chars(word.data() + at, end, value).ptr == end;
    };
    bool const whole = read(0, 4, date.year) && read(5, 2, date.month) && read(8, 2, date.day);
    return whole ? std::optional(date) : std::nullopt;
}

bool is_of_day(records::ChatCitation const& citation, CivilTime const& date)
{
    int64_t const time = citation.timestamp_ms;
    bool const in_seconds = time > 0 && time <= LARGEST_TIME_IN_SECONDS;
    CivilTime const found = civil_from_utc_ms(in_seconds ? time * SECOND_MS : time);
    return found.year == date.year && found.month == date.month && found.day == date.day;
}

bool misses_date(Words const& words, Citations citations, Evidence const& evidence)
{
    return std::ranges::any_of(words, [&](std::string_view word) {
        word = text::trim_unless(word, [](char32_t c) { return c == '-' || (c >= '0' && c <= '9'); });
        auto const date = date_in(word);
        return date && !evidence.holds(word)
            && std::ranges::none_of(citations, [&](auto const& citation) { return is_of_day(citation, *date); });
    });
}

// "parseConfigFile" has the parts "parse", "config" and "file".
std::vector<std::string> camel_parts(std::string_view word)
{
    std::vector<std::string> parts;
    std::string part;
    auto const close = [&] {
        if (part.size() >= SHORTEST_PART)
            parts.push_back(text::ascii_lower(part));
        part.clear();
    };
    for (char c : word) {
        if (!text::is_ascii_letter(c)
            || (text::is_ascii_upper(c) && !part.empty() && text::is_ascii_lower(part.back())))
            close();
        if (text::is_ascii_letter(c))
            part += c;
    }
    close();
    return parts;
}

bool misses_technical_word(Words const& words, Evidence const& evidence)
{
    return std::ranges::any_of(words, [&](std::string_view word) {
        if (text::contains(word, '@') || text::contains(word, "://"))
            return false;
        word = text::trim_unless(word, text::is_letter_or_number);
        if (word.size() < SHORTEST_TECHNICAL_WORD || !std::ranges::all_of(word, text::is_ascii_letter_or_digit)
            || is_one_of(text::ascii_lower(word), COMMON_TECHNICAL_WORDS))
            return false;
        auto const letters = std::ranges::count_if(word, text::is_ascii_letter);
        bool const mixed = letters >= 4 && size_t(letters) < word.size();
        std::vector<std::string> const parts = camel_parts(word);
        if ((!mixed && !(has_inner_capital(word) && parts.size() >= 2)) || evidence.contains(word))
            return false;
        return mixed || !std::ranges::all_of(parts, [&](std::string const& part) { return evidence.speaks_of(part); });
    });
}

bool misses_code_name(Words const& words, Evidence const& evidence) // "project Falcon"
{
    for (size_t i = 1; i < words.size(); ++i) {
        std::string_view const name = text::trim_unless(words[i], text::is_letter);
        if (name.size() >= SHORTEST_CODE_NAME && text::is_ascii_upper(name[0])
            && !is_one_of(text::ascii_lower(name), NO_CODE_NAMES)
            && is_one_of(text::ascii_lower(text::trim_unless(words[i - 1], text::is_letter)), CODE_NAME_LEADS)
            && !evidence.contains(name))
            return true;
    }
    return false;
}

// "What is the capital of Mongolia?" has no answer where nothing speaks of Mongolia. One of several names is enough,
// and in German every noun looks like one.
bool misses_all_names(Question const& question, Words const& words, Evidence const& evidence)
{
    // "OPENING HOURS" names nobody.
    if (std::ranges::none_of(question.text, text::is_ascii_lower))
        return false;
    bool has_name = false;
    for (size_t i = 1; i < words.size(); ++i) {
        std::string_view name = text::trim_unless(words[i], text::is_letter_or_number);
        name = name.substr(0, std::min(name.find('\''), name.find("\u2019"))); // Anna's
        std::string const lowered = text::folded(name);
        if (name.empty() || !text::is_ascii_upper(name[0]) || text::contains(".?!:", words[i - 1].back())
            || !is_one_of(lowered, question.words | std::views::transform(&QuestionWord::written))
            || is_one_of(lowered, NAMES_OF_TIMES))
            continue;
        has_name = true;
        if (evidence.speaks_of(lowered) || evidence.contains(lowered))
            return false;
    }
    return has_name;
}

// Whether four digits are a port, a size or a part of an address.
bool is_other_number(std::string_view before, std::string_view after)
{
    if (before.ends_with(':') || text::starts_with_any(text::ascii_lower(after.substr(0, 4)), UNITS))
        return true;
    if (text::contains(before.substr(before.find_last_of(" \t\r\n") + 1), "://"))
        return true;
    std::string_view label = before;
    while (!label.empty() && (text::is_ascii_space(label.back()) || text::contains("#:=", label.back())))
        label.remove_suffix(1);
    size_t from = label.size();
    while (from > 0 && (text::is_ascii_letter_or_digit(label[from - 1]) || label[from - 1] == '_'))
        --from;
    return is_one_of(text::ascii_lower(label.substr(from)), PORT_WORDS);
}

// Only years that people rarely write for something else, and none that has come already: the current year is in
// questions about everything.
bool misses_year(std::string_view question, Evidence const& evidence, int current_year)
{
    for (size_t from = 0; from < question.size();) {
        size_t end = from;
        while (end < question.size() && text::is_ascii_digit(question[end]))
            ++end;
        std::string_view const digits = question.substr(from, end - from);
        if (digits.size() == 4) {
            int const year = *text::number<int>(digits);
            bool const tested = (year >= 1800 && year <= 2005) || (year > std::max(2027, current_year) && year <= 2099);
            if (tested && !evidence.holds(digits) && !is_other_number(question.substr(0, from), question.substr(end)))
                return true;
        }
        from = end + 1;
    }
    return false;
}
} // namespace

bool misses_a_named_detail(Question const& question, Citations citations)
{
    Evidence const evidence(citations);
    Words const words = text::words(question.search_text);
    return misses_file(question, citations, evidence) || misses_identifier(words, evidence)
        || misses_date(words, citations, evidence) || misses_technical_word(words, evidence)
        || misses_code_name(words, evidence)
        || misses_year(question.search_text, evidence, civil_from_utc_ms(question.now_ms).year)
        || misses_all_names(question, words, evidence);
}

} // namespace vembra::rag
