#include "base/text.h"
#include "rag/find_passages.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/documents/embeddings.h"
#include "storage/knowledge/decisions.h"
#include "support/documents.h"
#include "support/embedding_model.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"
#include "vector/cross_encoder.h"
#include "vector/embedder.h"

#include <fstream>
#include <gmock/gmock.h>
#include <unicode/locid.h>

using namespace vembra;
using namespace vembra::rag;
using testing::HasSubstr;

namespace {
class Engine : public testing::Test {
protected:
    void store(std::string const& path, std::vector<std::string> const& passages, int64_t age_ms = HOUR_MS)
    {
        std::string const id = "doc_" + std::to_string(std::hash<std::string>()(path));
        records::DocumentArtifact document = test::artifact(id, path.substr(path.rfind('/') + 1));
        document.file_path_or_url = path;
        document.last_accessed_ms = now_ms() - age_ms;
        std::vector<records::DocumentChunkV2> chunks;
        for (std::string const& passage : passages) {
            chunks.push_back(test::chunk(id, uint32_t(chunks.size()), passage));
            chunks.back().section_heading = "Section " + std::to_string(chunks.size());
        }
        ASSERT_TRUE(storage::save_document(*m_storage, document, chunks));
    }
    RetrievalResult ask(std::string_view question, size_t top_k = 8)
    {
        return decompose_query({.storage = *m_storage, .zone = TimeZone::utc()}, question, {}, nullptr, top_k);
    }

    test::TemporaryStorage m_storage;
};

// Knows two meanings.
struct CarEmbedder : vector::Embedder {
    Result<std::vector<vector::Int8Embedding>> embed(std::vector<std::string_view> const& texts) override
    {
        std::vector<vector::Int8Embedding> embeddings;
        for (std::string_view given : texts) {
            bool const is_about_cars = text::contains(given, "car ") || text::contains(given, "vehicle");
            embeddings.push_back(
                vector::quantize_int8(std::array {float(is_about_cars), float(!is_about_cars)}).value());
        }
        return embeddings;
    }
    std::string model_name() const override { return "cars"; }
    size_t dims() const override { return 2; }
};

std::vector<std::string> titles(RetrievalResult const& result)
{
    std::vector<std::string> titles;
    for (records::ChatCitation const& passage : result.passages)
        titles.push_back(passage.title);
    return titles;
}
} // namespace

TEST_F(Engine, finds_the_passage_that_answers_and_shows_it_whole)
{
    store("/home/ann/harbour.txt",
        {std::string(1600, '-') + " The harbour office.", "The ferry to Sandholm leaves from pier four.", "Parking."});
    store("/home/ann/garden.txt", {"Tomatoes want six hours of sun."});
    RetrievalResult const result = ask("Where does the ferry to Sandholm leave from?");
    ASSERT_EQ(titles(result), std::vector<std::string> {"harbour.txt"});
    EXPECT_EQ(result.passages[0].snippet, "The ferry to Sandholm leaves from pier four.\n\nParking.");
}

TEST_F(Engine, asks_a_comparison_in_parts)
{
    store("/home/ann/alpha.txt", {"The alpha engine has a fuel consumption of five litres."});
    store("/home/ann/beta.txt", {"The beta engine has a fuel consumption of seven litres."});
    for (int i = 0; i < 12; ++i)
        store("/home/ann/alpha" + std::to_string(i) + ".txt", {"More on the alpha and its fuel consumption."});
    RetrievalResult const result = ask("compare alpha vs beta fuel consumption", 2);
    EXPECT_THAT(titles(result), testing::Contains("beta.txt"));
    EXPECT_EQ(result.passages.size(), 2);
    EXPECT_EQ(result.stats.task_archetype, "comparison");
}

TEST_F(Engine, tells_a_vault_that_it_cannot_read_from_an_empty_one)
{
    RetrievalResult const empty = ask("Where does the ferry leave from?");
    EXPECT_EQ(empty.stats.crag_verdict, "Incorrect");
    EXPECT_FALSE(empty.stats.diagnostic_message);

    ASSERT_TRUE(m_storage->write({}, [](storage::Connection& db) {
        return db.execute("DROP TABLE document_chunks; DROP TABLE document_chunks_v2");
    }));
    RetrievalResult const damaged = ask("Where does the ferry leave from?");
    EXPECT_TRUE(damaged.passages.empty());
    EXPECT_THAT(damaged.stats.diagnostic_message.value_or(""), HasSubstr("can't be read"));
}

TEST_F(Engine, needs_a_window_for_questions_about_it)
{
    store("/home/ann/harbour.txt", {"The ferry to Sandholm leaves from pier four."});
    EXPECT_THAT(ask("@active where does the ferry leave").stats.diagnostic_message.value_or(""), HasSubstr("@active"));
    ForegroundSample const window {"editor", "harbour.txt - Editor", {}};
    auto const ask_about = [&](ForegroundSample const& sample) {
        return decompose_query({.storage = *m_storage}, "@active where does the ferry leave", {}, &sample, 8);
    };
    EXPECT_EQ(ask_about(window).passages.size(), 1);
    EXPECT_EQ(ask_about({"editor", "garden.txt - Editor", {}}).passages.size(), 0);
    EXPECT_EQ(ask_about({"gedit", "harbour.txt (~) - gedit", "/home/ann/harbour.txt"}).passages.size(), 1);
    store("/home/ann/Ferry - plan.txt", {"The ferry may leave from pier two."});
    EXPECT_EQ(titles(ask_about({"editor", "● Ferry - plan.txt - Editor", {}})),
        std::vector<std::string> {"Ferry - plan.txt"});
}

TEST_F(Engine, looks_into_the_document_that_a_question_names)
{
    std::vector<std::string> passages(30, "General remarks on the budget and its travel lines.");
    passages[20] = "Travel to Oslo is capped at 400 crowns a day.";
    store("/home/ann/budget-2024.txt", passages);
    for (int i = 0; i < 20; ++i)
        store("/home/ann/trip" + std::to_string(i) + ".txt",
            {"Travel to Oslo, and what the travel to Oslo costs a day."});
    RetrievalResult const result = ask("what does budget-2024.txt say about travel to Oslo?");
    ASSERT_FALSE(result.passages.empty());
    EXPECT_EQ(result.passages[0].title, "budget-2024.txt");
    EXPECT_THAT(result.passages[0].snippet, HasSubstr("400 crowns"));

    RetrievalResult const whole = ask("summarize @doc:budget-2024.txt"); // which doesn't say "summarize"
    EXPECT_EQ(whole.passages.at(0).title, "budget-2024.txt");
}

TEST_F(Engine, keeps_to_the_time_and_kind_that_are_asked_for)
{
    store("/home/ann/harbour.txt", {"The ferry to Sandholm leaves from pier four."}, 0);
    store("/home/ann/ferry.py", {"# When the ferry to Sandholm leaves"}, 40 * DAY_MS);
    EXPECT_THAT(titles(ask("where does the ferry leave")), testing::SizeIs(2));
    EXPECT_THAT(titles(ask("@today where does the ferry leave")), testing::ElementsAre("harbour.txt"));
    EXPECT_THAT(titles(ask("@code where does the ferry leave")), testing::ElementsAre("ferry.py"));
}

TEST_F(Engine, takes_a_name_for_a_slip_only_where_no_document_has_it)
{
    store("/home/ann/Review Q2.md", {"The risks are late payments."});
    store("/home/ann/Review Q3.md", {"The risks are new laws."});
    auto const asked = [&](std::string_view question) { return titles(ask(question)); };
    EXPECT_THAT(asked("@file:\"Review Q3.md\" what are the risks?"), testing::ElementsAre("Review Q3.md"));
    EXPECT_THAT(asked("@file:\"Reviev Q3.md\" what are the risks?"), testing::Contains("Review Q3.md"));
}

TEST_F(Engine, shows_the_part_of_a_long_passage_that_answers)
{
    std::string const filler(5000, '.');
    store("/home/ann/pump.py", {filler + " def start_pump(pressure): opens the valve first " + filler});
    RetrievalResult const result = ask("what does start_pump open first?");
    ASSERT_EQ(result.passages.size(), 1);
    EXPECT_THAT(result.passages[0].snippet, HasSubstr("opens the valve first"));
    EXPECT_LT(result.passages[0].snippet.size(), 1700);
}

TEST_F(Engine, answers_a_question_without_a_subject_only_from_its_time)
{
    store("/home/ann/manual.txt", {"What to do: do it as they did yesterday."}, 3 * DAY_MS);
    EXPECT_TRUE(ask("what did I do yesterday?").passages.empty());
    EXPECT_FALSE(ask("what does the manual say of yesterday?").passages.empty());
    store("/home/ann/plans.txt", {"The show in May is in the salt store."});
    EXPECT_FALSE(ask("Where is the show in May?").passages.empty());
}

TEST_F(Engine, looks_for_versions_and_joined_words_as_they_stand)
{
    for (int i = 0; i < 30; ++i)
        store("/home/ann/note" + std::to_string(i) + ".txt", {"Release 3 of the pump, and 0 faults in the release."});
    store("/home/ann/changes.txt", {"In release 3.0 of the pump the valve leaks, and faults are found."});
    RetrievalResult const result = ask("which faults has release 3.0 of the pump?");
    ASSERT_FALSE(result.passages.empty());
    EXPECT_EQ(result.passages[0].title, "changes.txt");
}

TEST_F(Engine, finds_by_meaning_what_is_said_in_other_words)
{
    store("/home/ann/garage.txt", {"The vehicle's battery is dead."});
    store("/home/ann/garden.txt", {"Tomatoes want six hours of sun."});
    CarEmbedder embedder;
    auto const documents = storage::list_document_artifacts(*m_storage, {}, 10);
    for (auto const& document : *documents) {
        auto const passage = storage::load_artifact_chunks_v2(*m_storage, document.artifact_id).value()[0];
        auto const embedding = embedder.embed_one(passage.raw_text).value();
        storage::Int8EmbeddingRow const row {.target_id = passage.chunk_id,
            .target_kind = records::EmbeddingTargetKind::DocumentChunk,
            .model_name = "cars",
            .embedding = embedding,
            .summary_text = passage.raw_text};
        ASSERT_TRUE(storage::upsert_int8_embeddings(*m_storage, {&row, 1}));
    }
    auto const ask_with = [&](vector::Embedder* model) {
        return decompose_query({.storage = *m_storage, .embedder = model}, "why won't my car start", {}, nullptr, 8);
    };
    EXPECT_TRUE(ask_with(nullptr).passages.empty());
    EXPECT_EQ(titles(ask_with(&embedder)), std::vector<std::string> {"garage.txt"});

    records::DecisionOrNote const decision {.id = "d", .title = "Garage", .content = "A new vehicle comes in May."};
    ASSERT_TRUE(storage::save_decision_or_note(*m_storage, decision));
    auto const embedding = embedder.embed_one(decision.content).value();
    storage::Int8EmbeddingRow const row {.target_id = decision.id,
        .target_kind = records::EmbeddingTargetKind::Decision,
        .model_name = "cars",
        .embedding = embedding,
        .summary_text = decision.content};
    ASSERT_TRUE(storage::upsert_int8_embeddings(*m_storage, {&row, 1}));
    EXPECT_THAT(titles(ask_with(&embedder)), testing::UnorderedElementsAre("garage.txt", "Decision: Garage"));
}

TEST_F(Engine, a_time_is_answered_by_all_that_was_done_in_it)
{
    test::StoppedClock clock(TimeZone::utc().ms({2026, 7, 15, 12}));
    auto const save = [&](std::string window, int64_t start_ms) {
        records::ActivitySession const session {.id = window + std::to_string(start_ms),
            .vault_id = "personal",
            .app_name = window == "Zoom Meeting" ? "zoom" : "Mail",
            .window_title = window,
            .browser_url = window == "Outbox" ? std::optional("https://mail.example/out") : std::nullopt,
            .start_time = start_ms,
            .end_time = start_ms + 10 * MINUTE_MS,
            .duration_seconds = 600};
        ASSERT_TRUE(storage::save_activity_session(*m_storage, session));
    };
    int64_t const yesterday = clock.ms - DAY_MS;
    save("Outbox", yesterday + HOUR_MS);
    save("Inbox", yesterday);
    save("Inbox", yesterday + 2 * HOUR_MS);
    save("Drafts", clock.ms - HOUR_MS);
    store("/home/ann/plan.txt", {"What to do yesterday, today and last week."}, now_ms() - yesterday - 90 * MINUTE_MS);
    auto const ask_then = [&](std::string_view question) {
        RetrievalResult const result =
            decompose_query({.storage = *m_storage, .clock = clock, .zone = TimeZone::utc()}, question, {}, nullptr, 2);
        return titles(result);
    };
    std::vector<std::string> const then {"Mail - Inbox", "Mail - Outbox", "plan.txt"};
    EXPECT_EQ(ask_then("What did I do yesterday?"), then);
    EXPECT_EQ(decompose_query({.storage = *m_storage, .clock = clock, .zone = TimeZone::utc()},
                  "What did I do yesterday?", {}, nullptr, 2)
                  .passages[0]
                  .locator_label,
        "12:00–12:10, 14:00–14:10");
    EXPECT_EQ(ask_then("@yesterday what did I work on?"), then);
    EXPECT_EQ(ask_then("which files did I open yesterday"), then);
    EXPECT_EQ(ask_then("Was habe ich gestern gemacht?"), then);
    EXPECT_EQ(ask_then("which websites did I visit yesterday"), std::vector<std::string> {"Mail - Outbox"});
    EXPECT_EQ(ask_then("what was I working on today"), std::vector<std::string> {"Mail - Drafts"});
    EXPECT_EQ(ask_then("what did I work on this week").size(), 4);
    for (std::string_view const question : {"2026-07-14", "what did I do on 14 July?", "Was habe ich am 14.7. gemacht",
             "yesterday", "@yesterday", "on July 14th"})
        EXPECT_EQ(ask_then(question), then) << question;
    // The outbox was open at one, and the inbox at noon and at two.
    EXPECT_EQ(ask_then("yesterday afternoon"), then);
    EXPECT_EQ(ask_then("what did I do yesterday before lunch").size(), 1);
    EXPECT_EQ(ask_then("before lunch"), std::vector<std::string> {"Mail - Drafts"});
    EXPECT_TRUE(ask_then("yesterday evening").empty());
    EXPECT_EQ(ask_then("where did I leave off?").at(0), "Mail - Drafts");
    EXPECT_TRUE(ask_then("last night").empty());
    EXPECT_EQ(ask_then("what did I do yesterday between 12:02 and 12:05?"), std::vector<std::string> {"Mail - Inbox"});
    EXPECT_EQ(ask_then("What did I read yesterday?"), then);
    EXPECT_EQ(ask_then("this week").size(), 4);
    // Who half remembers what it was looks through the day.
    EXPECT_EQ(ask_then("what did I write in the outbox yesterday"), std::vector<std::string> {"Mail - Outbox"});
    EXPECT_EQ(ask_then("what did I send from the outbox yesterday"), then);
    for (std::string_view const question : {"@activity", "catch me up", "where did I leave off?", "recap today",
             "write my standup", "@today what did I do"})
        EXPECT_THAT(ask_then(question), testing::Contains("Mail - Drafts")) << question;
    save("Zoom Meeting", clock.ms - 3 * HOUR_MS); // and the drafts two hours later
    save("Offer", clock.ms - 3 * HOUR_MS - 20 * MINUTE_MS);
    EXPECT_EQ(ask_then("Which document did I read before the call?"), std::vector<std::string> {"Mail - Offer"});
}

TEST_F(Engine, days_are_named_in_the_language_of_the_machine_too)
{
    test::StoppedClock clock(TimeZone::utc().ms({2026, 7, 15, 12})); // a Wednesday
    auto const save = [&](std::string window, int days_ago) {
        records::ActivitySession const session {.id = window,
            .vault_id = "personal",
            .app_name = "Mail",
            .window_title = window,
            .start_time = clock.ms - days_ago * DAY_MS,
            .end_time = clock.ms - days_ago * DAY_MS + MINUTE_MS};
        ASSERT_TRUE(storage::save_activity_session(*m_storage, session));
    };
    save("Oggi", 0);
    save("Posta", 1);
    save("Il libro di martedì", 9);
    icu::Locale const before = icu::Locale::getDefault();
    UErrorCode status = U_ZERO_ERROR;
    for (auto const& [locale, question] : std::initializer_list<std::pair<icu::Locale, std::string_view>> {
             {icu::Locale::getItaly(), "ieri"},
             {icu::Locale::getItaly(), "martedì"},
             {icu::Locale::getItaly(), "il 14 luglio"},
             {icu::Locale::getItaly(), "what did I do yesterday"},
             {icu::Locale::getItaly(), "Cosa ho fatto ieri?"},
             {icu::Locale::getFrance(), "Qu’est-ce que j’ai fait hier ?"},
             {icu::Locale("es"), "¿Qué hice ayer?"},
         }) {
        icu::Locale::setDefault(locale, status);
        RetrievalResult const result =
            decompose_query({.storage = *m_storage, .clock = clock, .zone = TimeZone::utc()}, question, {}, nullptr, 8);
        EXPECT_EQ(titles(result), std::vector<std::string> {"Mail - Posta"}) << question;
    }
    icu::Locale::setDefault(before, status);
}

TEST_F(Engine, finds_the_windows_of_a_branch)
{
    int64_t const now = now_ms();
    for (std::string const branch : {"main", "refs/heads/dev"}) {
        records::ActivitySession const session {.id = "s_" + branch,
            .vault_id = "personal",
            .app_name = "Code",
            .window_title = "parser.cpp on " + branch,
            .git_branch = branch,
            .start_time = now - HOUR_MS,
            .end_time = now};
        ASSERT_TRUE(storage::save_activity_session(*m_storage, session));
    }
    EXPECT_EQ(titles(ask("@branch:dev parser.cpp")), std::vector<std::string> {"Code - parser.cpp on refs/heads/dev"});
    EXPECT_EQ(ask("@activity parser.cpp").passages.size(), 2);
}

TEST_F(Engine, only_a_model_that_has_read_the_passages_says_whether_they_answer)
{
    std::filesystem::path const models = m_storage.home() / "models";
    test::make_cross_encoder(models, "weighs kilograms");
    vector::CrossEncoder model(models);
    store("/home/ann/lamp.txt", {"The lamp is heavy to lift, heavy to clean.", "It weighs 310 kilograms."});
    store("/home/ann/door.txt", {"How heavy is the lamp? Nobody knows how heavy the lamp is."});
    auto const ask_with = [&](std::string_view question) {
        return decompose_query({.storage = *m_storage, .reranker = &model}, question, {}, nullptr, 8);
    };
    RetrievalResult const result = ask_with("how heavy is the lamp");
    ASSERT_FALSE(result.passages.empty());
    EXPECT_EQ(result.passages[0].title, "lamp.txt");
    EXPECT_EQ(result.stats.crag_verdict, "Correct");
    store("/home/ann/lamp.txt", {"The lamp is heavy to lift, heavy to clean."});
    RetrievalResult const refused = ask_with("who cleans the heavy lamp");
    EXPECT_EQ(refused.stats.crag_verdict, "Incorrect"); // whatever the words
    EXPECT_THAT(titles(refused), testing::Contains("lamp.txt")); // shown all the same

    for (auto const& file : std::filesystem::recursive_directory_iterator(models)) {
        if (file.path().filename() == "model.onnx")
            std::ofstream(file.path()) << "no model";
    }
    vector::CrossEncoder broken(models);
    for (vector::CrossEncoder* nobody : {&broken, static_cast<vector::CrossEncoder*>(nullptr)}) {
        RetrievalResult const unread =
            decompose_query({.storage = *m_storage, .reranker = nobody}, "how heavy is the lamp", {}, nullptr, 8);
        EXPECT_EQ(unread.stats.crag_verdict, "Ambiguous");
        EXPECT_FALSE(unread.stats.confidence_percent);
    }
}

TEST_F(Engine, what_stands_in_all_overviews_answers_nothing)
{
    std::string const path = "/home/ann/boat.txt";
    store(path, {"The boat is blue."});
    std::string const id = "doc_" + std::to_string(std::hash<std::string>()(path));
    auto overview = test::chunk(id, 0, "### Overview\n\n**Key Takeaways:**\n- A vessel for two");
    overview.chunk_id = id + "#intel_overview";
    ASSERT_TRUE(storage::save_document_chunks_v2(*m_storage, {overview}));
    EXPECT_EQ(titles(ask("Where is the vessel?")), std::vector<std::string> {"boat.txt"});
    EXPECT_TRUE(ask("Where is the key?").passages.empty());
}

TEST_F(Engine, what_is_as_near_and_newer_comes_first)
{
    std::filesystem::path const older = m_storage.home() / "plan.txt";
    std::filesystem::path const newer = m_storage.home() / "minutes.txt";
    for (auto const& file : {older, newer})
        std::ofstream(file) << "x";
    last_write_time(older, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * 30));
    store(newer, {"We talked for long, and then about the tower: the pilot starts on 2 March."});
    store(older, {"The pilot starts on 12 January."}, 0); // but read again today
    RetrievalResult const result = ask("When does the pilot start?");
    EXPECT_EQ(titles(result), (std::vector<std::string> {"minutes.txt", "plan.txt"}));
    EXPECT_LT(result.passages[1].timestamp_ms, now_ms() - 29 * DAY_MS);
    EXPECT_EQ(result.passages[1].citation_index, 2);
    // Whoever says less of it isn't nearer by being newer, unless it is the same document.
    store(newer, {"Sat beside a pilot in the train, who told me much about the north and nothing about the weather."});
    EXPECT_EQ(titles(ask("How long does the pilot take?"))[0], "plan.txt");
    std::filesystem::path const final = m_storage.home() / "plan final.txt";
    std::ofstream(final) << "x";
    store(final, {"The board has talked it over for long: the pilot starts on 2 March, whatever else may happen."});
    EXPECT_EQ(titles(ask("How long does the pilot take?"))[0], "plan final.txt");
}
