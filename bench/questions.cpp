// How often what a person or an assistant gets first, among three and among eight passages answers a question, how
// often a question that nothing answers gets an honest no, and how often the one sentence that is shown in place of
// passages is the right one. One table for each set of questions:
//
//     documents    those of bench/questions/questions.txt, over some two hundred documents of Debian packages
//     faqs         the headings of FAQs, whose answers stand among all of those. Nobody wrote them for this, so look at
//                  them to confirm, and never to tune.
//     faqs unread  half of them before their answers are there. Other answers come near, and some of them do answer.
//     life         somebody's two weeks of work, mail, notes and decisions, with questions of a person who has half
//                  forgotten them. Written without knowing this program, as on the last day of 2026: look at it last,
//                  and never tune to it.
//     shopkeeper   another such life, for which the same holds
//     engineer     and
//     student      two more, to try things out with
//
// Each is asked by words alone and with models: those in VEMBRA_MODELS_DIR, or else a trial one that only finds.
//
// Give it words, and only questions that contain one of them are asked, with what was found for each.
#include "base/text.h"
#include "ingestor/ingestor.h"
#include "llm/answer/key_sentence.h"
#include "places.h"
#include "rag/find_passages.h"
#include "storage/activity/sessions.h"
#include "storage/knowledge/decisions.h"
#include "support/embedding_model.h"
#include "support/temporary_storage.h"
#include "vector/cross_encoder.h"
#include "vector/local_embedding_engine.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>

using namespace vembra;
using records::ChatCitation;

namespace {
constexpr std::array<size_t, 3> COUNTED = {1, 3, 8};

struct Question {
    std::string text;
    std::vector<std::vector<std::string>> places; // one of each list must be there
    std::string path; // or any passage of this file
    bool has_answer() const { return !places.empty() || !path.empty(); }
};

// Only letters and numbers count, because each reader lays out a text in its own way.
std::string bare(std::string_view text)
{
    return " " + text::join(text::alphanumeric_runs(text::lower(text)), " ") + " ";
}

std::vector<Question> read_questions()
{
    std::vector<Question> questions;
    std::ifstream file(VEMBRA_SOURCE_DIR "/bench/questions/questions.txt");
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("> ") && line != "> nothing") {
            for (std::string_view part : text::split(std::string_view(line).substr(2), "&&")) {
                auto& places = questions.back().places.emplace_back();
                for (std::string_view place : text::split(part, "||"))
                    places.push_back(bare(place));
            }
        } else if (!line.empty() && !text::contains("#>=", line[0])) {
            questions.push_back({.text = line});
        }
    }
    return questions;
}

std::string folder_of(std::string_view person)
{
    return fmt::format("{}/bench/questions/{}", VEMBRA_SOURCE_DIR, person);
}

// The fields of each line.
std::vector<std::vector<std::string>> read_table(std::string_view person, std::string_view name)
{
    std::vector<std::vector<std::string>> rows;
    std::ifstream file(fmt::format("{}/{}.tsv", folder_of(person), name));
    for (std::string line; std::getline(file, line);) {
        auto& row = rows.emplace_back();
        for (std::string_view field : text::split(line, "\t"))
            row.emplace_back(field);
    }
    return rows;
}

int64_t days_ago(std::string_view days)
{
    return TimeZone::local().start_of_day(now_ms(), -text::number<int>(days).value_or(0));
}

// Its days count back from today, because people ask about yesterday.
void live_through_two_weeks(storage::Storage& memory, std::string_view person)
{
    for (auto const& row : read_table(person, "sessions")) {
        records::ActivitySession session {.id = fmt::format("{} {}", row.at(0), row.at(1)),
            .vault_id = "personal",
            .app_name = row.at(3),
            .window_title = row.at(4)};
        if (row.size() > 5 && !row[5].empty())
            session.project_name = row[5];
        if (row.size() > 6 && !row[6].empty())
            session.file_path = fmt::format("{}/documents/{}", folder_of(person), row[6]);
        int64_t const hour = text::number<int>(row[1].substr(0, 2)).value_or(0);
        int64_t const minute = text::number<int>(row[1].substr(3)).value_or(0);
        session.start_time = days_ago(row[0]) + hour * HOUR_MS + minute * MINUTE_MS;
        session.duration_seconds = text::number<int>(row[2]).value_or(0) * 60;
        session.end_time = session.start_time + session.duration_seconds * SECOND_MS;
        if (auto const saved = storage::save_activity_session(memory, session); !saved)
            fmt::print("{}: {}\n", session.id, saved.error().message);
    }
    for (auto const& row : read_table(person, "decisions")) {
        records::DecisionOrNote const decision {.id = row.at(2),
            .project_name = row.at(1),
            .title = row.at(2),
            .content = row.at(3),
            .created_at = days_ago(row.at(0))};
        if (auto const saved = storage::save_decision_or_note(memory, decision); !saved)
            fmt::print("{}: {}\n", decision.title, saved.error().message);
    }
}

std::vector<Question> questions_of(std::string_view person)
{
    std::vector<Question> questions;
    for (auto const& row : read_table(person, "questions")) {
        Question question {.text = row.at(0)};
        if (row.at(1) != "-") {
            auto& places = question.places.emplace_back();
            for (std::string_view place : text::split(row[1], " | "))
                places.push_back(bare(place));
        }
        questions.push_back(std::move(question));
    }
    return questions;
}

// The lines that a script of bench/questions prints about files in the build folder; none when it can't get them.
std::vector<std::string> output_lines(std::string_view script)
{
    std::string const output = test::output_of(
        fmt::format("{0}/bench/questions/{1} {2}/../questions", VEMBRA_SOURCE_DIR, script, VEMBRA_BIN_DIR));
    std::vector<std::string> lines;
    if (!output.ends_with("\nexit 0")) {
        fmt::print("{} failed: {}\n", script, output.substr(output.size() - std::min<size_t>(output.size(), 300)));
        return lines;
    }
    for (std::string_view line : text::lines(output)) {
        if (line.starts_with('/'))
            lines.emplace_back(line);
    }
    return lines;
}

// What other documents say is no answer about the one that the question names.
bool is_of_named_document(ChatCitation const& passage, std::string_view question)
{
    std::string_view const file = text::file_name(passage.file_path_or_url);
    return std::ranges::all_of(text::words(question), [&](std::string_view word) {
        return !text::trim_chars(word, "?:,").ends_with(".html") || text::trim_chars(word, "?:,") == file;
    });
}

bool says_answer(std::string const& bare_text, Question const& question)
{
    return std::ranges::all_of(question.places, [&](std::vector<std::string> const& places) {
        return std::ranges::any_of(places, [&](std::string const& place) { return text::contains(bare_text, place); });
    });
}

bool is_answered(Question const& question, std::span<ChatCitation const> passages)
{
    if (!question.path.empty())
        return std::ranges::find(passages, question.path, &ChatCitation::file_path_or_url) != passages.end();
    std::string found;
    for (ChatCitation const& passage : passages)
        found += is_of_named_document(passage, question.text) ? bare(passage.snippet) : "";
    return says_answer(found, question);
}

// The environment is asked before a temporary home hides it.
vector::EmbeddingOptions const& models()
{
    static vector::EmbeddingOptions const options = [] {
        bool const has_own = std::getenv("VEMBRA_MODELS_DIR");
        vector::EmbeddingOptions chosen = vector::EmbeddingOptions::from_environment();
        if (!has_own)
            chosen.models_folder = test::trial_models();
        return chosen;
    }();
    return options;
}

class Measurement {
public:
    explicit Measurement(std::span<char*> words)
        : m_words(words.begin(), words.end())
    {
    }

    void store(std::vector<std::string> const& paths)
    {
        auto const start = std::chrono::steady_clock::now();
        ingestor::Ingestor ingestor(m_memory.shared(), "dev_bench", m_embedder);
        size_t stored = 0;
        for (std::string const& path : paths) {
            auto const document = ingestor.ingest_document({.path = path, .now_ms = now_ms()});
            stored += document && *document;
        }
        fmt::print("{} of {} documents stored in {:.1f} s\n", stored, paths.size(),
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }

    storage::Storage& memory() { return *m_memory; }

    void ask(std::string_view table, std::vector<Question> const& questions)
    {
        for (bool const with_models : {false, true}) {
            Score score;
            for (Question const& question : questions) {
                if (!is_wanted(question))
                    continue;
                auto const result = rag::decompose_query({.storage = *m_memory,
                                                             .embedder = with_models ? m_embedder.get() : nullptr,
                                                             .reranker = with_models ? &m_judge : nullptr},
                    question.text, {}, nullptr, COUNTED.back());
                size_t const place = score.count(question, result);
                if (!m_words.empty())
                    show(question, result, place);
            }
            score.print(table, with_models ? "with models" : "by words alone");
        }
    }

private:
    struct Score {
        std::array<size_t, COUNTED.size()> right {};
        size_t answerable = 0;
        size_t wrongly_refused = 0;
        size_t unanswerable = 0;
        size_t refused = 0;
        size_t sentences = 0;
        size_t right_sentences = 0;

        // The first of the counted places that holds an answer, or their number.
        size_t count(Question const& question, rag::RetrievalResult const& result)
        {
            bool const refuses = result.stats.crag_verdict != "Correct" && result.stats.crag_verdict != "Ambiguous";
            if (!question.has_answer()) {
                ++unanswerable;
                refused += refuses;
                return COUNTED.size();
            }
            ++answerable;
            wrongly_refused += refuses;
            if (!refuses && !question.places.empty())
                count_sentence(question, result);
            size_t first = COUNTED.size();
            for (size_t i = COUNTED.size(); i-- > 0;) {
                std::span const passages = result.passages;
                if (!is_answered(question, passages.first(std::min(passages.size(), COUNTED[i]))))
                    break;
                ++right[i];
                first = i;
            }
            return first;
        }

        // An answer without a model begins with one, if a single one answers.
        void count_sentence(Question const& question, rag::RetrievalResult const& result)
        {
            llm::Citations found;
            for (ChatCitation const& passage : result.passages)
                found.push_back(&passage);
            std::string const sentence = llm::KeySentences(question.text, result.words).answer_in(found);
            if (sentence.empty())
                return;
            ++sentences;
            right_sentences += says_answer(bare(sentence), question);
        }

        void print(std::string_view table, std::string_view way) const
        {
            fmt::print("{:<13}{:<17}", table, way);
            for (size_t i = 0; answerable > 0 && i < COUNTED.size(); ++i)
                fmt::print("{}: {:.0f} %   ", COUNTED[i], 100.0 * double(right[i]) / double(answerable));
            if (answerable > 0)
                fmt::print("of {}, refused {}   ", answerable, wrongly_refused);
            if (unanswerable > 0)
                fmt::print("honest no: {} of {}", refused, unanswerable);
            if (sentences > 0)
                fmt::print("   sentence: {} of {} right", right_sentences, sentences);
            fmt::print("\n");
        }
    };

    bool is_wanted(Question const& question) const
    {
        return m_words.empty() || std::ranges::any_of(m_words, [&](std::string const& word) {
            return text::contains_ignoring_ascii_case(question.text, word);
        });
    }

    static void show(Question const& question, rag::RetrievalResult const& result, size_t place)
    {
        fmt::print("\n{} {} [{} {}%]\n", question.has_answer() ? std::string(1, "138-"[place]) : "no", question.text,
            result.stats.crag_verdict.value_or("?"), result.stats.confidence_percent.value_or(0));
        for (ChatCitation const& passage :
            std::span(result.passages).first(std::min<size_t>(result.passages.size(), 3)))
            fmt::print("   {} {:.3f} {} · {} · {}: {}\n", passage.citation_index, passage.score, passage.source_kind,
                passage.title, passage.locator_label.value_or("-"),
                text::first_chars(text::collapse_white_space(passage.snippet), 160));
    }

    std::vector<std::string> m_words;
    std::shared_ptr<vector::LocalEmbeddingEngine> m_embedder =
        std::make_shared<vector::LocalEmbeddingEngine>(models(), nullptr);
    vector::CrossEncoder m_judge {models().models_folder};
    test::TemporaryStorage m_memory;
};
} // namespace

int main(int count, char** words)
{
    Measurement measurement(std::span(words, size_t(count)).subspan(1));
    measurement.store(output_lines("collect"));
    measurement.ask("documents", read_questions());

    std::array<std::vector<std::string>, 2> answers;
    std::vector<Question> questions;
    std::vector<Question> too_early;
    for (std::string_view line : output_lines("faqs")) {
        size_t const tab = line.find('\t');
        std::string const answer(line.substr(0, tab));
        std::string const question(line.substr(tab + 1));
        answers[questions.size() % 2].push_back(answer);
        if (questions.size() % 2 == 1)
            too_early.push_back({.text = question});
        questions.push_back({.text = question, .path = answer});
    }
    measurement.store(answers[0]);
    measurement.ask("faqs unread", too_early);
    measurement.store(answers[1]);
    measurement.ask("faqs", questions);

    for (std::string_view const person : {"engineer", "student", "life", "shopkeeper"}) {
        Measurement life(std::span(words, size_t(count)).subspan(1));
        std::vector<std::string> documents;
        for (auto const& file : std::filesystem::directory_iterator(folder_of(person) + "/documents"))
            documents.push_back(file.path());
        std::ranges::sort(documents);
        life.store(documents);
        live_through_two_weeks(life.memory(), person);
        life.ask(person, questions_of(person));
    }
}
