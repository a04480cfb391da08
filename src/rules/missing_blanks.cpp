#include "rules/missing_blanks.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/text_quality.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

namespace vembra::rules {

static bool is_upper(char32_t c)
{
    return c < 0x80 && text::is_ascii_upper(char(c));
}
static bool is_lower(char32_t c)
{
    return c < 0x80 && text::is_ascii_lower(char(c));
}
static bool is_letter(char32_t c)
{
    return is_upper(c) || is_lower(c);
}
static bool is_digit(char32_t c)
{
    return c < 0x80 && text::is_ascii_digit(char(c));
}
static bool is_delimiter(char32_t c)
{
    return std::u32string_view(U"(),;[]{}").find(c) != std::u32string_view::npos;
}

// Capitals inside a word that belong there: "APIs", "OAuth2", "iOS", "DeBERTa".
static bool is_written_this_way(std::u32string_view token)
{
    constexpr size_t LONGEST = 16;
    if (token == U"OAuth" || token == U"OAuth2")
        return true;
    if (token.size() < 3)
        return false;
    std::u32string_view const rest = token.substr(1);
    if (token.back() == 's' && std::all_of(token.begin(), token.end() - 1, is_upper))
        return true;
    if (token.size() > LONGEST)
        return false;
    if (is_lower(token[0]))
        return std::all_of(rest.begin(), rest.end(), [](char32_t c) { return is_upper(c) || is_digit(c); });
    return is_upper(token[0]) && token.size() >= 4 && is_lower(token[1]) && !is_lower(token[2])
        && std::all_of(rest.begin(), rest.end(), [](char32_t c) { return is_letter(c) || is_digit(c); })
        && std::count_if(token.begin() + 2, token.end(), is_upper) > 1;
}

// One word as the text has it, and the part of it between delimiters that holds the character looked at.
struct Place {
    std::u32string_view word;
    size_t at;
    size_t token_begin;
    size_t token_end;
    bool written_this_way;
    bool after_new_blank;

    char32_t character(size_t i) const { return i < word.size() ? word[i] : 0; }
    char32_t in_token(size_t i) const { return i < token_end ? word[i] : 0; }
};

static bool is_new_word_by_case(Place const& place)
{
    char32_t const before = place.at > place.token_begin ? place.word[place.at - 1] : 0;
    char32_t const now = place.word[place.at], next = place.in_token(place.at + 1),
                   second = place.in_token(place.at + 2);
    if (is_lower(now) && is_upper(next))
        return !(now == 'i' && next == 'M');
    if (!is_upper(before) || !is_upper(now))
        return false;
    if (is_upper(next))
        return is_lower(second) && is_lower(place.in_token(place.at + 3));
    return is_lower(next) && !place.after_new_blank && (next != 's' || is_letter(second));
}

static bool is_unit_behind(std::u32string_view rest)
{
    std::string letters;
    for (size_t i = 0; i < rest.size() && is_letter(rest[i]) && i < 4; ++i)
        letters += char(rest[i]);
    return is_unit(letters);
}

static bool is_four_digits(std::u32string_view text)
{
    return text.size() >= 4 && std::all_of(text.begin(), text.begin() + 4, is_digit)
        && (text.size() == 4 || !is_digit(text[4]));
}

static bool is_blank_missing_behind(Place const& place, bool text_goes_on)
{
    char32_t const before = place.at ? place.word[place.at - 1] : 0;
    char32_t const now = place.word[place.at], next = place.word[place.at + 1], second = place.character(place.at + 2);
    bool missing = !place.written_this_way && is_new_word_by_case(place);
    bool const is_separator = now == ',' || now == ';' || (now == ':' && before != ':' && next != ':');
    if (is_separator && (text::is_letter_or_number(next) || next == '"' || next == '\''))
        // 12:30 and 1,234,567 are whole, while "May 5,2024" isn't.
        missing =
            !is_digit(before) || !is_digit(next) || (now == ',' && is_four_digits(place.word.substr(place.at + 1)));
    missing = missing || (now == '.' && is_letter(before) && is_upper(next));
    missing = missing || ((now == ')' || now == ']' || now == '}') && text::is_letter(next));
    missing = missing || ((next == '(' || next == '[' || next == '{') && text::is_letter(now));
    missing = missing
        || (is_digit(now) && !is_letter(before) && is_upper(next) && !is_unit_behind(place.word.substr(place.at + 1)));
    if (is_lower(now) && is_letter(before) && is_digit(next) && (second || text_goes_on))
        missing = missing || !second || second == '*' || second == ',' || second == ';';
    return missing;
}

static bool is_address(std::string_view word)
{
    return text::contains(word, "://") || text::contains(word, "www.") || text::contains(word, '@');
}

static void append_with_blanks(std::string& text, std::string_view written, bool text_goes_on)
{
    std::u32string word;
    for (auto const [character, at, length] : text::characters(written))
        word += character;
    Place place {word, 0, 0, 0, false, false};
    for (; place.at < word.size(); ++place.at) {
        if (place.at >= place.token_end) {
            place.token_begin = place.at;
            place.token_end = place.at + 1;
            if (!is_delimiter(word[place.at])) {
                while (place.token_end < word.size() && !is_delimiter(word[place.token_end]))
                    ++place.token_end;
            }
            place.written_this_way =
                is_written_this_way(place.word.substr(place.token_begin, place.token_end - place.token_begin));
        }
        text::append(text, word[place.at]);
        place.after_new_blank = place.at + 1 < word.size() && is_blank_missing_behind(place, text_goes_on);
        if (place.after_new_blank)
            text += ' ';
    }
}

// Words that end like "Dataand" and "Fromthe" but are whole.
static constexpr std::string_view WHOLE_AND[] = {"land", "hand", "band", "sand", "wand", "stand", "grand", "brand",
    "strand", "command", "demand", "reprimand", "countermand", "gourmand", "normand", "expand", "spand", "ferdinand",
    "ampersand", "thousand", "husband", "operand", "errand", "integrand", "multiplicand", "radicand", "summand",
    "ligand", "viand", "armand", "bertrand", "durand", "fernand", "marchand", "talleyrand", "weygand"};
static constexpr std::string_view WHOLE_THE[] = {"breathe", "soothe", "clothe", "reclothe", "unclothe", "bathe",
    "sunbathe", "lathe", "scythe", "tithe", "writhe", "blithe", "lithe", "seethe", "teethe", "sheathe", "unsheathe",
    "wreathe", "enwreathe", "loathe", "swathe", "betrothe", "goethe", "lethe", "agathe", "blythe", "forsythe",
    "smythe"};

static bool has_word_stuck_to_it(std::string_view word)
{
    if (word.size() < 6 || !text::is_ascii_upper(word[0]))
        return false;
    std::string const lower = text::ascii_lower(word);
    auto ends = [&](std::string_view ending) { return lower.ends_with(ending); };
    if (ends("and") && std::none_of(std::begin(WHOLE_AND), std::end(WHOLE_AND), ends))
        return true;
    return ends("the") && std::none_of(std::begin(WHOLE_THE), std::end(WHOLE_THE), [&](std::string_view whole) {
        return lower == whole;
    });
}

std::string insert_missing_blanks(std::string_view written)
{
    std::string text;
    text.reserve(written.size() + written.size() / 16);
    for (std::string_view word; !(word = text::next_word(written)).empty();) {
        if (!text.empty())
            text += ' ';
        if (is_address(word))
            text += word;
        else
            append_with_blanks(text, word, !written.empty());
    }
    std::string split;
    split.reserve(text.size());
    for (std::string_view rest = text, word; !(word = text::next_word(rest)).empty();) {
        if (!split.empty())
            split += ' ';
        if (has_word_stuck_to_it(word))
            (split += word.substr(0, word.size() - 3)) += ' ', word.remove_prefix(word.size() - 3);
        split += word;
    }
    return split;
}

struct CutWord {
    std::string_view cut;
    std::string_view whole;
};

// What is left of words whose ligatures had no text.
static constexpr CutWord LOST_LIGATURES[] = {{"So ware", "Software"}, {"so ware", "software"}, {"O line", "Offline"},
    {"o line", "offline"}, {"e ort", "effort"}, {"E ort", "Effort"}, {"o er", "offer"}, {"O er", "Offer"},
    {"sca olding", "scaffolding"}, {"artiial", "artificial"}, {"Artiial", "Artificial"}, {"arti cial", "artificial"},
    {"Arti cial", "Artificial"}, {"classirs", "classifiers"}, {"classi cation", "classification"},
    {"Classi cation", "Classification"}, {"re ed", "refined"}, {"de ed", "defined"}, {"speci c", "specific"},
    {"Speci c", "Specific"}, {"speci ed", "specified"}, {"Speci ed", "Specified"}, {"rst", "first"}, {"nal", "final"},
    {"nally", "finally"}};

// Names that are one word although capitals stand inside it.
static constexpr std::string_view JOINED_NAMES[] = {"Vem bra", "Java Script", "Type Script", "Git Hub", "Git Lab",
    "Linked In", "Open AI", "Deep Mind", "Py Torch", "Tensor Flow", "Postgre SQL", "My SQL", "SQ Lite", "Graph QL",
    "Fast API", "Next JS", "Node JS", "React JS", "Vue JS", "mac OS", "i OS", "watch OS", "tv OS", "i Pad OS",
    "One Drive", "Share Point", "Power Point", "Power Shell", "Word Press", "You Tube", "Whats App", "Bit Locker",
    "File Vault", "Long Cite", "Light RAG", "Graph RAG", "Bio Context AI", "Dev Ops", "ML Ops", "Data Ops", "Sec Ops",
    "Fin Ops", "Open GL", "Web GL", "Web GPU", "Web Assembly", "Web RTC", "Web Socket", "Web View", "Indexed DB",
    "Tailwind CSS", "Source Graph", "Jet Brains", "Intelli J", "Py Charm", "Web Storm", "Go Land", "C Lion",
    "Php Storm", "Ruby Mine", "Data Grip", "Re Sharper", "Sublime Text", "Sumatra PDF", "Libre Office", "Open Office",
    "Docu Sign", "Service Now", "Hub Spot", "Pager Duty", "New Relic", "Digital Ocean", "Planet Scale", "Cockroach DB",
    "Timescale DB", "Click House", "Duck DB", "Mongo DB", "Dynamo DB", "Couch DB", "Maria DB", "Influx DB", "Chroma DB",
    "Lance DB", "Llama Index", "Lang Chain", "Auto Gen", "Crew AI", "Hugging Face", "Tensor RT", "Core ML", "Direct ML",
    "Open VINO", "v LLM", "Ro BER Ta", "De BER Ta", "Chat GPT", "Deep Seek", "Code Llama", "Star Coder", "Alpha Fold",
    "Alpha Go", "Page Rank", "Map Reduce", "Big Query", "Vertex AI", "Cloud Run", "App Engine", "O Auth", "Open ID",
    "Zero Trust", "Wire Guard", "Net Bird", "Zero Tier", "Crowd Strike", "Sentinel One", "Forti Gate", "Sonic Wall",
    "pf Sense", "OPN sense", "True NAS", "VM ware", "Virtual Box", "Hyper V", "Build Kit", "Open Shift", "Argo CD",
    "Flux CD", "Open Tofu", "Salt Stack", "HA Proxy", "Rabbit MQ", "Active MQ", "Zero MQ", "ML flow", "Bento ML",
    "Tik Token", "Sentence Piece", "Word Piece", "Tree Sitter", "Rust Analyzer"};

// What may follow a cut word before its end: "e orts", "speci cally".
static constexpr std::string_view ENDINGS[] = {
    "", "s", "ed", "d", "er", "ers", "ing", "ings", "ly", "ally", "less", "lessly"};

struct CutWords {
    std::unordered_map<std::string_view, std::vector<std::pair<CutWord, bool>>> by_first_word; // true for a joined name

    CutWords()
    {
        auto add = [&](CutWord word, bool is_name) {
            by_first_word[word.cut.substr(0, word.cut.find(' '))].push_back({word, is_name});
        };
        for (CutWord word : LOST_LIGATURES)
            add(word, false);
        for (std::string_view name : JOINED_NAMES)
            add({name, ""}, true);
    }
};

static size_t letters_at(std::string_view text, size_t at)
{
    size_t end = at;
    while (end < text.size() && (text::is_ascii_letter_or_digit(text[end]) || text[end] < 0))
        ++end;
    return end - at;
}

std::string join_cut_words(std::string_view written)
{
    static CutWords const words;
    std::string text;
    text.reserve(written.size());
    for (size_t at = 0; at < written.size();) {
        size_t const length = letters_at(written, at);
        if (length == 0) {
            text += written[at++];
            continue;
        }
        size_t taken = 0;
        if (auto const found = words.by_first_word.find(written.substr(at, length));
            found != words.by_first_word.end()) {
            for (auto const& [word, is_name] : found->second) {
                if (!written.substr(at).starts_with(word.cut))
                    continue;
                size_t const end = at + word.cut.size();
                std::string_view const ending = written.substr(end, letters_at(written, end));
                if (is_name ? !ending.empty() : !is_one_of(ending, ENDINGS))
                    continue;
                text += is_name ? text::replace_all(word.cut, " ", "") : std::string(word.whole);
                taken = word.cut.size();
                break;
            }
        }
        // The rest of a word is never looked at as a word of its own.
        size_t const rest = taken ? letters_at(written, at + taken) : length;
        text += written.substr(at + taken, rest);
        at += taken + rest;
    }
    return text;
}

} // namespace vembra::rules
