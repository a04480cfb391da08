// A question over a large memory, from its words to an answer without a model: median, 95th percentile, and where the
// time goes. Beside it the time that a plain full-text search takes for the best eight passages.
#include "base/text.h"
#include "generated_documents.h"
#include "llm/answer/extractive_answer.h"
#include "llm/bridge.h"
#include "rag/find_passages.h"
#include "storage/search/question_words.h"
#include "support/http_server.h"
#include "support/temporary_storage.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

using namespace vembra;
using bench::word;

namespace {
constexpr int PASSAGES = 100'000;
constexpr int PASSAGES_OF_DOCUMENT = 20;
constexpr int QUESTIONS = 100;

struct Kind {
    std::string_view name;
    std::string (*ask)(std::mt19937&);
};
constexpr Kind KINDS[] = {
    {"a fact",
        [](std::mt19937& random) {
            return "what is the " + word(random, 50) + " of " + word(random, 200) + " in " + word(random, 1000) + "?";
        }},
    {"a long question",
        [](std::mt19937& random) {
            std::string question = "how do I";
            for (int i = 0; i < 9; ++i)
                question += " " + word(random, 20);
            return question + "?";
        }},
    {"a comparison",
        [](std::mt19937& random) {
            return "compare " + word(random, 200) + " vs " + word(random, 200) + " on " + word(random, 50);
        }},
    {"unknown names", [](std::mt19937&) { return std::string("what is the colour of qqqqzzz in xxxxqqq?"); }},
    {"nothing to find", [](std::mt19937&) { return std::string("where did qqqqzzz meet xxxxqqq yesterday evening?"); }},
};

double ms(int64_t nanoseconds)
{
    return double(nanoseconds) / 1e6;
}

void search_plainly(storage::Storage& storage, std::string_view question)
{
    std::string const expression = storage::any_word_expression(storage::question_words(question));
    size_t read = 0;
    auto const found = storage.read({}, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return db.each(
            "SELECT c.chunk_id, c.raw_text FROM document_chunks_fts_v2 f JOIN document_chunks_v2 c ON c.rowid = "
            "f.rowid "
            "WHERE document_chunks_fts_v2 MATCH ?1 ORDER BY f.rank LIMIT 8",
            [&](storage::Row const& row) { read += cipher.open(row.text(0), row.text(1)).value_or("").size(); },
            expression);
    });
    if (!found)
        fmt::print("{}\n", found.error().message);
}

void measure(storage::Storage& storage, Kind const& kind)
{
    std::mt19937 random(7);
    std::mt19937 random_for_plain(8); // other words, or it would find the index's pages read already
    std::vector<int64_t> times;
    std::vector<int64_t> plain_times;
    std::map<std::string, int64_t> stages;
    TimeZone const zone = TimeZone::local();
    for (int i = 0; i < QUESTIONS; ++i) {
        std::string const question = kind.ask(random);
        int64_t const start = system_clock().monotonic_ns();
        rag::RetrievalResult const found = rag::decompose_query(
            {.storage = storage,
                .on_stage = [&](std::string_view stage, int64_t took) { stages[std::string(stage)] += took; }},
            question, {}, nullptr, 8);
        int64_t const retrieved = system_clock().monotonic_ns();
        (void)llm::compose_extractive_answer({.question = question, .citations = found.passages}, now_ms(), zone);
        int64_t const end = system_clock().monotonic_ns();
        stages["answer"] += end - retrieved;
        times.push_back(end - start);
        std::string const other = kind.ask(random_for_plain);
        int64_t const plain_start = system_clock().monotonic_ns();
        search_plainly(storage, other);
        plain_times.push_back(system_clock().monotonic_ns() - plain_start);
    }
    std::ranges::sort(times);
    std::ranges::sort(plain_times);
    fmt::print("{:<18} median {:>6.1f} ms   95th percentile {:>6.1f} ms   plain search {:>6.1f} ms\n", kind.name,
        ms(times[times.size() / 2]), ms(times[times.size() * 95 / 100]), ms(plain_times[plain_times.size() / 2]));
    std::vector<std::pair<int64_t, std::string>> longest;
    for (auto const& [stage, time] : stages)
        longest.emplace_back(time / QUESTIONS, stage);
    std::ranges::sort(longest, std::greater());
    for (size_t i = 0; i < 5; ++i)
        fmt::print("    {:<22}{:>7.2f} ms\n", longest[i].second, ms(longest[i].first));
}

// From a question to the first word on the screen, with a model that needs no time at all.
void measure_first_word(test::TemporaryStorage const& storage)
{
    test::HttpServer model;
    nlohmann::json const event = {{"choices", {{{"delta", {{"content", "It is so " + std::string(200, 'x')}}}}}}};
    model.set("/v1/chat/completions", {.body = "data: " + event.dump() + "\n\n"});
    llm::LlmBridge bridge(storage.shared());
    rag::RagEngineContext const engine {.storage = *storage};
    std::mt19937 random(7);
    std::vector<int64_t> times;
    for (int i = 0; i < QUESTIONS; ++i) {
        std::string const question = KINDS[0].ask(random);
        int64_t const start = system_clock().monotonic_ns();
        int64_t first_word = 0;
        llm::AnswerEvents const events([&](std::string_view json) {
            if (first_word == 0 && text::contains(json, "tokenDelta"))
                first_word = system_clock().monotonic_ns() - start;
            return true;
        });
        llm::AnswerRequest request {
            .settings = {.active_provider = llm::LlmProvider::LmStudio, .local_endpoint = model.url()},
            .vault = {.vault_id = "personal"},
            .thread_id = {},
            .history = {},
            .question = question,
            .found = rag::decompose_query(engine, question, {}, nullptr, 8),
            .cloud_key = {},
        };
        if (bridge.generate(engine, std::move(request), events))
            times.push_back(first_word);
    }
    std::ranges::sort(times);
    fmt::print("first word of a model median {:>6.1f} ms   95th percentile {:>6.1f} ms\n", ms(times[times.size() / 2]),
        ms(times[times.size() * 95 / 100]));
}
} // namespace

int main()
{
    test::TemporaryStorage storage;
    std::mt19937 random(1);
    for (int number = 0; number < PASSAGES / PASSAGES_OF_DOCUMENT; ++number)
        bench::store_document(*storage, random, number, PASSAGES_OF_DOCUMENT);
    fmt::print("{} passages of {} documents\n", PASSAGES, PASSAGES / PASSAGES_OF_DOCUMENT);
    for (Kind const& kind : KINDS)
        measure(*storage, kind);
    measure_first_word(storage);
}
