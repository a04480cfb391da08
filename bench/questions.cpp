// How often the passage that answers a question is among the first three: the questions of bench/questions/ over some
// two hundred real documents. Beside it one plain full-text table with bm25, filled with the same passages.
//
// Give it words, and only questions that contain one of them are asked, with all that was found.
#include "base/text.h"
#include "ingestor/ingestor.h"
#include "rag/engine.h"
#include "storage/documents/documents.h"
#include "support/embedding_model.h"
#include "support/temporary_storage.h"
#include "vector/local_embedding_engine.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <fstream>
#include <map>

using namespace vembra;

namespace {
constexpr size_t COUNTED = 3;

struct Question {
    std::string kind;
    std::string text;
    std::vector<std::vector<std::string>> answer; // one of each list must be there; none for what can't be answered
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
    std::string kind;
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("== ")) {
            kind = line.substr(3);
        } else if (line.starts_with("> ") && line != "> nothing") {
            for (std::string_view part : text::split(std::string_view(line).substr(2), "&&")) {
                auto& places = questions.back().answer.emplace_back();
                for (std::string_view place : text::split(part, "||"))
                    places.push_back(bare(place));
            }
        } else if (!line.empty() && !line.starts_with("#") && !line.starts_with(">")) {
            questions.push_back({kind, line, {}});
        }
    }
    return questions;
}

struct Found {
    std::string path;
    std::string text;
};

// What other documents say is no answer about the one that the question names.
bool is_of_named_document(Found const& passage, std::string_view question)
{
    std::string_view const file = std::string_view(passage.path).substr(passage.path.rfind('/') + 1);
    return std::ranges::all_of(text::words(question), [&](std::string_view word) {
        return !text::trim_chars(word, "?:,").ends_with(".html") || text::trim_chars(word, "?:,") == file;
    });
}

bool holds_answer(std::vector<Found> const& passages, Question const& question)
{
    std::string found;
    for (size_t i = 0; i < std::min(passages.size(), COUNTED); ++i)
        found += is_of_named_document(passages[i], question.text) ? bare(passages[i].text) : "";
    return std::ranges::all_of(question.answer, [&](std::vector<std::string> const& places) {
        return std::ranges::any_of(places, [&](std::string const& place) { return text::contains(found, place); });
    });
}

std::vector<std::string> documents()
{
    std::string const listed =
        test::output_of(VEMBRA_SOURCE_DIR "/bench/questions/collect " VEMBRA_BIN_DIR "/../questions");
    std::vector<std::string> paths;
    for (std::string_view line : text::lines(listed)) {
        if (line.starts_with('/'))
            paths.emplace_back(line);
    }
    return paths;
}

// What somebody would try first: every word of the question, the best matches by bm25.
class PlainTable {
public:
    explicit PlainTable(storage::Storage& memory)
        : m_table(storage::Connection::open(":memory:").value())
    {
        if (!m_table->execute(
                "CREATE VIRTUAL TABLE passages USING fts5(path UNINDEXED, title, text, tokenize = 'porter')"))
            std::abort();
        auto const documents = storage::documents::list_document_artifacts(memory, {}, 2000);
        for (auto const& document : *documents) {
            auto const passages = storage::documents::load_artifact_chunks_v2(memory, document.artifact_id);
            for (auto const& passage : *passages)
                (void)m_table->run("INSERT INTO passages VALUES (?1, ?2, ?3)", document.file_path_or_url,
                    document.title, passage.raw_text);
        }
    }
    std::vector<Found> search(std::string_view question) const
    {
        std::vector<std::string> terms;
        for (std::string_view word : text::alphanumeric_runs(question))
            terms.push_back('"' + std::string(word) + '"');
        std::vector<Found> found;
        (void)m_table->each(
            "SELECT path, text FROM passages WHERE passages MATCH ?1 ORDER BY bm25(passages) LIMIT ?2",
            [&](storage::Row const& row) {
                found.push_back({row.get<std::string>(0), row.get<std::string>(1)});
            },
            text::join(terms, " OR "), COUNTED);
        return found;
    }

private:
    std::unique_ptr<storage::Connection> m_table;
};

class Score {
public:
    void count(std::string const& kind, bool right)
    {
        ++m_kinds[kind].second;
        m_kinds[kind].first += right;
    }
    void print(std::string_view name) const
    {
        std::pair<int, int> all;
        fmt::print("{:<20}", name);
        for (auto const& [kind, count] : m_kinds) {
            fmt::print("{:>11} {:>2}/{:<2}", kind, count.first, count.second);
            if (kind != "nothing")
                all = {all.first + count.first, all.second + count.second};
        }
        fmt::print("   answered {}/{} = {} %\n", all.first, all.second, 100 * all.first / std::max(all.second, 1));
    }

private:
    std::map<std::string, std::pair<int, int>> m_kinds;
};

void show(Question const& question, rag::RetrievalResult const& result, bool right)
{
    fmt::print("\n{} {} [{} {}%]\n", right ? "+" : "-", question.text, result.stats.crag_verdict.value_or("?"),
        result.stats.confidence_percent.value_or(0));
    for (records::ChatCitation const& passage :
        std::span(result.passages).first(std::min<size_t>(result.passages.size(), 3)))
        fmt::print("   {} {:.3f} {} · {} · {}: {}\n", passage.citation_index, passage.score, passage.source_kind,
            passage.title, passage.locator_label.value_or("-"),
            text::first_chars(text::collapse_white_space(passage.snippet), 160));
}
} // namespace

int main(int count, char** words)
{
    auto const questions = read_questions();
    auto const is_asked = [&](Question const& question) {
        return count < 2 || std::any_of(words + 1, words + count, [&](char const* word) {
            return text::find_ignoring_ascii_case(question.text, word) != std::string::npos;
        });
    };
    auto const paths = documents();
    auto const embedder = std::make_shared<vector::LocalEmbeddingEngine>(
        vector::EmbeddingOptions {.models_folder = test::trial_models()}, nullptr);
    test::TemporaryStorage memory;

    auto const start = std::chrono::steady_clock::now();
    ingestor::Ingestor ingestor(memory.shared(), "dev_bench", embedder);
    size_t stored = 0;
    for (std::string const& path : paths) {
        auto const document = ingestor.ingest_document({.path = path, .now_ms = now_ms()});
        stored += document && *document;
    }
    fmt::print("{} of {} documents stored in {:.1f} s\n", stored, paths.size(),
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());

    PlainTable const plain(*memory);
    Score plain_score;
    for (Question const& question : questions) {
        if (is_asked(question) && !question.answer.empty())
            plain_score.count(question.kind, holds_answer(plain.search(question.text), question));
    }
    for (bool const with_model : {false, true}) {
        Score score;
        for (Question const& question : questions) {
            if (!is_asked(question))
                continue;
            rag::RetrievalResult const result = rag::decompose_query(
                {.storage = *memory, .embedder = with_model ? embedder.get() : nullptr}, question.text, {}, nullptr, 8);
            std::vector<Found> passages;
            for (records::ChatCitation const& passage : result.passages)
                passages.push_back({passage.file_path_or_url, passage.snippet});
            bool const refuses = result.stats.crag_verdict == "Incorrect";
            bool const right = question.answer.empty() ? refuses : holds_answer(passages, question);
            score.count(question.kind, right);
            if (count > 1)
                show(question, result, right);
            else if (!right)
                fmt::print("  missed: {} [{}]\n", question.text, result.stats.crag_verdict.value_or("?"));
        }
        score.print(with_model ? "with a trial model" : "by words alone");
    }
    plain_score.print("one plain table");
}
