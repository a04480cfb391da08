#include "llm/answer/key_sentence.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "llm/answer/passage_layout.h"
#include "rag/query/own_work.h"
#include "rag/query/phrases.h"
#include "rag/query/task_classifier.h"
#include "rag/rank/judge.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

using storage::QuestionWord;
using Phrases = std::span<std::string_view const>;

struct KeySentences::Asked {
    Phrases cues; // in the question
    Pattern const* fits; // in a sentence that tells it
    Pattern const* may_fit = nullptr; // "I still owe him 250"
};

namespace {
constexpr std::string_view TIME_CUES[] = {"when", "date", "deadline", "due", "until", "expire", "expires", "what time",
    "what day", "which day", "how old", "wann", "wie alt", "datum", "frist", "bis", "quand", "cuando", "cuándo"};
constexpr std::string_view MONEY_CUES[] = {"how much", "cost", "costs", "price", "prices", "fee", "total", "amount",
    "expensive", "summe", "betrag", "kostet", "kosten", "preis", "teuer", "wie viel", "wieviel", "combien", "coûte",
    "prix", "cuánto", "cuesta", "precio"};
constexpr std::string_view NUMBER_CUES[] = {"how many", "how long", "how deep", "how far", "how big", "how high",
    "how tall", "how wide", "how large", "how often", "how fast", "how heavy", "period", "wie viele", "wie lange",
    "wie hoch", "wie groß", "wie tief"};
constexpr std::string_view PHONE_CUES[] = {"phone", "phone number", "telephone", "telefon", "telefonnummer"};
// What more than one sentence answers.
constexpr std::string_view PROCEDURES[] = {
    "how do i", "how do we", "how do you", "how can i", "how can we", "how to", "wie kann ich", "wie macht man"};
constexpr std::string_view WHOLE_DOCUMENTS[] = {"show me", "explain", "email from", "mail from", "email about",
    "mail about", "where did i save", "where did i put"};
constexpr std::string_view PLACES[] = {"where is", "where are", "where's", "wheres", "where can i find"};
constexpr std::string_view FILES[] = {"file", "document", "pdf", "letter", "mail", "email", "notes", "contract",
    "agreement", "policy", "invoice", "offer", "report", "spreadsheet", "presentation", "picture", "photo", "script"};
constexpr std::string_view PERSONS[] = {"who is", "who was", "who's", "whos", "wer ist", "qui est", "quien es"};
constexpr std::string_view LISTS[] = {"list the", "list all", "list my", "list every", "which files", "which documents",
    "which notes", "which mails", "which emails", "what files", "what documents", "welche dateien", "welche dokumente"};

Pattern const TIME(R"((?i)\b\d{1,2}[:.]\d\d\b|\b\d{1,2}\. ?\d{1,2}\.|\b(1\d|20)\d\d\b|\d ?(uhr|o'clock|am|pm)\b|)"
                   R"(\b(mon|tues|wednes|thurs|fri|satur|sun)day|\b(mon|diens|donners|frei|sams|sonn)tag|\bmittwoch|)"
                   R"(\b(january|february|april|june|july|august|september|october|november|december|)"
                   R"(januar|jänner|februar|märz|mai|juni|juli|oktober|dezember|janvier|février|mars|avril|juin|)"
                   R"(juillet|août|octobre|novembre|décembre|enero|febrero|marzo|abril|junio|julio|agosto|)"
                   R"(septiembre|octubre|noviembre|diciembre)\b|\b\d{1,2}(st|nd|rd|th)?\.? (of )?(march|may)\b|)"
                   R"(\b(?-i:March|May)\b|\bon the (first|last|\d{1,2}(st|nd|rd|th))\b|)"
                   R"(\b(today|tomorrow|yesterday|tonight|heute|morgen|gestern)\b)");
Pattern const MONEY(R"((?i)[$€£¥] ?\d|\d[ \x{a0}]?(€|\$|£|¥|euro|eur\b|dollar|usd\b|pound|gbp\b|franc|chf\b|franken|)"
                    R"(cent|crown|krone|zł|pln\b|yen\b|rupee|k\b)|\d[.,]\d\d\b)");
Pattern const NUMBER(R"((?i)\d|\b(two|three|four|five|six|seven|eight|nine|ten|twelve|zwei|drei|vier|fünf|sechs|acht|)"
                     R"(zehn|zwölf|every|daily|weekly|monthly|yearly|jeden|täglich)\b)");
Pattern const PHONE(R"(\d[\d ()/-]{5,}\d)");

// The lines above a letter tell about it and not what it says.
bool is_mail_header(std::string_view line)
{
    constexpr std::string_view NAMES[] = {"Subject:", "From:", "To:", "Cc:", "Date:", "Sent:"};
    return text::starts_with_any(line, NAMES);
}

// "- [ ] Call Ann" and "3. Call Ann" say the same as "Call Ann".
std::string_view without_list_mark(std::string_view line)
{
    static Pattern const MARK(R"(^([-*•]|\d{1,2}[.)])\s+(\[[ xX]\]\s+)?)");
    auto const mark = MARK.find(line);
    return mark ? line.substr(mark->end(line)) : line;
}

// A decision reads "**Its title**: what was decided".
std::string_view without_name(std::string_view sentence, std::string_view title)
{
    constexpr std::string_view BEHIND_NAME = "**: ";
    size_t const end = sentence.starts_with("**") ? sentence.find(BEHIND_NAME) : sentence.npos;
    bool const is_named = end != sentence.npos && title.ends_with(sentence.substr(2, end - 2));
    return is_named ? sentence.substr(end + BEHIND_NAME.size()) : sentence;
}

std::string names_of(records::ChatCitation const& document)
{
    return fmt::format("{}\n{}", document.title, text::file_name(document.file_path_or_url));
}

// What a row of a table is about stands over its columns.
std::string_view columns_of(records::ChatCitation const& document)
{
    constexpr std::string_view TABLES[] = {"csv", "xlsx"};
    std::string_view const text = document.snippet;
    return is_one_of(text::ascii_lower(document.source_kind), TABLES) ? text.substr(0, text.find('\n')) : "";
}

bool is_quotable(std::string_view sentence, records::ChatCitation const& document)
{
    constexpr size_t LONGEST = 300;
    return text::char_len(sentence) <= LONGEST && !sentence.starts_with("**")
        && !text::contains(sentence, "[REDACTED_UNTRUSTED")
        && !(text::equals_ignoring_ascii_case(document.source_kind, "email") && is_mail_header(sentence));
}

bool takes_more_than_sentence(std::string_view question)
{
    using enum rag::AnswerFormat;
    rag::TaskClassification const task = rag::classify_task_archetype(question);
    return task.archetype == rag::TaskArchetype::Comparison || task.format == MarkdownTable || task.format == BulletList
        || rag::asks_for_own_time(question) || rag::contains_any_phrase_bounded(question, PROCEDURES)
        || rag::contains_any_phrase_bounded(question, WHOLE_DOCUMENTS);
}
} // namespace

KeySentences::KeySentences(std::string_view question, storage::QuestionWords words)
    : m_words(std::move(words))
    , m_is_told(m_words.size())
    , m_lists(rag::contains_any_phrase_bounded(question, LISTS))
    , m_asks_for_file(
          !rag::contains_any_phrase_bounded(question, PLACES) || rag::contains_any_phrase_bounded(question, FILES))
    , m_needs_more(m_lists || (m_asks_for_file && rag::contains_any_phrase_bounded(question, PLACES))
          || takes_more_than_sentence(question))
    , m_asks_for_person(rag::contains_any_phrase_bounded(question, PERSONS))
{
    static Asked const ASKED[] = {
        {PHONE_CUES, &PHONE}, {NUMBER_CUES, &NUMBER}, {MONEY_CUES, &MONEY, &NUMBER}, {TIME_CUES, &TIME}};
    for (Asked const& asked : ASKED) {
        for (std::string_view cue : asked.cues) {
            if (m_asked && m_asked != &asked)
                break;
            if (!rag::contains_phrase_bounded(question, cue))
                continue;
            m_asked = &asked;
            std::vector<std::string_view> const told = text::words(cue);
            for (size_t i = 0; i < m_words.size(); ++i)
                m_is_told[i] = m_is_told[i] || is_one_of(m_words[i].written, told);
        }
    }
    for (QuestionWord const& word : m_words)
        m_weight += word.weight;
}

// A heading "Garden Kowalski" answers nobody who typed "kowalski garden".
bool KeySentences::says_more_than_question(std::string_view sentence) const
{
    if (text::contains(".!", sentence.back()))
        return true;
    constexpr size_t LONGEST_LITTLE_WORD = 3;
    return std::ranges::any_of(text::alphanumeric_runs(sentence), [&](std::string_view word) {
        bool const tells =
            text::char_len(word) > LONGEST_LITTLE_WORD || std::ranges::any_of(word, text::is_ascii_digit);
        return tells && find_words(m_words, word).empty();
    });
}

double KeySentences::rate(std::string_view sentence, std::vector<double> const& held_around) const
{
    constexpr double LIKE_ASKED = 0.7;
    constexpr double OTHER_THAN_ASKED = 0.5;
    constexpr double TOLD = 0.9; // "Total: 70 euros" fits a question for the total better than another amount
    constexpr double QUESTION = 0.5;
    constexpr double FRAGMENT = 0.9; // a heading, a line of a list
    double const fit = !m_asked || m_asked->fits->found_in(sentence) ? 1
        : m_asked->may_fit && m_asked->may_fit->found_in(sentence)   ? LIKE_ASKED
                                                                     : OTHER_THAN_ASKED;
    bool const fits = fit == 1;
    std::vector<double> held = held_around;
    size_t own = 0;
    for (storage::WordPlace const& place : find_words(m_words, sentence)) {
        held[place.word] = 1;
        ++own;
    }
    double weight = 0;
    for (size_t i = 0; i < held.size(); ++i)
        weight += m_words[i].weight * (m_is_told[i] && fits ? std::max(TOLD, held[i]) : held[i]);
    if (own == 0 && !(m_asked && fits) && !m_asks_for_person)
        return 0;
    return weight * fit * (sentence.ends_with('?') ? QUESTION : text::contains(".!", sentence.back()) ? 1 : FRAGMENT);
}

std::string KeySentences::answer_in(Citations const& documents) const
{
    constexpr double LEAST_SHARE = 0.55; // of the question; one that tells something else than was asked has half
    if (m_needs_more || documents.empty() || rag::is_foreign(*documents.front()))
        return "";
    // Where a later passage has a better sentence than the first, neither can be trusted.
    std::string best = best_of(documents, LEAST_SHARE);
    return best == best_of({documents.front()}, LEAST_SHARE) ? best : "";
}

std::string KeySentences::best_of(Citations const& documents, double least_share) const
{
    // What the title names needn't be said again, and a document with a person's name tells who that is.
    double const AROUND = m_asks_for_person ? 1 : 0.6;
    std::string best;
    double most = 0;
    for (records::ChatCitation const* document : documents) {
        // A window says nothing in sentences, and what was written about a document repeats those of the document.
        if (is_activity(*document) || is_overview(*document))
            continue;
        std::vector<double> around(m_words.size());
        std::string const names = fmt::format("{}\n{}", names_of(*document), columns_of(*document));
        for (storage::WordPlace const& place : find_words(m_words, names))
            around[place.word] = AROUND;
        for (std::string const& written : sentences_with_layout(document->snippet)) {
            std::string_view const sentence = without_list_mark(written);
            std::string_view const said = without_name(sentence, document->title);
            if (text::contains(names, said) || !is_quotable(said, *document))
                continue;
            double const rating = rate(sentence, around);
            if (rating > most && rating >= least_share * m_weight && says_more_than_question(sentence)) {
                best = said;
                most = rating;
            }
        }
    }
    return best;
}

double KeySentences::share_in(std::string_view text) const
{
    std::vector<bool> held(m_words.size());
    for (storage::WordPlace const& place : find_words(m_words, text))
        held[place.word] = true;
    double weight = 0;
    for (size_t i = 0; i < held.size(); ++i)
        weight += held[i] ? m_words[i].weight : 0;
    return m_weight > 0 ? weight / m_weight : 1;
}

bool KeySentences::name(records::ChatCitation const& document) const
{
    constexpr double ALL = 0.99;
    return !m_words.empty() && share_in(names_of(document)) > ALL;
}

bool KeySentences::asks_for_file(Citations const& documents) const
{
    return m_asks_for_file || std::ranges::any_of(documents, [&](auto const* document) { return name(*document); });
}

double KeySentences::share_of(records::ChatCitation const& document) const
{
    return share_in(names_of(document) + "\n" + document.snippet);
}

} // namespace vembra::llm
