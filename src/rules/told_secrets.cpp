#include "rules/told_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/linking_words.h"

#include <algorithm>

namespace vembra::rules {

namespace {
constexpr size_t REACH = 250; // of what was said
constexpr CharacterSet AROUND = " \t\r\n\"'`()[]{}<>,;:|/";

// Among what opens doors, these aren't things.
constexpr std::string_view CODES[] = {"cod", "kod", "kód", "kood", "cód", "код", "mã", "कोड", "コード", "코드", "كود",
    "رمز", "รหัส", "קוד", "kombin", "combin", "комб", "geheim", "暗証", "验证", "门", "tunnus"};

bool is_said(size_t topic, size_t at)
{
    return topic > 0 && at - topic < REACH;
}

// "Pelican!Tuesday", "Fish&Chips": neither a product with its version nor a name in source text
bool has_sign_within(std::string_view word)
{
    constexpr size_t SHORTEST = 7;
    for (size_t i = 1; i + 1 < word.size() && word.size() >= SHORTEST; ++i) {
        bool const is_joint = word[i] == '&' && text::is_ascii_lower(word[i - 1]) && text::is_ascii_upper(word[i + 1]);
        if (is_joint || (word[i] == '!' && text::is_ascii_letter_or_digit(word[i + 1])))
            return text::is_ascii_letter_or_digit(word[0]) && looks_of(word) >= Looks::MadeUp
                && std::ranges::any_of(word, text::is_ascii_upper);
    }
    return false;
}

// What has a number: people write both as one word.
constexpr std::string_view NUMBERED[] = {"windows", "office", "microsoft", "android", "iphone", "ipad", "galaxy",
    "pixel", "exchange", "outlook", "word", "excel", "server", "teams", "ubuntu", "debian", "java", "chrome", "firefox",
    "thunderbird", "build", "release", "sprint", "epic", "issue", "ticket", "room", "raum", "sala", "salle", "channel",
    "budget", "folie", "seite", "page", "chacha", "curve", "pulseaudio", "power", "uint", "latin", "deflate", "covid",
    "corona", "halle", "gleis", "block", "level", "phase", "linie", "gruppe", "group", "woche", "week", "semana",
    "kapitel", "chapter", "figure", "table", "module", "modul", "zone", "stage", "team", "euro", "expo", "agenda",
    "version", "class", "klasse", "kurs", "course", "unit", "lektion", "lesson", "task", "aufgabe", "part", "teil",
    "volume", "route", "formel", "formula", "boeing", "airbus", "peugeot", "fritzbox", "playstation", "xbox",
    "nintendo", "studio", "photoshop", "autocad", "macos", "safari", "client", "kunde", "customer", "user", "usuario",
    "invoice", "rechnung", "facture", "order", "project", "projekt", "projet", "proyecto", "progetto", "step",
    "schritt", "bloc", "aula", "sektor", "sector", "platform", "station", "terminal", "vlan", "proxy", "printer",
    "drucker", "scanner"};

// "Ayvalik1958", "Deichschaf!2019", "Bramble-Kettle-58": words and a number, which people make up to remember them
bool is_made_to_remember(std::string_view word, bool is_set_off)
{
    constexpr size_t FEWEST_LETTERS = 5;
    constexpr size_t MOST_DIGITS = 4;
    constexpr CharacterSet JOINTS = "!#&-_.";
    auto const is_of_word = [](char c) { return text::is_ascii_letter(c) || uint8_t(c) >= 0x80; };
    bool const has_sign = text::contains(word, '!');
    word = text::trim_end_chars(word, "!#*");
    size_t const number = count_until(word, "0123456789");
    size_t const end = number + count_first(word.substr(number), "0123456789");
    std::string_view const before = word.substr(0, number), behind = word.substr(end);
    std::string_view const name = before.substr(0, count_until(before, "!#&-_."));
    auto const is_inner_capital = [&](char a, char b) { return is_of_word(a) && text::is_ascii_upper(b); };
    bool const is_reference =
        has_any(before, "!#") && std::ranges::none_of(before, text::is_ascii_upper); // "lamps#305"
    size_t const fewest_digits = has_sign || (is_set_off && has_any(before, "-_.")) ? 1 : 2;
    return end - number >= fewest_digits && end - number <= MOST_DIGITS && text::char_len(name) >= FEWEST_LETTERS - 1
        && size_t(std::ranges::count_if(before, is_of_word)) >= FEWEST_LETTERS
        && std::ranges::all_of(before, [&](char c) { return is_of_word(c) || JOINTS.has(c); })
        && (behind.empty() || (behind.size() > 2 && std::ranges::all_of(behind.substr(behind[0] == '-'), is_of_word)))
        && ((is_set_off && std::ranges::any_of(before, text::is_ascii_lower))
            || std::ranges::adjacent_find(before, is_inner_capital) == before.end())
        && !is_reference && (has_sign || !is_one_of(text::ascii_lower(name), NUMBERED))
        && looks_of(word) != Looks::Other;
}

// "7718A", "A2580", "C1379Y"
bool has_capital_at_end(std::string_view word)
{
    constexpr size_t SHORTEST = 4;
    constexpr size_t LONGEST = 6;
    if (word.size() < SHORTEST || word.size() > LONGEST)
        return false;
    bool const is_first = text::is_ascii_upper(word[0]), is_last = text::is_ascii_upper(word.back());
    return is_first + is_last > 0
        && std::ranges::all_of(word.substr(is_first, word.size() - is_first - is_last), text::is_ascii_digit);
}

// "8-2-2-5", "7-4-1-0-OK"
bool is_typed_singly(std::string_view word)
{
    constexpr size_t FEWEST = 4;
    if (!text::contains(word, '-'))
        return false;
    auto const keys = text::split(word, "-");
    auto const is_digit = [](std::string_view key) { return key.size() == 1 && text::is_ascii_digit(key[0]); };
    auto const is_key = [](std::string_view key) { return key.size() == 1 || key == "OK"; };
    return keys.size() >= FEWEST && size_t(std::ranges::count_if(keys, is_digit)) + 1 >= keys.size()
        && std::ranges::all_of(keys, is_key);
}

// "40-17-63", but not "24-12-31"
bool is_combination(std::string_view word)
{
    if (!text::contains(word, '-'))
        return false;
    auto const groups = text::split(word, "-");
    auto const is_group = [](std::string_view group) {
        return !group.empty() && group.size() < 3 && std::ranges::all_of(group, text::is_ascii_digit);
    };
    return groups.size() == 3 && std::ranges::all_of(groups, is_group) && (groups[0] > "31" || groups[1] > "12");
}
} // namespace

void ToldSecrets::note(size_t begin, size_t end, SecretName const& name)
{
    SecretKind const kind = name.kind;
    bool const is_question = kind == SecretKind::Question;
    if (is_question || kind == SecretKind::Answer) {
        if (is_question || is_said(m_asked, begin))
            read_answer(end);
        m_asked = is_question ? end : m_asked;
        return;
    }
    if (size_t Topic::*const topic = topic_of(begin, end, name)) {
        m_noted.push_back({end, topic});
        if (topic == &Topic::password || topic == &Topic::sign_in || topic == &Topic::login)
            m_asked = end;
    }
}

size_t ToldSecrets::Topic::*ToldSecrets::topic_of(size_t begin, size_t end, SecretName const& name) const
{
    switch (name.kind) {
    case SecretKind::Password:
        return &Topic::password;
    case SecretKind::SignIn:
        return &Topic::sign_in;
    case SecretKind::Account:
        return &Topic::login;
    case SecretKind::Login:
        return m_text[begin] == '@' ? nullptr : &Topic::login;
    case SecretKind::Pin:
    case SecretKind::Code:
    case SecretKind::Lock:
        break;
    default:
        return nullptr;
    }
    if (is_public_code(word_before(m_text, begin)))
        return nullptr;
    if (name.kind == SecretKind::Pin)
        return &Topic::pin;
    if (name.kind == SecretKind::Code && text::starts_with_any(name.text, CODES))
        return &Topic::code;
    bool const is_thing = name.kind == SecretKind::Lock || !text::contains(name.text, ' ');
    bool const is_within =
        name.within == Within::Names && (is_in_name(glyph_before(m_text, begin)) || is_in_name(glyph_at(m_text, end)));
    return is_thing && !is_within ? &Topic::lock : nullptr;
}

// "Mother's maiden name: …", where it is asked to sign in
void ToldSecrets::read_answer(size_t begin)
{
    constexpr size_t LONGEST = 100;
    constexpr size_t MOST_WORDS = 4;
    size_t const end = line_end(m_text, begin, LONGEST);
    std::string_view const rest = m_text.substr(begin, end - begin);
    size_t sign = rest.find_first_of(":=?>");
    bool const is_told = sign == rest.npos;
    if (is_told) {
        std::string_view const first = value_at(m_text, mark_at(m_text, begin).begin, false).text;
        if (!(kind_of_word(first) & SAYS_IS))
            return;
        sign = size_t(first.data() + first.size() - rest.data());
    }
    std::string_view answer = text::trim_start_chars(rest.substr(sign), ":=?>- \t");
    if (is_told && (answer.empty() || !text::is_ascii_upper(answer[0])))
        return;
    answer = text::trim_end_chars(answer.substr(0, answer.find_first_of(",;|(")), " \t.");
    answer = answer.substr(answer.rfind(": ") + 1 + (text::contains(answer, ": ") ? 1 : 0)); // "… first pet? Answer: …"
    auto const words = text::words(answer);
    if (words.empty() || words.size() > MOST_WORDS || (words.size() > 1 && text::is_ascii_lower(answer[0]))
        || !has_letter(answer) || has_any(answer, "?<>[]{}=_*:")
        || std::ranges::any_of(words, [](std::string_view word) { return kind_of_word(word) != NONE; }))
        return;
    size_t const from = size_t(answer.data() - m_text.data());
    m_cuts.push_back({from, from + answer.size(), SECRET_MARK});
}

void ToldSecrets::read_at(size_t at)
{
    constexpr size_t LONGEST = 64;
    constexpr size_t SHORTEST = 4;
    if (at < m_at)
        return;
    for (; m_next < m_noted.size() && m_noted[m_next].end <= at; ++m_next) {
        m_topic.*m_noted[m_next].topic = m_noted[m_next].end;
        if (m_noted[m_next].topic == &Topic::pin)
            m_topic.code = m_topic.pin;
    }
    char const c = m_text[at];
    if (c != '!' && (m_next == 0 || at - m_noted[m_next - 1].end >= REACH))
        return;
    if (!text::is_ascii_digit(c) && !is_any(c, "!&")) {
        if (glyph_at(m_text, at).sign == '"' && is_any(glyph_before(m_text, at).sign, " \n")) {
            WrittenValue const value = quoted_at(m_text, at);
            if (is_phrase(value, lead_before(at)))
                m_cuts.push_back({value.begin, value.end, SECRET_MARK});
        }
        return;
    }
    size_t begin = at;
    for (Glyph before; at - begin < LONGEST && begin > 0; begin -= before.size) {
        before = glyph_before(m_text, begin);
        if (before.size == 1 ? AROUND.has(m_text[begin - 1]) : before.sign != LETTER)
            break;
    }
    if (uint8_t(m_text[begin]) == 0xd7) // in Hebrew, "and" and "with" are joined to the word by a hyphen
        begin = std::min(at, begin + count_until(m_text.substr(begin, at - begin), "-") + 1);
    WrittenValue const value = value_at(m_text, begin, true);
    m_at = std::max(at, value.end) + 1;
    if (value.text.size() < SHORTEST && !m_text.substr(0, begin).ends_with(": ")) // "4 7 1 1"
        return;
    size_t const code_end = end_of_code(value);
    if (code_end > begin && is_code(value, code_end))
        m_cuts.push_back({begin, code_end, CODE_MARK});
    else if (is_password(value))
        m_cuts.push_back({value.begin, value.end, SECRET_MARK});
}

// "from now on: …", "the new one is the …"
std::string_view ToldSecrets::lead_before(size_t begin) const
{
    bool const is_apart = begin > 0 && m_text[begin - 1] == ' '; // unlike "lamps.example:3128"
    std::string_view const before = text::trim_end_chars(m_text.substr(0, begin), is_apart ? " :," : " ");
    if (before.ends_with("'s") || before.ends_with("’s"))
        return "is";
    return word_before(m_text, before.size());
}

// "Platypus77" beside what speaks of passwords
bool ToldSecrets::is_password(WrittenValue const& value) const
{
    constexpr size_t SHORTEST = 7;
    constexpr size_t LONGEST = 32;
    if (value.text.size() < SHORTEST || value.text.size() > LONGEST || !has_letter(value.text))
        return false;
    bool const is_about = is_said(m_topic.password, value.begin) || is_said(m_topic.sign_in, value.begin);
    bool const is_striking = text::contains(value.text, '!') && has_digit(value.text) && has_sign_within(value.text);
    if (!is_about && !is_striking && !is_said(m_topic.login, value.begin))
        return false;
    Glyph const opening = glyph_before(m_text, value.begin), closing = glyph_at(m_text, value.end);
    if (!is_any(opening.sign, " \n\"'(:c-") || !is_any(closing.sign, " \n\r\"',.;!?)c"))
        return false;
    std::string_view const lead = lead_before(value.begin);
    bool const is_told = ends_part(m_text, value.end) && is_said(m_topic.password, value.begin) && has_digit(value.text)
        && value.looks() >= Looks::MadeUp && (kind_of_word(lead) & (SAYS_IS | SAYS_STILL))
        && lead != "on"; // "It's now Heron7Egret."
    bool const is_clear = is_told || is_striking || (is_about && has_sign_within(value.text));
    return (is_clear || is_remembered(value, is_about)) && !is_source_text(m_text, value.begin, value.end);
}

// Whatever stands between it and what the text is about, but for "on Android14" and the like.
bool ToldSecrets::is_remembered(WrittenValue const& value, bool is_about) const
{
    constexpr size_t NEAR = 40;
    bool const is_end = ends_part(m_text, value.end);
    std::string_view const before = text::trim_end_chars(m_text.substr(0, value.begin), " \"'(");
    bool const is_set_off = is_about && is_end && !before.empty() && is_any(before.back(), ":,\n");
    if (!has_sign_within(value.text) && !is_made_to_remember(value.text, is_set_off))
        return false;
    std::string_view const last = word_before(m_text, value.begin);
    uint16_t const kind = kind_of_word(last);
    bool const is_joined = (kind & GOES_ON) && !(kind & SAYS_OF); // "ann and Platypus77"
    bool const is_way_in = (kind & SAYS_WITH) && is_said(m_topic.sign_in, value.begin)
        && value.begin - m_topic.sign_in < NEAR; // "log in with Platypus77"
    if (is_before_others(last) && !is_joined && !is_way_in && !(is_end && has_any(value.text, "!#&-_.")))
        return false;
    // "The account is called Turnier2019", "my laptop runs Cyberpunk2077"
    constexpr uint16_t SAYS_SO = SAYS_STILL | SAYS_TRY | SAYS_TYPE | SAYS_THEN | SAYS_WITH;
    bool const says_so = (kind & SAYS_SO) || ((kind & SAYS_IS) && !(kind & SAYS_OF))
        || (is_end && before.ends_with(':') && has_any(value.text, "-_."));
    if (!is_about && !says_so && !has_any(value.text, "!#_"))
        return false;
    bool const is_small = std::ranges::none_of(value.text, text::is_ascii_upper) && text::is_ascii(value.text);
    return !is_small || (is_about && (is_end || sentence_goes_on(m_text, value.end)));
}

// Where it ends if it's written like a code, or else its beginning.
size_t ToldSecrets::end_of_code(WrittenValue const& value) const
{
    constexpr size_t FEWEST = 4;
    constexpr size_t MOST = 8;
    if (!is_said(m_topic.code, value.begin) && !is_said(m_topic.lock, value.begin))
        return value.begin;
    if (has_capital_at_end(value.text) || is_typed_singly(value.text) || is_combination(value.text))
        return value.end;
    WrittenNumber const number = number_at(m_text, value.begin);
    bool const is_code = number.end >= value.end && number.digits >= FEWEST && number.digits <= MOST
        && !text::contains(m_text.substr(value.begin, number.end - value.begin), '-');
    return is_code ? number.end : value.begin;
}

// "The alarm: enter … and press OK"
bool ToldSecrets::is_code(WrittenValue const& value, size_t end) const
{
    constexpr size_t NEAR = 40;
    bool const is_of_lock = is_said(m_topic.lock, value.begin);
    bool const is_near = value.begin - std::max(m_topic.lock, m_topic.code) < NEAR;
    std::string_view const before = m_text.substr(0, value.begin);
    bool const is_listed = before.ends_with(' ') && text::trim_end(before).ends_with(':');
    if (is_typed_singly(value.text) || (is_of_lock && is_combination(value.text)))
        return true;
    uint16_t const lead = kind_of_word(lead_before(value.begin));
    WrittenValue const following = value_at(m_text, mark_at(m_text, end).begin, false);
    uint16_t next = kind_of_word(following.text);
    if (next & GOES_ON) // "and then the green button"
        next |= kind_of_word(value_at(m_text, mark_at(m_text, following.end).begin, false).text) & SAYS_THEN;
    bool const is_end = ends_part(m_text, end);
    if (!has_capital_at_end(value.text))
        return text::is_ascii_digit(value.text[0]) && !text::contains(value.text, '-')
            && is_number_of_lock({value.begin, end, lead, next, is_listed,
                is_end || (next & (GOES_ON | SAYS_THEN)) || m_text.substr(end).starts_with(" (")});
    constexpr size_t SHORTEST = 5; // "noqa: F401"
    bool const has_last = is_end && !text::is_ascii_digit(value.text.back()) && value.text.size() >= SHORTEST
        && (is_listed || text::is_ascii_digit(value.text[0])) && !is_source_text(m_text, value.begin, end); // "4711A"
    return is_near
        && ((is_of_lock && (next & SAYS_THEN)) || (has_last && is_said(m_topic.code, value.begin))
            || (is_end
                && ((lead & (SAYS_IS | SAYS_STILL | SAYS_TYPE))
                    || (is_of_lock && is_listed && value.text.size() >= SHORTEST))));
}

// Most numbers beside a door are its width, its price or the time.
bool ToldSecrets::is_number_of_lock(Number const& number) const
{
    constexpr size_t NEAR = 40;
    constexpr size_t FAR = 100;
    constexpr size_t SIZE_OF_OTP = 6;
    std::string_view const written = m_text.substr(number.begin, number.end - number.begin);
    if (is_any(written.back(), "#*"))
        return true;
    bool const is_of_code = is_said(m_topic.code, number.begin), is_of_lock = is_said(m_topic.lock, number.begin);
    bool const is_short = written.size() == 4;
    bool const is_year = is_short && text::starts_with_any(written, {"19", "20"});
    bool const is_other = is_year || (is_short && written < "2400" && written[2] < '6'); // "0930"
    bool const is_near = number.begin - std::max(m_topic.lock, m_topic.code) < NEAR;
    bool const says_so = number.is_listed || (number.lead & (SAYS_IS | SAYS_STILL));
    // "The code of the gate is 4417, pls tell the others", "kode brankas 4096"
    if (is_of_code && is_of_lock && !is_other && number.begin - std::min(m_topic.lock, m_topic.code) < FAR
        && (says_so || (number.begin - m_topic.lock < 10 && m_topic.lock - m_topic.code < 25 && number.is_end)))
        return true;
    bool const is_typed = (written[1] == ' ' && number.is_listed) || ((number.lead | number.next) & SAYS_TYPE)
        || (is_near && (number.next & SAYS_THEN) && !is_year)
        || (is_of_lock && !is_other && ((number.lead & SAYS_WITH) || (is_near && is_short && written[0] == '0')));
    bool const is_sent = written.size() >= SIZE_OF_OTP && (number.lead & SAYS_IS) && is_said(m_topic.pin, number.begin)
        && number.begin - m_topic.pin < FAR;
    bool const is_new = is_of_code && !is_year && (number.lead & SAYS_STILL) && !(number.lead & AS_BEFORE);
    return (number.is_end || (is_of_lock && !is_other && ((number.lead | number.next) & SAYS_TYPE)))
        && (is_typed || is_sent || is_new || (is_near && !is_year && is_in_other_script(number.begin)));
}

// "รหัสตู้เซฟ 4431", but not the code of a town or a product
bool ToldSecrets::is_in_other_script(size_t begin) const
{
    if (!is_said(m_topic.code, begin) || uint8_t(m_text[text::char_boundary(m_text, m_topic.code - 1)]) < 0xd7)
        return false;
    std::string_view const between = m_text.substr(m_topic.code, begin - m_topic.code);
    return std::ranges::none_of(
        PUBLIC_CODES, [&](std::string_view known) { return !text::is_ascii(known) && text::contains(between, known); });
}

// "It is "correct marmalade tractor sunday", with blanks"
bool ToldSecrets::is_phrase(WrittenValue const& value, std::string_view lead) const
{
    constexpr size_t FEWEST = 4;
    constexpr size_t MOST = 8;
    if (value.quote == 0 || !(kind_of_word(lead) & (SAYS_IS | SAYS_STILL)))
        return false;
    auto const words = text::words(value.text);
    return words.size() >= FEWEST && words.size() <= MOST && std::ranges::all_of(words, [](std::string_view word) {
        return word.size() > 3 && !has_any(word, ".,:;!?()[]{}<>=/\\_") && !text::is_ascii_upper(word[0]);
    });
}

void ToldSecrets::find_again(std::span<Cut const> maybe)
{
    constexpr size_t NEAR = 600;
    constexpr size_t FARTHEST = 2000;
    constexpr size_t SHORTEST = 6;
    size_t const known = m_cuts.size();
    std::string lower; // the text
    for (Cut const& cut : maybe) {
        if (std::any_of(m_cuts.begin(), m_cuts.begin() + ptrdiff_t(known),
                [&](Cut const& other) { return other.begin < cut.end + NEAR && cut.begin < other.end + NEAR; }))
            m_cuts.push_back(cut);
    }
    for (size_t i = 0; i < known; ++i) {
        Cut const cut = m_cuts[i];
        std::string_view const value = text::trim_chars(m_text.substr(cut.begin, cut.end - cut.begin), "\"'`");
        if (value.size() < SHORTEST || !has_letter(value) || has_any(value, " ,;%$=<>{}")
            || std::ranges::count_if(value, text::is_ascii_digit) < 2 || looks_of(value) < Looks::MadeUp)
            continue;
        size_t const from = cut.begin - std::min(cut.begin, FARTHEST);
        if (lower.empty())
            lower = text::ascii_lower(m_text);
        std::string_view const around = std::string_view(lower).substr(0, cut.end + FARTHEST);
        std::string const sought = text::ascii_lower(value);
        for (size_t at = from; (at = around.find(sought, at)) != around.npos; at += value.size()) {
            size_t const end = at + value.size();
            if (at != cut.begin && !is_in_name(glyph_before(m_text, at)) && !is_in_name(glyph_at(m_text, end)))
                m_cuts.push_back({at, end, cut.mark});
        }
    }
}

} // namespace vembra::rules
