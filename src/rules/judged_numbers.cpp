// Which numbers beside a name open something, once or every day. Most numbers in texts don't.
#include "rules/named_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"

#include <algorithm>

namespace vembra::rules {

namespace {
// Without another word these may mean anything.
constexpr std::string_view PLAIN[] = {
    "code", "kode", "koodi", "kod", "kód", "код", "código", "codigo", "codice", "コード", "코드", "كود", "رمز", "รหัส"};
// These are things, and have other numbers as well: "the safe operating range is 1200".
constexpr std::string_view THINGS[] = {
    "safe", "lock", "alarm", "alarme", "alarma", "allarme", "alarmanlage", "unlock", "unlocks", "toilet"};
// Only "gate: 4711" and "gate 4711#" say how they are opened.
constexpr std::string_view ENTRANCES[] = {
    "door", "gate", "garage", "tür", "haustür", "hoftor", "gartentor", "portail", "portone", "cancello"};
// They are opened by turning rings: "cadenas 8-2-4"
constexpr std::string_view WITH_RINGS[] = {"lock", "schloss", "zahlenschloss", "cijferslot", "hangslot", "combination",
    "kombination", "combo", "candado", "cadeado", "cadenas", "lucchetto", "padlock", "safe", "safen", "tresor", "cofre",
    "sejf", "combinaison", "combinación", "combinação", "combinazione"};
// "The lock opens with 4711"
constexpr std::string_view WITH[] = {"with", "mit", "avec", "con", "com", "med", "met", "na", "kodem", "koodilla"};
// "door code 4711", but not "returns code 4095"
constexpr std::string_view OPENED[] = {"door", "gate", "garage", "alarm", "lock", "entry", "access", "security", "bike",
    "safe", "front", "house", "building", "voicemail", "wifi", "login", "verification", "schloss", "tür", "tor", "haus",
    "keller", "box", "shed", "locker", "cancello", "portone", "porta", "portail", "porte", "puerta", "interfon",
    "interphone", "citofono", "allarme", "alarme", "alarma", "digicode", "garagen", "porten", "portone", "poartă",
    "bramy", "immobiliser", "manager", "tablet", "ipad", "handy", "raum", "room", "kopierer", "copier", "drucker",
    "printer", "aufzug", "lift", "elevator", "schrank", "spind", "подъезда", "домофона", "двери", "ворот", "калитки",
    "الباب", "البوابة", "الخزنة", "ประตู", "pintu", "ukse", "téléphone", "πόρτας", "πόρτα", "portón", "portão", "deur",
    "dør", "dörr"};
// "The gate code changes to 4711"
constexpr std::string_view CHANGED_TO[] = {
    "to", "auf", "zu", "para", "til", "till", "naar", "a", "à", "in", "na", "на"};
// In the same line they say what the code is for.
constexpr std::string_view DOORS[] = {"door", "gate ", "gate,", "deur", "tür", "porte ", "puerta", "schlüssel",
    "sleutel", "lockbox", "key box", "alarm", "safe", "garage", "shed", "poart", "lock", "schloss", "tor ", "cadenas",
    "candado", "lucchetto", "portail"};

bool names_door(std::string_view text)
{
    auto const is_opened = [](std::string_view word) { return is_one_of(text::lower(word), OPENED); };
    auto const begins_so = [](std::string_view word) { // "ประตูหน้า"
        return glyph_at(word, 0).sign == LETTER_WITHOUT_BLANKS && text::starts_with_any(word, OPENED);
    };
    return std::ranges::any_of(text::alphanumeric_runs(text), is_opened)
        || std::ranges::any_of(text::words(text), begins_so);
}

} // namespace

bool NamedSecrets::judge_number(Name const& name, Walk const& walk, WrittenValue const& value)
{
    bool const is_plural = name.is_number() && walk.bond == Bond::Beside && is_letter(glyph_at(m_text, name.end))
        && m_text[name.end] == 's';
    if (is_plural || !name.suffix.empty() || !has_digit(value.text))
        return false;
    size_t const begin = value.begin + (value.quote == '"' || value.quote == '\'');
    WrittenNumber const number = number_at(m_text, begin);
    std::string_view const written = m_text.substr(begin, number.end - begin);
    std::string_view const behind = m_text.substr(number.end, 2);
    bool const is_part = is_letter(glyph_at(m_text, number.end)) || (!behind.empty() && is_any(behind[0], "%$_*"))
        || (behind.size() == 2 && is_any(behind[0], ".,-:%/") && text::is_ascii_letter_or_digit(behind[1])
            && !(behind[0] == ',' && glyph_before(m_text, name.end).sign == LETTER_WITHOUT_BLANKS));
    bool const is_number = number.digits >= 3 && number.digits <= 8 && !is_part;
    bool const is_of_longer = walk.bond == Bond::Beside && !walk.last_word.empty()
        && std::ranges::all_of(walk.last_word, text::is_ascii_digit); // "+49 170 1234567"
    bool const is_date = written.size() == 10 && written[4] == '-' && written[7] == '-';
    bool const is_list = written.size() > 1 && written[1] == ' ' && !ends_part(m_text, number.end); // "1 2 3 4 of J7"
    if (is_date || is_of_longer || is_list
        || (walk.breaks > 0 && !ends_line(m_text, is_number ? number.end : value.end)))
        return false;
    std::string const word = text::lower(word_before(m_text, name.word_begin));
    std::string const prefix = text::lower(m_text.substr(name.word_begin, name.begin - name.word_begin));
    std::string const next = text::lower(value_at(m_text, mark_at(m_text, name.word_end).begin, false).text);
    if (is_public_code(word) || is_public_code(next) || text::contains_any(prefix, PUBLIC_CODES)
        || is_public_code(walk.last_word))
        return false;
    WrittenValue const code {begin, number.end, written, '`'};
    if (name.kind == SecretKind::Pin)
        return is_number && is_pin(name, walk, number) && cut_codes(code);
    bool const is_identifier = text::contains(prefix, '_') || has_digit(prefix);
    if (is_identifier && (walk.bond != Bond::Assigned || is_source_text(m_text, name.begin, value.end)))
        return false;
    bool const is_named_so = text::ends_with_any(prefix, OPENED); // "Türcode"
    bool const is_of_door = text::ends_with_any(word, OPENED) || is_named_so
        || (walk.words > 0 && names_door(m_text.substr(name.word_end, value.begin - name.word_end)));
    constexpr size_t REACH = 60;
    size_t const line = line_begin(m_text, name.word_begin, REACH);
    bool const is_behind_door = text::contains_any(text::lower(m_text.substr(line, name.word_begin - line)), DOORS);
    if (!is_number)
        return !is_one_of(text::lower(m_text.substr(name.begin, name.end - name.begin)), ENTRANCES)
            && is_mixed_code(name, walk, value, is_of_door || is_behind_door || prefix == "digi")
            && cut(value, CODE_MARK);
    DoorCode door = door_code_at(name, code);
    door.is_of_door = is_of_door || !prefix.empty() || is_behind_door;
    door.has_word_before = !word.empty();
    door.is_named_so = is_named_so;
    return is_door_code(name, walk, door) && cut_codes(code);
}

// "PIN of the phone: 1958, tablet: 2604"
bool NamedSecrets::cut_codes(WrittenValue const& first)
{
    constexpr size_t MOST_WORDS = 3;
    static constexpr std::string_view FOR[] = {
        "for", "für", "to", "til", "till", "pour", "para", "per", "voor", "do", "от", "для", "for"};
    size_t const digits = number_at(m_text, first.begin).digits;
    size_t words = 0;
    char sign = 0;
    bool is_for = false;
    cut(first, CODE_MARK);
    for (size_t at = first.end; at < m_text.size() && words <= MOST_WORDS;) {
        TextMark const mark = mark_at(m_text, at);
        if (mark.kind == TextMark::Sign && is_any(mark.sign, ",;:/&") && mark.sign != sign) {
            sign = mark.sign;
            at = mark.end;
            continue;
        }
        if (mark.kind != TextMark::Word)
            break;
        WrittenNumber const number = number_at(m_text, mark.begin);
        bool const is_counter =
            number.digits > 0 && number.digits < 3 && words > 0 && m_text.substr(number.end).starts_with(':');
        if (number.digits > 0 && !is_counter) {
            if (words == 0 || (sign != ':' && !is_for) || number.digits != digits || !ends_part(m_text, number.end))
                break;
            cut({mark.begin, number.end, m_text.substr(mark.begin, number.end - mark.begin), '`'}, CODE_MARK);
            at = number.end;
            words = 0;
            sign = 0;
            continue;
        }
        WrittenValue const word = value_at(m_text, mark.begin, false);
        is_for |= words == 0 && sign && is_one_of(word.text, FOR); // "the gate 4711, for the garage 2205"
        at = word.end;
        ++words;
    }
    return true;
}

bool NamedSecrets::is_pin(Name const& name, Walk const& walk, WrittenNumber const& number) const
{
    size_t const most_words = walk.bond != Bond::Beside ? 6 : walk.is_about ? 4 : 3;
    bool const is_of_card = is_any(m_text[name.begin], "cCsS"); // "CVV 739", "security code 739"
    bool const is_clear = walk.bond != Bond::Beside || (walk.words == 0 && !text::is_ascii_lower(m_text[name.begin]));
    return (number.digits > 3 || is_of_card) && walk.words <= most_words
        && (is_clear || ends_part(m_text, number.end) || m_text.substr(number.end).starts_with(" ("));
}

// "K7M2Q9", "gul-ko-7", but not "WINTER20" and "E4711"
bool NamedSecrets::is_mixed_code(Name const& name, Walk const& walk, WrittenValue const& value, bool is_of_door) const
{
    constexpr size_t LONGEST = 16;
    size_t changes = 0;
    for (size_t i = 1; i < value.text.size(); ++i)
        changes += text::is_ascii_digit(value.text[i]) != text::is_ascii_digit(value.text[i - 1]);
    auto const digits = std::ranges::count_if(value.text, text::is_ascii_digit);
    bool const is_near = walk.words == 0 || (walk.is_about && (walk.bond != Bond::Beside || digits >= 4))
        || (walk.bond == Bond::Assigned && walk.words < 3) || (is_of_door && walk.words == 1 && digits >= 4);
    bool const is_other_script = !text::is_ascii(m_text.substr(name.begin, 2)) && text::is_ascii(value.text);
    size_t const needed = (is_of_door || is_other_script) && digits > 1 ? 1 : 2; // "door code A4512"
    bool const is_of_thing = is_of_door && digits >= (walk.is_about ? 3 : 4);
    bool const is_written_so =
        walk.words == 0 || walk.is_about || std::ranges::none_of(value.text, text::is_ascii_lower);
    return is_near && is_written_so && !walk.is_far && m_text[value.begin - 1] != '#' && value.text.size() <= LONGEST
        && has_letter(value.text) && !has_any(value.text, "/+.=")
        && (changes >= needed || text::contains(value.text, '-'))
        && (value.looks() >= Looks::Coined || (is_of_thing && text::is_ascii_upper(value.text.back())))
        && (ends_part(m_text, value.end) || (walk.bond == Bond::Told && sentence_goes_on(m_text, value.end)))
        && (!value.is_quoted() || !is_source_text(m_text, name.begin, value.end));
}

NamedSecrets::DoorCode NamedSecrets::door_code_at(Name const& name, WrittenValue const& number) const
{
    DoorCode code {text::lower(m_text.substr(name.begin, name.end - name.begin)), number.text, number.end,
        size_t(std::ranges::count_if(number.text, text::is_ascii_digit))};
    auto const groups = text::split(code.text, "-");
    auto const is_short = [](std::string_view group) { return group.size() <= 3; };
    code.has_sign = is_any(code.text.back(), "#*");
    code.has_groups = groups.size() > 1 && std::ranges::all_of(groups, is_short);
    code.is_combination = code.has_groups && groups.size() > 2 && code.digits <= 6;
    code.is_of_rings =
        (code.is_combination || (code.digits == 3 && code.text[0] == '0')) && is_one_of(code.named, WITH_RINGS);
    code.is_year = code.digits == 4 && !name.is_password() && name.word_begin == name.begin
        && text::starts_with_any(code.text, {"19", "20"});
    return code;
}

bool NamedSecrets::is_door_code(Name const& name, Walk const& walk, DoorCode const& code) const
{
    bool const is_with = is_one_of(walk.last_word, WITH);
    bool const is_end = ends_part(m_text, code.end);
    bool const is_opened_so = (walk.words == 0 && is_end && (walk.bond != Bond::Beside || code.text.ends_with('#')));
    if (is_one_of(code.named, ENTRANCES) && !is_with && !is_opened_so)
        return false;
    bool const is_opening = // "… opens with 4711"
        text::contains(code.named, ' ') && walk.words == 0 && !code.named.starts_with("cod");
    if ((is_opening && !code.is_of_door) || (code.digits < 4 && !code.has_sign && !code.is_of_rings)
        || (code.named == "enter" && walk.words > 0) || !is_told_as_code(name, walk, code))
        return false;
    if (is_end || code.has_sign || code.is_combination)
        return true;
    if (name.is_password() && walk.bond == Bond::Assigned)
        return true;
    return (walk.words == 0 || walk.bond != Bond::Beside || is_with) && sentence_goes_on(m_text, code.end);
}

bool NamedSecrets::is_told_as_code(Name const& name, Walk const& walk, DoorCode const& code) const
{
    bool const is_long = code.digits >= 6 || code.has_sign || code.has_groups;
    if (walk.bond != Bond::Beside) {
        bool const is_of_thing = walk.words > 0 && !walk.is_about && !code.has_sign && is_one_of(code.named, THINGS);
        return !is_of_thing
            && (is_long || code.is_of_door || code.has_word_before || walk.words > 0 || !is_one_of(code.named, PLAIN));
    }
    if (walk.words > 0)
        return is_code_beside(name, walk, code);
    bool const says_little = is_one_of(code.named, {"code", "コード", "코드"});
    bool const is_pair = code.has_groups && !code.is_combination && std::ranges::count(code.text, '-') == 1
        && !(code.digits == 6 && (code.is_of_door || sentence_goes_on(m_text, code.end))); // "SMS-Code 482-913"
    return !code.is_year && !is_pair && (!says_little || is_long || code.is_of_door);
}

// Other words stand between the name and the number.
bool NamedSecrets::is_code_beside(Name const& name, Walk const& walk, DoorCode const& code)
{
    constexpr size_t MOST_WORDS = 3;
    constexpr size_t FARTHEST = 8; // for what can't be anything else
    auto const first = text::number<int>(code.text.substr(0, code.text.find('-')));
    if (code.is_combination && first && *first > 31 && walk.words <= FARTHEST) // not a date
        return true;
    if (is_one_of(walk.last_word, WITH) && (is_one_of(code.named, WITH_RINGS) || is_one_of(code.named, THINGS)))
        return true;
    if (code.is_year)
        return false;
    bool const has_changed = is_one_of(walk.last_word, CHANGED_TO) && is_one_of(code.named, PLAIN);
    if (has_changed && (code.is_of_door || walk.is_about) && walk.words <= FARTHEST)
        return true;
    bool const is_standard = std::ranges::all_of(walk.last_word, text::is_ascii_upper); // "ISO 3166"
    bool const is_of_door =
        code.is_named_so || text::ends_with_any(text::lower(walk.last_word), OPENED) || names_door(walk.last_word);
    bool const is_said_densely = name.is_password() && !text::is_ascii(walk.last_word); // "密码改成8023了"
    return walk.words <= MOST_WORDS && !is_standard
        && (is_of_door || walk.is_about || code.has_sign || code.is_of_rings || is_said_densely)
        && (code.digits >= 6 || !is_before_others(walk.last_word));
}

} // namespace vembra::rules
