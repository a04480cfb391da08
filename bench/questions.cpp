// How often the answer to a question can be read on the screen, and in what an assistant gets, and how often something
// is claimed to answer that doesn't. One line for each table of bench/questions, whose README tells what they are:
// first by words alone, then with models, which are those in VEMBRA_MODELS_DIR or else a trial one that only finds.
//
// Give it words, and only questions that contain one of them are asked, with what was found for each.
#include "base/text.h"
#include "ingestor/ingestor.h"
#include "llm/answer/for_assistants.h"
#include "llm/answer/places.h"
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
constexpr char SEEN[] = VEMBRA_SOURCE_DIR "/bench/questions/looked_at_before";
constexpr char UNSEEN[] = VEMBRA_SOURCE_DIR "/bench/questions/new";
constexpr size_t PASSAGES = 8;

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
    std::ifstream file(fmt::format("{}/questions.txt", SEEN));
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

// The fields of each line.
std::vector<std::vector<std::string>> read_table(std::string_view folder, std::string_view name)
{
    std::vector<std::vector<std::string>> rows;
    std::ifstream file(fmt::format("{}/{}.tsv", folder, name));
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
void live_through_two_weeks(storage::Storage& memory, std::string_view folder, std::string_view documents)
{
    for (auto const& row : read_table(folder, "sessions")) {
        records::ActivitySession session {.id = fmt::format("{} {}", row.at(0), row.at(1)),
            .vault_id = "personal",
            .app_name = row.at(3),
            .window_title = row.at(4)};
        if (row.size() > 5 && !row[5].empty())
            session.project_name = row[5];
        if (row.size() > 6 && !row[6].empty())
            session.file_path = fmt::format("{}/{}", documents, row[6]);
        int64_t const hour = text::number<int>(row[1].substr(0, 2)).value_or(0);
        int64_t const minute = text::number<int>(row[1].substr(3)).value_or(0);
        session.start_time = days_ago(row[0]) + hour * HOUR_MS + minute * MINUTE_MS;
        session.duration_seconds = text::number<int>(row[2]).value_or(0) * 60;
        session.end_time = session.start_time + session.duration_seconds * SECOND_MS;
        if (auto const saved = storage::save_activity_session(memory, session); !saved)
            fmt::print("{}: {}\n", session.id, saved.error().message);
    }
    for (auto const& row : read_table(folder, "decisions")) {
        records::DecisionOrNote const decision {.id = row.at(2),
            .project_name = row.at(1),
            .title = row.at(2),
            .content = row.at(3),
            .created_at = days_ago(row.at(0))};
        if (auto const saved = storage::save_decision_or_note(memory, decision); !saved)
            fmt::print("{}: {}\n", decision.title, saved.error().message);
    }
}

std::vector<Question> questions_of(std::string_view folder)
{
    std::vector<Question> questions;
    for (auto const& row : read_table(folder, "questions")) {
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
    std::string const output = test::output_of(fmt::format("{}/{} {}/../questions", SEEN, script, VEMBRA_BIN_DIR));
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
bool is_of_named_document(std::string_view path, std::string_view question)
{
    return std::ranges::all_of(text::words(question), [&](std::string_view word) {
        word = text::trim_chars(word, "?:,");
        return !word.ends_with(".html") || text::contains(path, word);
    });
}

bool says_answer(std::string const& bare_text, Question const& question)
{
    return std::ranges::all_of(question.places, [&](std::vector<std::string> const& places) {
        return std::ranges::any_of(places, [&](std::string const& place) { return text::contains(bare_text, place); });
    });
}

// By what can be read of the passages, with their names and times.
bool is_answered(Question const& question, std::span<ChatCitation const> passages)
{
    if (!question.path.empty())
        return std::ranges::find(passages, question.path, &ChatCitation::file_path_or_url) != passages.end();
    std::string found;
    for (ChatCitation const& passage : passages) {
        if (is_of_named_document(passage.file_path_or_url, question.text))
            found += bare(llm::write_passages({&passage, 1}, TimeZone::local()));
    }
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
    std::filesystem::path const& home() const { return m_memory.home(); }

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
                    question.text, {}, nullptr, PASSAGES);
                std::vector<ChatCitation> places = llm::nearest_parts(result.words, result.passages);
                if (std::ranges::any_of(result.passages, llm::has_text)) // the others are shown on demand
                    places.resize(std::min<size_t>(places.size(), 3));
                for (ChatCitation& place : places)
                    place.snippet = text::replace_all(text::replace_all(place.snippet, "<b>", ""), "</b>", "");
                bool const can_be_read = is_answered(question, places);
                score.count(question, result, can_be_read);
                if (!m_words.empty())
                    show(question, places, can_be_read);
            }
            score.print(table, with_models ? "with models" : "by words alone");
        }
    }

private:
    struct Score {
        size_t answerable = 0;
        size_t on_screen = 0;
        size_t for_assistants = 0;
        size_t wrongly_denied = 0;
        size_t unanswerable = 0;
        size_t claims = 0;
        size_t bytes = 0; // that assistants get

        void count(Question const& question, rag::RetrievalResult const& result, bool can_be_read)
        {
            using enum rag::CragVerdict;
            std::vector<std::string> const for_them = llm::write_for_assistants(result, TimeZone::local());
            std::string const told = text::join(for_them, "\n\n");
            bytes += told.size();
            if (!question.has_answer()) {
                ++unanswerable;
                claims += result.evidence.verdict == Correct;
                return;
            }
            ++answerable;
            on_screen += can_be_read;
            for_assistants +=
                question.path.empty() ? says_answer(bare(told), question) : is_answered(question, result.passages);
            wrongly_denied += result.evidence.verdict == Incorrect;
        }

        void print(std::string_view table, std::string_view way) const
        {
            auto const percent = [&](size_t count) {
                return answerable > 0 ? 100.0 * double(count) / double(answerable) : 0;
            };
            fmt::print(
                "{:<13}{:<17}{:>4} questions   on the screen {:.0f} %   for assistants {:.0f} % in {:.1f} KB each   "
                "denied {}   false claims {} of {}\n",
                table, way, answerable, percent(on_screen), percent(for_assistants),
                double(bytes) / 1000 / double(std::max<size_t>(answerable + unanswerable, 1)), wrongly_denied, claims,
                unanswerable);
        }
    };

    bool is_wanted(Question const& question) const
    {
        return m_words.empty() || std::ranges::any_of(m_words, [&](std::string const& word) {
            return text::contains_ignoring_ascii_case(question.text, word);
        });
    }

    static void show(Question const& question, std::span<ChatCitation const> places, bool can_be_read)
    {
        fmt::print("\n{} {}\n",
            !question.has_answer() ? "no answer:"
                : can_be_read      ? "read:"
                                   : "NOT READ:",
            question.text);
        fmt::print("{}\n", llm::write_passages(places, TimeZone::local()));
    }

    std::vector<std::string> m_words;
    std::shared_ptr<vector::LocalEmbeddingEngine> m_embedder =
        std::make_shared<vector::LocalEmbeddingEngine>(models(), nullptr);
    vector::CrossEncoder m_judge {models().models_folder};
    test::TemporaryStorage m_memory;
};

// Somebody's documents, days and decisions, and the questions of that person.
void ask_person(std::filesystem::path const& folder, std::span<char*> words)
{
    Measurement life(words);
    // Copies, because it counts when a file was written.
    std::filesystem::path const documents = life.home() / "Documents";
    std::filesystem::copy(folder / "documents", documents);
    for (auto const& row : read_table(folder.native(), "dates")) {
        std::chrono::sys_time<std::chrono::milliseconds> const date(std::chrono::milliseconds(days_ago(row.at(0))));
        last_write_time(documents / row.at(1), std::chrono::file_clock::from_sys(date));
    }
    std::vector<std::string> paths;
    for (auto const& file : std::filesystem::directory_iterator(documents))
        paths.push_back(file.path());
    std::ranges::sort(paths);
    life.store(paths);
    live_through_two_weeks(life.memory(), folder.native(), documents.native());
    life.ask(folder.filename().native(), questions_of(folder.native()));
}

void ask_people(std::filesystem::path const& group, std::span<char*> words)
{
    std::vector<std::filesystem::path> people;
    std::error_code none;
    for (auto const& folder : std::filesystem::directory_iterator(group, none)) {
        if (exists(folder.path() / "questions.tsv"))
            people.push_back(folder.path());
    }
    std::ranges::sort(people);
    for (std::filesystem::path const& person : people)
        ask_person(person, words);
}
} // namespace

int main(int count, char** arguments)
{
    std::span<char*> const words = std::span(arguments, size_t(count)).subspan(1);
    fmt::print("new\n");
    ask_people(UNSEEN, words);
    fmt::print("\nlooked at before\n");
    ask_people(SEEN, words);

    Measurement measurement(words);
    measurement.store(output_lines("collect"));
    measurement.ask("documents", read_questions());
    std::vector<std::string> answers;
    std::vector<Question> questions;
    for (std::string_view line : output_lines("faqs")) {
        size_t const tab = line.find('\t');
        questions.push_back({.text = std::string(line.substr(tab + 1)), .path = std::string(line.substr(0, tab))});
        answers.push_back(questions.back().path);
    }
    measurement.store(answers);
    measurement.ask("faqs", questions);
}
