#include "rules/own_affairs.h"

#include "base/pattern.h"
#include "base/text.h"
#include "rules/page_words.h"

#include <algorithm>
#include <array>
#include <set>
#include <unordered_map>

namespace vembra::rules {

namespace {
using namespace page_words;

// What a page is about, whom it is for, and what speaks against that.
enum Side : size_t { Money, Sums, Health, Reader, Patient, Everybody, Business, SIDES };
using Points = std::array<int, SIDES>;

enum class Place { Host, Path, Title, Text, Names }; // names are looked for in the text as it was written

// clang-format off
#define CELL(PATTERN) "(?:^|[\\n\\t])" PATTERN "(?:[\\n\\t]|$)"
#define CURRENCY \
    "(?:r\\$|[€$£¥₹₺₽₴₩₪฿₫₦₱₸₾]|\\b(?:eur|usd|gbp|chf|pln|czk|sek|nok|dkk|isk|huf|ron|bgn|rsd|try|rub|uah|jpy|cny|inr" \
    "|brl|mxn|cad|aud|nzd|sgd|hkd|zar|aed|sar|egp|ils|krw|thb|vnd|idr|myr|php|pkr|kes|ngn|btc|eth|kr|kc|ft|lei|tl|rs|rp" \
    "|rm|ksh|din|kroner|kronor|euros?|dollars?)\\b|zł|лв|руб|грн|ден|元|円|원|درهم|ريال|ریال|جنيه|دينار|تومان|บาท|रु)"
#define NUMBER "(?:\\d{1,3}(?:[., '’٬]\\d{3})+(?:[.,]\\d\\d)?|\\d+(?:[.,]\\d+)?)"
#define AMOUNT "(?:" CURRENCY " ?" NUMBER "|\\b" NUMBER " ?" CURRENCY ")"
#define DECIMALS "(?:\\d{1,3}(?:[., '’٬]\\d{3})+(?:[.,]\\d\\d)?|\\d+[.,]\\d\\d)"
#define DAY \
    "(?:\\d{1,2}[./-]\\d{1,2}\\.?(?:[./-]?\\d{2,4})?|\\d{4}[./-]\\d\\d[./-]\\d\\d|\\d{1,2}\\.? [a-z]{3,9}\\.?(?: \\d{4})?" \
    "|[a-z]{3,9} \\d{1,2}(?:, \\d{4})?|\\d{1,2}月\\d{1,2}日)"
#define YEARS_AGO "(?:19[1-9]\\d|20[01]\\d)"
#define DAY_YEARS_AGO \
    "(?:" YEARS_AGO "(?:[./-] ?|年)\\d{1,2}(?:[./-] ?|月)\\d{1,2}|\\b\\d{1,2}[./-] ?\\d{1,2}[./-] ?" YEARS_AGO "\\b)"
#define BORN \
    "(?:\\bdob\\b|d\\.o\\.b|born\\b|birth|geburt|\\bgeb\\b|\\bne(?:\\(?e\\)?)? le\\b|naissance|nacimiento|nascimento" \
    "|nascita|\\bnat[oa]\\b|geboren|fodt|født|fodd|fodelse|synty|urodz|\\bur\\.|narozen|\\bnar\\b|szulet|\\bszul\\b|naster" \
    "|nascut|dogum|рожден|народжен|г\\.р|γεννησ|rođen|gimimo|dzimsanas|sunni|生年月日|出生|생년월일|الميلاد|לידה|जन्म|เกิด" \
    "|ngay sinh|tanggal lahir|\\*)"
#define AGE \
    "(?:m|f|w|yo|y/o|yrs?(?: old)?|years old|j\\.|jahre|ans|anos|anni|ar|år|vuotta|lat|let|rokov|eves|ani|tahun|tuoi" \
    "|yasında|лет|років|ετων|سنة|ساله|ปี|歳|岁|세)"

struct Sign {
    Side side;
    Place place;
    int from; // found so many times it counts,
    int most; // and at most so many times,
    int each; // so many points
    char const* pattern;
};
constexpr Sign SIGNS[] = {
    {Money, Place::Text, 1, 2, 1, "(?:^|[\\n\\t])(?:" CURRENCY " ?)?[-−–+] ?(?:" AMOUNT "|" DECIMALS ")(?:[\\n\\t]|$)"},
    {Sums, Place::Text, 1, 2, 1, AMOUNT},
    {Money, Place::Text, 2, 1, 1, "\\n" DAY "\\t[^\\n]*\\t[-−–+]? ?" CURRENCY "? ?" NUMBER " ?" CURRENCY "?[\\n\\t]"},

    // A value and the range that it should lie in.
    {Health, Place::Text, 1, 3, 1, "\\d[^\\n\\t]{0,14}[\\n\\t (]+[<>]?\\d+(?:[.,]\\d+)? ?[-–] ?\\d+(?:[.,]\\d+)?(?:[^\\d./-]|$)"},
    {Health, Place::Text, 1, 2, 1,
        "\\b(?:wbc|rbc|hgb|hb|hct|plt|mcv|crp|esr|tsh|ft4|t4|ldl|hdl|alt|ast|ggt|hba1c|egfr|psa|inr|ferritin|feritin\\w*"
        "|creatinine?|kreatinin|gluco?se|glukose|glicemi\\w+|ha?emoglobin|cholesterol|cholesterin|vitamina? d|phq-9|gad-7|bdi|bp"
        "|rr|spo2|bmi|fhr|ahi|leu[ck]o[cz]yt\\w+|trombocyt\\w+)\\b[^\\n\\d]{0,14}\\d"},
    {Health, Place::Text, 1, 2, 1,
        "\\d ?(?:[mµμnp]?mol/l|[mµμnp]g/[dm]?l|g/d?l|[kmµμ]?[iu]?u/m?l|mmhg|ммоль/л|г/л|мкмоль/л|ед/л)(?:[^a-z]|$)"},
    {Health, Place::Text, 1, 2, 1,
        "\\d ?(?:mg|µg|μg|mcg|mikrogram\\w*|microgram\\w*|iu|ie|ui|u|мг|мкг|มก|มิลลิกรัม|ملغ|मिग्रा|毫克|ミリグラム)(?:[^a-z/]|$)"},
    // The ends of a medicine's name tell what it is made of, wherever it is sold.
    {Health, Place::Text, 1, 2, 1,
        "\\b[a-z]{3,}(?:[aeiou]prile?|sartan|olol|dipin|statin|prazol|ill?in|illiin|m[iy]cin|floxacin|oksacin|cyclin|oxetin"
        "|tralin|alopram|azepam|azolam|apin|piprazol|idon|triptan|formin|gliptin|gliflozin|glutid|parin|farin|xaban|t[hiy]+roxin"
        "|isolon|ethason|profen|fenac|conazol|navir|tinib|[xzm]umab|dronat|thiazid|semid|furantoin|denafil|adone|oxycodon|morphin"
        "|antadol|lukast|oterol|asteron|estradiol|etamol|predniso\\w*)(?:e|a|o|um|as|is|i|u|ul|na|ny|y)?\\b"},
    {Health, Place::Text, 1, 2, 1,
        "\\b(?:weight|height|length|gewicht|grosse|poids|taille|peso|altezza|vikt|vægt|vekt|paino|pituus|waga|wzrost|hmotnost"
        "|percentile|perzentile)\\b[^\\n\\d]{0,10}\\d|\\d ?bpm\\b"},
    {Health, Place::Text, 1, 2, 1,
        "\\b[a-z]{3,}(?:itis|itida|algi[ae]s?|ectom[iy]\\w*|ektomi\\w*|[ns]copi[ae]|skopi[ae]?|plegi\\w*|olios[ei]\\w*)\\b"},
    {Health, Place::Names, 1, 1, 1, "\\bD?[A-TV-Z]\\d[0-9A-Z]\\.\\d{1,2}\\b"}, // an illness in all countries

    // Numbers of which only the end is shown to whom they belong.
    {Reader, Place::Text, 1, 1, 2,
        "[*•●∙]{2,}[ -]?(?:[*•●∙]+[ -]?)*\\d|\\d[ -]?[*•●∙]{2,}|\\bx{4,}[ -]?\\d|[*•]\\d{3,4}\\b"
        "|\\b(?:ending|ends|eindigt|endet|terminee?|terminad[oa]|termina|finaliza)(?: in| op| auf| par| en| em| con)? \\d{3,4}\\b"},
    {Reader, Place::Host, 1, 1, 1,
        "(?:^|[.-])(?:my\\w*|me|mein|meine|mijn|min[a-z]?|mon|mes|mi|mis|moj[aei]?|oma\\w*|lk|online|secure|portal|portaal"
        "|eportal|members?|mitglied|clients?|clientes?|kunde\\w*|klient\\w*|ebank\\w*|ibank\\w*|netbank\\w*|direct|konto|accounts?"
        "|wallet|home)[.-]"},
    {Reader, Place::Path, 1, 1, 1, "/(?:my|me|mein|mon|mi|accounts?|konto|konten|cuentas?|conta|conto|comptes?)/"},
    {Reader, Place::Text, 1, 1, 1,
        "\\b(?:owes you|you owe|you told us|your (?:next )?(?:payment|account|claim|results?|loan|balance|period|dose)"
        "|ihre? (?:befund|konto|zahlung|ergebnis|blutwerte)|votre (?:compte|resultat|pret)|su (?:cuenta|resultado))"},
    // Machines of one's own network.
    {Reader, Place::Host, 1, 1, 1,
        "^[^.]+$|\\.(?:local|lan|intern|internal|intra|intranet|corp|home|localdomain|arpa)(?::\\d+)?$|^10\\.[\\d.]+|^192\\.168\\."
        "|^172\\.(?:1[6-9]|2\\d|3[01])\\."},
    {Reader, Place::Names, 1, 1, 1,
        CELL("(?:(?:Mr|Mrs|Ms|MME|Mme|M\\.|Herr|Frau|Pan|Pani|Sr\\.|Sra\\.|Hr\\.|Fru) )?\\p{Lu}\\pL+,? \\p{Lu}\\pL*\\.?"
             "(?:, \\d{1,3}\\b[^\\n\\t]*)?")},

    {Patient, Place::Text, 1, 1, 2, // above a column
        "[\\n\\t](?:patients?|patient(?:in|en)|pasient(?:er)?|pacien\\w*|pazient\\w*|patsien\\w*|potila\\w*|beteg\\w*|hasta|residents?"
        "|bewohner|пациенты?|пацієнти?|ασθενης|患者|病人|환자|المريض|מטופל|मरीज|ผู้ป่วย|benh nhan)\\t"},
    {Patient, Place::Names, 1, 1, 2,
        "\\b(?:Client|Clienta|Klient|Klientin|Patient|Patientin|Patiente|Paciente|Paziente|Pacjent|Pacjentka)[: ]+"
        "(?:\\p{Lu}\\pL*[., ]+)?\\p{Lu}\\pL+[,.\\n\\t]"},
    {Patient, Place::Names, 1, 1, 2, "\\p{Lu}\\pL+,? \\p{Lu}\\pL+[, ]+[*(]?" DAY_YEARS_AGO},
    {Patient, Place::Text, 1, 1, 4, BORN "(?:[^\\n\\d]{0,12}" DAY_YEARS_AGO "|[^\\n\\d]{0,2}" YEARS_AGO "\\b)"},
    {Patient, Place::Names, 2, 1, 2, "\\n\\d?\\d[:.]\\d\\d[\\t ]+\\p{Lu}\\pL+\\.?,? \\p{Lu}"}, // who comes when
    {Patient, Place::Names, 2, 1, 2, "\\b(?:Mr|Mrs|Ms|Miss|Mme|Hr|Fr|Herr|Frau|Fam|Dhr|Mw|Fru|Sr|Sra|Pan|Pani)\\.? \\p{Lu}"},
    {Patient, Place::Text, 2, 1, 2, "\\t" DAY_YEARS_AGO},
    {Patient, Place::Names, 2, 1, 2, CELL("\\p{Lu}[\\pL'-]+, \\p{Lu}[\\pL'.-]*") "|[\\n\\t ]\\p{Lu}\\pL+\\.? \\p{Lu}\\.[:,\\n\\t]"},
    {Patient, Place::Text, 1, 1, 1, "\\b(?:1[01]\\d|\\d{1,2}) ?" AGE "(?:[^a-zа-я]|$)"},
    {Patient, Place::Text, 1, 1, 2,
        "\\b(?:woman|man|male|female|weiblich|mannlich|feminina|femenino|masculino|mulher|homem|frau|mann|herr|femme|homme|mujer|hombre|varon|donna|uomo|vrouw|kvinde|mand|kvinne|kvinna"
        "|nainen|mies|kobieta|zena|muz|ferfi|femeie|barbat|kadın|erkek)[, ]+\\d{1,3}\\b|(?:мужчина|женщина|жінка|чоловік)[, ]+\\d"
        "|, \\d{1,3} (?:months|monate|mois|meses|mesi|maanden|måneder|manader|kuukautta|miesiec|mesicu|honap|luni|ay)\\b"
        "|\\b(?:she/her|he/him|they/them)\\b"
        "|(?:^|[\\n\\t ])(?:age|alter|edad|eta|idade|umur|usia|alder|leeftijd|ika|vanus|wiek|vek|kor|varsta|yas|возраст|вік|ηλικια"
        "|العمر|سن|גיל|उम्र|อายุ|tuoi|年齢|年龄|나이) ?[:：]? ?\\d{1,3}\\b"},
    {Patient, Place::Path, 1, 1, 2,
        "/(?:patients?|pazient\\w*|pacient\\w*|patienten?|charts?|encounters?|mrn|clients?|residents?|emr|ehr|his|dossiers?|journal"
        "|cases?|visits?)(?:[/_.?=]|$)"},

    {Everybody, Place::Path, 1, 1, 3,
        "/(?:wiki|news|articles?|blog|a|t|forum|questions|stati|local|ratgeber|20\\d\\d/\\d+|doc|learn|courses?|recipes?"
        "|kategori\\w+|category|products?|shop|quote|jobs?)/|/(?:pricing|cennik|preise|tarif\\w*|karte|menu)(?:$|[/?])"},
    {Everybody, Place::Path, 1, 1, 3,
        "/(?:browse|issues?|pull|blob|tree|docs?|projects?|boards?|b|d|releases?|merge_requests|commit|document|spreadsheets)/"
        "|#inbox|/inbox\\b"},
    {Everybody, Place::Text, 1, 1, 3, R"(\n[{}\[\]]+[,;]?\n|"[a-z_]+": |\(\);)"}, // source text
    {Everybody, Place::Host, 1, 1, 1, "^www\\."},
    {Everybody, Place::Text, 1, 2, 1, "[^\\n\\t]{12,}[?？]\\n"}, // headlines
    {Everybody, Place::Names, 1, 1, 2,
        "\\n(?:By|Von|Par|Por|Di|Door|Av|Af|Text:|Foto:|Photo:|Autor:|Автор:?) \\p{Lu}\\pL+ \\p{Lu}\\pL+\\n"},
    {Everybody, Place::Names, 3, 1, 3, "\\b[A-TV-Z]\\d\\d\\.\\d\\b"}, // a list of illnesses
    {Everybody, Place::Text, 1, 4, 2, // sentences
        "\\n(?:[^\\n\\t ]+ ){11,}[^\\n\\t ]+[.!?»\"”।]\\n|\\n[^\\n\\t]{25,}(?:。|다\\.)\\n"},

    // Whose books they are stands in front.
    {Business, Place::Title, 1, 1, 3,
        "\\b(?:gmbh|ltd|llc|inc|sarl|sas|srl|bv|b\\.v\\.|as|a/s|aps|oy|ab|s\\.r\\.o|a\\.s\\.|sp\\. z o\\.o|kft|d\\.o\\.o)\\.?(?: [-–—|]|$)"
        "|(?:ооо|тов|株式会社|有限公司)(?: [-–—|]|$)"},
};
// clang-format on

struct Theme {
    Side side;
    std::string_view words;
    int most; // different words that count, each
    int each; // so many points
};
constexpr Theme THEMES[] = {
    {Money, MONEY_OF_PEOPLE, 2, 1},
    {Money, MOVING_MONEY, 1, 1},
    {Money, EVERYDAY_BOOKINGS, 1, 1},
    {Health, PATIENTS, 1, 1},
    {Health, FINDINGS, 1, 1},
    {Health, MEDICINES, 1, 1},
    {Health, CARE, 1, 1},
    {Health, APPOINTMENTS, 1, 1},
    {Health, ILLNESSES, 2, 1},
    {Health, COMPLAINTS, 2, 1},
    {Everybody, PUBLIC_TALK, 1, 2},
    {Everybody, LESSONS, 1, 3},
    {Everybody, WORK_ON_PROGRAMS, 2, 3},
    {Business, BUSINESS, 2, 3},
    {Everybody, SHOPS, 1, 3},
};

// Words of all themes, each to be found at the places where one can begin.
class Themes {
public:
    Themes()
    {
        for (size_t theme = 0; theme < std::size(THEMES); ++theme) {
            for (std::string_view const written : text::split(THEMES[theme].words, "|")) {
                std::string word = text::folded(written);
                bool const ends_there = word.ends_with('_');
                if (ends_there)
                    word.pop_back();
                std::string const beginning = word.substr(0, BEGINNING);
                m_words[beginning].push_back({std::move(word), ends_there, theme});
            }
        }
    }

    Points points_of(std::string_view folded) const
    {
        std::array<std::set<std::string_view>, std::size(THEMES)> found;
        bool is_within_word = false;
        for (auto const& [character, at, length] : text::characters(folded)) {
            bool const begins = !is_within_word || character >= FIRST_JOINED;
            is_within_word = text::is_letter_or_number(character);
            auto const words = begins ? m_words.find(std::string(folded.substr(at, BEGINNING))) : m_words.end();
            if (words == m_words.end())
                continue;
            for (Word const& word : words->second) {
                if (folded.substr(at).starts_with(word.text)
                    && (!word.ends_there || !continues(folded, at + word.text.size())))
                    found[word.theme].insert(word.text);
            }
        }
        Points points {};
        for (size_t theme = 0; theme < std::size(THEMES); ++theme)
            points[THEMES[theme].side] += THEMES[theme].each * std::min(THEMES[theme].most, int(found[theme].size()));
        return points;
    }

private:
    static constexpr size_t BEGINNING = 2; // bytes
    static constexpr char32_t FIRST_JOINED = 0x590; // from here on, scripts join words or put small ones before others
    struct Word {
        std::string text;
        bool ends_there;
        size_t theme;
    };
    static bool continues(std::string_view text, size_t at)
    {
        return at < text.size() && text::is_letter(text::character_at(text, at).value);
    }
    std::unordered_map<std::string, std::vector<Word>> m_words;
};

// Patterns are in the form of the texts that they are for.
std::string folded_pattern(std::string_view list)
{
    return "(?:" + text::folded(list) + ")";
}

struct Page {
    std::string host;
    std::string path;
    std::string title;
    std::string text; // as all but the names in lower case and without accents
    std::string names;

    std::string const& at(Place place) const
    {
        switch (place) {
        case Place::Host:
            return host;
        case Place::Path:
            return path;
        case Place::Title:
            return title;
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

Page prepared(std::string_view address, std::string_view title, std::string_view text)
{
    size_t const scheme = address.find("://");
    std::string_view const rest = address.substr(scheme == address.npos ? 0 : scheme + 3);
    size_t const host_end = std::min(rest.find_first_of("/?#"), rest.size());
    std::string names = cells_apart(text);
    return {.host = text::folded(rest.substr(0, host_end)),
        .path = text::folded(rest.substr(host_end)),
        .title = text::folded(text::collapse_white_space(title)),
        .text = text::folded(names),
        .names = std::move(names)};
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

std::set<std::string, std::less<>> folded_list(std::string_view words)
{
    std::set<std::string, std::less<>> list;
    for (std::string_view const word : text::split(words, "|"))
        list.insert(text::folded(word));
    return list;
}

bool has_cell_of(std::set<std::string, std::less<>> const& list, std::string_view text)
{
    return std::ranges::any_of(text::runs_of(text, [](char32_t c) { return c != U'\n' && c != U'\t'; }),
        [&](std::string_view cell) { return list.contains(cell); });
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
        "[\\n\\t]" + folded_pattern(GREETINGS) + ",? [^\\n\\t ,.]+(?: [^\\n\\t ,.]+)?[!.]?(?:, [^\\n\\t]+)?[\\n\\t]");
    static Pattern const TITLE_OF_ONES_OWN(
        "(?:^|[^\\pL])" + folded_pattern(MINE) + "(?:[^\\pL]|$)|我的|マイ|[a-z]{3,}l[ae]r[iı]m\\b");
    static Pattern const LABELLED("[\\n\\t.]" + folded_pattern(LABELS_OF_PERSONS) + " ?[:：] ?[^\\n\\t]");
    static Themes const themes;
    static auto const log_out = folded_list(LOG_OUT);
    static auto const log_in = folded_list(LOG_IN);

    Points points = themes.points_of(page.path + "\n" + page.title + "\n" + page.text);
    for (size_t i = 0; i < std::size(SIGNS); ++i) {
        Sign const& sign = SIGNS[i];
        int const found = count(patterns[i], page.at(sign.place), sign.from + sign.most - 1);
        points[sign.side] += sign.each * std::max(0, found - sign.from + 1);
    }
    points[Money] += 3 * BALANCE.found_in(page.text);
    points[Reader] += 2 * GREETING.found_in(page.text) + TITLE_OF_ONES_OWN.found_in(page.title);
    points[Reader] += 2 * has_cell_of(log_out, page.text);
    points[Everybody] += 2 * has_cell_of(log_in, page.text);
    points[Patient] += 2 * LABELLED.found_in(page.text);
    return points;
}
} // namespace

bool shows_money_or_health_of_somebody(std::string_view address, std::string_view title, std::string_view text)
{
    constexpr int MOST_FOR_ONE = 5;
    constexpr int ENOUGH = 4;
    auto const [money, sums, health, reader, patient, everybody, business] = points_of(prepared(address, title, text));
    int const of_reader = std::min(reader, MOST_FOR_ONE);
    int const of_one = std::min(reader + patient, MOST_FOR_ONE);
    int const bills = money + sums + (reader > 1 && sums > 0 ? health : 0); // also those of a doctor

    // Amounts alone are about anything, unless the page is clearly somebody's own. Without a reader it takes what only
    // accounts have.
    bool const is_own = reader >= 4;
    bool const is_account = is_own ? bills > 0 : bills >= 2 && bills > sums;
    bool const tells_money = is_account && (reader > 0 || (money >= 3 && everybody <= 1))
        && of_reader + bills - everybody - business >= ENOUGH;
    bool const tells_health = health >= (reader >= 3 || patient >= 4 ? 1 : 2)
        && (of_one > 0 || (everybody == 0 && health >= 5)) && of_one + health - everybody >= ENOUGH;
    return tells_money || tells_health;
}

} // namespace vembra::rules
