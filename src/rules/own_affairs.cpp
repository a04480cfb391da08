#include "rules/own_affairs.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rules/page_themes.h"
#include "rules/page_words.h"
#include "rules/spelled_alike.h"

#include <algorithm>
#include <array>
#include <set>

namespace vembra::rules {

namespace {
using namespace page_words;

enum class Place { Host, Path, Text, Names }; // names are looked for in the text as it was written

// clang-format off
#define CURRENCY \
    "(?:r\\$|[€$£¥₹₺₽₴₩₪฿₫₦₱₸₾]|\\b(?:eur|usd|gbp|chf|pln|czk|sek|nok|dkk|isk|huf|ron|bgn|rsd|try|rub|uah|jpy|cny|inr" \
    "|brl|mxn|cad|aud|nzd|sgd|hkd|zar|aed|sar|egp|ils|krw|thb|vnd|idr|myr|php|pkr|kes|ngn|btc|eth|kr|kc|ft|lei|tl|rs|rp" \
    "|rm|ksh|din|kroner|kronor|euros?|dollars?)\\b|zł|лв|руб|грн|ден|元|円|원|درهم|ريال|ریال|جنيه|دينار|تومان|บาท|रु)"
#define NUMBER "(?:\\d{1,3}(?:[., '’٬]\\d{3})+(?:[.,]\\d\\d)?|\\d+(?:[.,]\\d+)?)"
#define AMOUNT "(?:" CURRENCY " ?" NUMBER "|\\b" NUMBER " ?" CURRENCY ")"
#define DECIMALS "(?:\\d{1,3}(?:[., '’٬]\\d{3})+(?:[.,]\\d\\d)?|\\d+[.,]\\d\\d)"
#define YEARS_AGO "(?:19[1-9]\\d|20[01]\\d)"
#define DAY_YEARS_AGO \
    "(?:" YEARS_AGO "(?:[./-] ?|年)\\d{1,2}(?:[./-] ?|月)\\d{1,2}|\\b\\d{1,2}[./-] ?\\d{1,2}[./-] ?" YEARS_AGO "\\b)"
#define BORN \
    "(?:\\bdob\\b|d\\.o\\.b|born\\b|birth|geburt|\\bgeb\\b|\\bne(?:\\(?e\\)?)? le\\b|naissance|nacimiento|nascimento" \
    "|nascita|\\bnat[oa]\\b|geboren|fodt|født|fodd|fodelse|synty|urodz|\\bur\\.|narozen|\\bnar\\b|szulet|\\bszul\\b|naster" \
    "|nascut|dogum|рожден|народжен|г\\.р|γεννησ|rođen|gimimo|dzimsanas|sunni|生年月日|出生|생년월일|الميلاد|לידה|जन्म|เกิด" \
    "|ngay sinh|tanggal lahir|\\*)"

struct Sign {
    Side side;
    Place place;
    int most; // so many of them count
    char const* pattern;
};
constexpr Sign SIGNS[] = {
    {Money, Place::Text, 1, "[\\n\\t](?:" CURRENCY " ?)?[-−–+] ?(?:" AMOUNT "|" DECIMALS ")[\\n\\t]"},
    // Who owes whom.
    {Money, Place::Names, 1, "\\p{Lu}\\pL+ ?(?:→|->|=>) ?\\p{Lu}\\pL+[^\\n\\d]{0,8}\\d"},

    // Blood pressure, hearing and eyes are measured alike everywhere.
    {Health, Place::Text, 1,
        "[^\\d./]1\\d\\d/\\d{2,3}(?:[^\\d./]|$)|\\d ?(?:db|bpm)\\b|\\b3[5-9][.,]\\d{1,2} ?°"
        "|[-−+]\\d{1,2}[.,](?:00|25|50|75)[^\\n\\d]{1,12}[-−+]\\d[.,](?:00|25|50|75)\\b"},
    // How much of something is in the blood, and in a tablet.
    {Health, Place::Text, 1,
        "\\d ?(?:[mµμnp]?mol/l|[mµμnp]g/[dm]?l|g/d?l|[kmµμ]?[iu]?u/m?l|mmhg|ммоль/л|г/л|мкмоль/л|ед/л)(?:[^a-z]|$)"},
    {Health, Place::Text, 1,
        "\\d ?(?:mg|µg|μg|mcg|mikrogram\\w*|microgram\\w*|iu|ie|ui|u|мг|мкг|มก|มิลลิกรัม|ملغ|मिग्रा|毫克|ミリグラム)(?:[^a-z/]|$)"},

    // Numbers of which only the end is shown to whom they belong.
    {Somebody, Place::Text, 1,
        "[*•●∙]{2,}[ -]?(?:[*•●∙]+[ -]?)*\\d|\\d[ -]?[*•●∙]{2,}|\\bx{4,}[ -]?\\d|[*•]\\d{3,4}\\b"
        "|\\b(?:ending|ends|eindigt|endet|terminee?|terminad[oa]|termina|finaliza)(?: in| op| auf| par| en| em| con)? \\d{3,4}\\b"},
    {Somebody, Place::Host, 1,
        "(?:^|[.-])(?:my\\w*|me|mein|meine|mijn|min[a-z]?|mon|mes|mi|mis|moj[aei]?|oma\\w*|lk|online|secure|portal|portaal"
        "|eportal|members?|mitglied|clients?|clientes?|kunde\\w*|klient\\w*|ebank\\w*|ibank\\w*|netbank\\w*|direct|konto|accounts?"
        "|wallet|home)[.-]"},
    {Somebody, Place::Text, 1,
        "\\b(?:owes you|you owe|you told us|your (?:next )?(?:payment|account|claim|results?|loan|balance|period|dose)"
        "|ihre? (?:befund|konto|zahlung|ergebnis|blutwerte)|votre (?:compte|resultat|pret)|su (?:cuenta|resultado))"},
    {Somebody, Place::Path, 1,
        "/(?:patients?|pazient\\w*|pacient\\w*|patienten?|charts?|encounters?|mrn|clients?|residents?|emr|ehr|his|dossiers?|journal"
        "|cases?|visits?)(?:[/_.?=]|$)"},
    {Somebody, Place::Names, 1,
        "[\\n\\t]\\p{Lu}[\\pL'-]+, \\p{Lu}[\\pL'.-]*[\\n\\t]|[\\n\\t ]\\p{Lu}\\pL+\\.? \\p{Lu}\\.[:,\\n\\t]"},
    {Somebody, Place::Names, 1, // who comes when
        "\\n\\d?\\d[:.]\\d\\d[\\t ]+\\p{Lu}\\pL+\\.?,? \\p{Lu}[^\\n]*\\n+\\d?\\d[:.]\\d\\d[\\t ]+\\p{Lu}\\pL+\\.?,? \\p{Lu}"},
    {Somebody, Place::Text, 1, BORN "(?:[^\\n\\d]{0,12}" DAY_YEARS_AGO "|[^\\n\\d]{0,2}" YEARS_AGO "\\b)"},

    {Everybody, Place::Names, 1,
        "\\n(?:By|Von|Par|Por|Di|Door|Av|Af|Text:|Foto:|Photo:|Autor:|Автор:?) \\p{Lu}\\pL+ \\p{Lu}\\pL+\\n"},
    {Address, Place::Path, 1,
        "/(?:wiki|news|articles?|blog|a|t|forum|questions|stati|local|ratgeber|20\\d\\d/\\d+|doc|learn|courses?|recipes?"
        "|kategori\\w+|category|products?|produkte?|shop|quote|jobs?|search|suche|serien?|series|exams?|services|display)/"
        "|/(?:pricing|cennik|preise|tarif\\w*|karte|menu)(?:$|[/?])"},
    {Article, Place::Text, 2, "[^\\n\\t]{12,}[?？]\\n"}, // headlines
    {Article, Place::Text, 4, // sentences
        "\\n(?:[^\\n\\t ]+ ){11,}[^\\n\\t ]+[.!?»\"”।]\\n|\\n[^\\n\\t]{25,}(?:。|다\\.)\\n"},
};
// clang-format on

// Patterns are in the form of the texts that they are for.
std::string folded_pattern(std::string_view list)
{
    return "(?:" + text::folded(list) + ")";
}

std::string alike_pattern(std::string_view list)
{
    return "(?:" + spelled_alike(text::folded(list)) + ")";
}

struct Page {
    std::string host;
    std::string path;
    std::string title; // each part in a line
    std::string text; // as all but the names in lower case and without accents
    std::string names;
    std::string footer;

    std::string const& at(Place place) const
    {
        switch (place) {
        case Place::Host:
            return host;
        case Place::Path:
            return path;
        case Place::Names:
            return names;
        default:
            return text;
        }
    }
};

// Each cell has its own separators, so that neighbours are found one after the other.
std::string cells_apart(std::string_view text)
{
    std::string result = "\n";
    for (std::string_view const line : text::each_line(text)) {
        std::vector<std::string> cells;
        for (std::string_view cell : text::split(line, "\t")) {
            if (text::starts_with_any(cell, {"• ", "◦ ", "▪ ", "‣ ", "· "})) // of a list
                cell.remove_prefix(cell.find(' '));
            cells.push_back(text::collapse_white_space(cell));
        }
        (result += text::join(cells, "\t\t")) += "\n\n";
    }
    return result;
}

// Two people write to each other: lines begin with who says them.
bool is_conversation(std::string_view text)
{
    constexpr size_t LONGEST_NAME = 40;
    std::set<std::string_view> speakers;
    size_t said = 0;
    for (std::string_view const line : text::each_line(text)) {
        size_t const end = std::min(line.find(": "), line.find("："));
        if (end > LONGEST_NAME || text::contains(line.substr(0, end), '\t'))
            continue;
        speakers.insert(line.substr(0, end));
        ++said;
    }
    return speakers.size() == 2 && said > 2;
}

// Every site ends alike, whatever a page of it shows: with names of its other pages.
size_t end_of_content(std::string_view text)
{
    static Pattern const MARK(
        "(?i)©|\\b(?:impressum|imprint|datenschutz\\w*|privacy|cookies|terms|sitemap|mentions légales|aviso legal"
        "|privacidad|polityka prywat\\w*|personvern|integritet|gizlilik)\\b|конфиденциальн|プライバシー|隐私|개인정보");
    static Pattern const CONTENT("\\d|[.,:!?。，：]");
    auto const lines = text::lines(text);
    auto const mark = std::find_if(lines.begin() + ptrdiff_t(lines.size() / 2), lines.end(),
        [&](std::string_view line) { return MARK.found_in(line); });
    if (mark == lines.end())
        return text.size();
    auto first = mark;
    while (first != lines.begin() && !CONTENT.found_in(*std::prev(first)))
        --first;
    return size_t(first->data() - text.data());
}

Page prepared(std::string_view address, std::string_view title, std::string_view text)
{
    static Pattern const BETWEEN_PARTS("\\s[-–—|·]\\s"); // "Lamps - Shop - Mozilla Firefox"
    size_t const scheme = address.find("://");
    std::string_view const rest = address.substr(scheme == address.npos ? 0 : scheme + 3);
    size_t const host_end = std::min(rest.find_first_of("/?#"), rest.size());
    size_t const end = end_of_content(text);
    std::string names = cells_apart(text.substr(0, end));
    return {.host = text::folded(rest.substr(0, host_end)),
        .path = text::folded(rest.substr(host_end)),
        .title = BETWEEN_PARTS.replace_all(text::folded(text::collapse_white_space(title)), "\n"),
        .text = text::folded(names),
        .names = std::move(names),
        .footer = text::folded(cells_apart(text.substr(end)))};
}

int count(Pattern const& pattern, std::string_view text, int most)
{
    int found = 0;
    for (size_t at = 0; found < most; ++found) {
        auto const match = pattern.find(text, at);
        if (!match)
            break;
        at = std::max(match->end(text), at + 1);
        if (at >= text.size())
            return found + 1;
    }
    return found;
}

size_t words_in(std::string_view title)
{
    constexpr char32_t FIRST_WITHOUT_BLANKS = 0xe00; // from here on, some letters are a word
    constexpr size_t LETTERS_OF_WORD = 4;
    size_t count = 0;
    for (std::string_view const word : text::words(title)) {
        size_t letters = 0;
        for (auto const& character : text::characters(word))
            letters += character.value >= FIRST_WITHOUT_BLANKS;
        count += 1 + letters / LETTERS_OF_WORD;
    }
    return count;
}

// What people use has a short title and a name of its own before that of the site; articles have headlines.
int points_for_program(Page const& page)
{
    if (page.host.empty()) // a letter, which is always somebody's own
        return -1;
    size_t longest = 0;
    for (std::string_view const part : text::each_line(page.title))
        longest = std::max(longest, words_in(part));
    bool const has_own_name = std::ranges::count(page.host, '.') >= 2 && !page.host.starts_with("www.");
    return has_own_name + (longest <= 2) - (longest >= 5) - (longest >= 7);
}

Points points_of(Page const& page)
{
    static std::vector<Pattern> const patterns = [] {
        std::vector<Pattern> patterns;
        for (Sign const& sign : SIGNS)
            patterns.emplace_back(sign.place == Place::Names ? sign.pattern : folded_pattern(sign.pattern));
        return patterns;
    }();
    static Pattern const BALANCE(
        folded_pattern(BALANCES) + "[^\\n\\d]{0,24}?(?:" DECIMALS "|\\d+[.,]\\d{3,}|\\d+ ?" CURRENCY ")");
    static Pattern const GREETING(
        "[\\n\\t]" + alike_pattern(GREETINGS) + ",? [^\\n\\t ,.]+(?: [^\\n\\t ,.]+)?[!.]?(?:, [^\\n\\t]+)?[\\n\\t]");
    static Pattern const TITLE_OF_ONES_OWN(
        "(?:^|[^\\pL])" + alike_pattern(MINE) + "(?:[^\\pL]|$)|我的|マイ|[a-z]{3,}l[ae]rim\\b");
    static Pattern const CELL_FOR_LOGGING_OUT("[\\n\\t]" + alike_pattern(LOG_OUT) + "[\\n\\t]");

    std::string const text = spelled_alike(page.text);
    std::string const title = spelled_alike(page.title);
    Points points = points_of_themes(text::join(std::array {spelled_alike(page.host + page.path), title, text}, "\n"));
    Points const of_footer = points_of_themes(spelled_alike(page.footer));
    points[Money] += of_footer[Money];
    points[Health] += of_footer[Health];
    for (size_t i = 0; i < std::size(SIGNS); ++i)
        points[SIGNS[i].side] += count(patterns[i], page.at(SIGNS[i].place), SIGNS[i].most);
    points[Money] += 2 * BALANCE.found_in(page.text);
    if (is_conversation(page.names)) {
        ++points[Somebody];
        ++points[Messages];
    }
    points[Somebody] += GREETING.found_in("\n" + title + "\n" + text) + TITLE_OF_ONES_OWN.found_in(title)
        + CELL_FOR_LOGGING_OUT.found_in(text);
    return points;
}
} // namespace

bool shows_money_or_health_of_somebody(std::string_view address, std::string_view title, std::string_view text)
{
    constexpr int MOST_FOR_TOPIC = 4;
    constexpr int MOST_FOR_SOMEBODY = 3;
    constexpr int MOST_FOR_WORDS = 6;
    constexpr int ENOUGH = 3;
    Page const page = prepared(address, title, text);
    auto const [money, health, somebody, messages, article, place, everybody] = points_of(page);
    int const topic = std::min(std::max(money, health), MOST_FOR_TOPIC);
    int const own = somebody > 0 ? std::min(somebody + 1, MOST_FOR_SOMEBODY) : 0;
    // People write each other long sentences, too. And whoever pays for tickets and lessons has them in their account.
    int const words = std::min(2 * everybody + (messages > 0 ? 0 : article), MOST_FOR_WORDS);
    int const of_everybody = words + 2 * place;
    return topic > 0 && topic + own + points_for_program(page) - of_everybody >= ENOUGH;
}

} // namespace vembra::rules
