#include "rag/query/coreference.h"
#include "rag/query/intents.h"
#include "rag/query/named_hours.h"
#include "rag/query/phrases.h"
#include "rag/query/small_talk.h"
#include "rag/query/source_kinds.h"
#include "rag/query/task_classifier.h"
#include "rag/query_plan.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::rag;

TEST(Intents, are_told_by_wording)
{
    struct Case {
        bool (*detector)(std::string_view);
        char const* yes;
        char const* no;
    };
    Case const cases[] = {
        {is_current_document_query, "Summarize this paper", "how does this docker file use the authorization flow"},
        {is_file_edit_query, "Show my edits", "what has changed"},
        {is_file_edit_query, "WHAT CHANGED", "changing rooms"},
        {is_decision_listing_query, "decisions?", "indecisive choices"},
        {is_decision_listing_query, " Notes. ", "my notes on it"},
        {is_decision_listing_query, "why did we take that decision", "deciding"},
        {is_architecture_query, "describe the architecture", "architecture"},
        {is_handoff_query, "where did I leave off?", "where did I leave my keys"},
        {is_multi_source_summary_query, "Summarize the code and the documents and our decisions",
            "summarize the paper"},
        {is_multi_source_summary_query, "executive summary of papers and decisions", "summary of papers and decisions"},
        {is_cross_source_query, "compare the parseConfig function with the design doc", "call parseConfig"},
        {is_cross_source_query, "what note mentions user.name", "what note mentions bob"},
    };
    for (Case const& one : cases) {
        EXPECT_TRUE(one.detector(one.yes)) << one.yes;
        EXPECT_FALSE(one.detector(one.no)) << one.no;
    }
}

TEST(Intents, phrases_are_found_between_word_boundaries)
{
    EXPECT_FALSE(contains_phrase_bounded("decisions made", "decision"));
    EXPECT_TRUE(contains_phrase_bounded("undecision, the Decision, then", " decision "));
    EXPECT_FALSE(contains_phrase_bounded("anything", "  "));
    EXPECT_FALSE(contains_phrase_bounded("éric", "ric"));
    EXPECT_TRUE(contains_phrase_bounded("a vs.b", "vs."));
}

TEST(SmallTalk, needs_no_memory)
{
    for (char const* message : {"Hi there!", "hello again team", "thanks so much, vembra", "good night", "?!",
             "help me with the usage guide", "what can you do?", "Assistant, who are you", "vielen Dank", "Tschüss!"})
        EXPECT_TRUE(is_small_talk_query(message)) << message;
    for (char const* message : {"Thanks, that's awesome!", "thanks?", "bye?", "hi, can you find my notes",
             "good night, see the notes.md", "help me fix the build", "hello @docs", "what is the cache"})
        EXPECT_FALSE(is_small_talk_query(message)) << message;
}

TEST(SourceKinds, follow_from_words_for_files)
{
    using enum records::DocumentSourceKind;
    struct Case {
        char const* question;
        std::vector<std::string_view> extensions;
        std::vector<records::DocumentSourceKind> kinds;
    };
    Case const cases[] = {
        {"my tax return in xlsx", {".ofx", ".xbrl", ".xlsx"}, {FinancialLedger, Xlsx}},
        {"tax figures in csv and xlsx",
            {".ofx", ".xbrl", ".xlsx", ".csv", ".tsv", ".ods", ".parquet", ".sql", ".sqlite"},
            {FinancialLedger, Xlsx, Csv, StructuredData, OpenDocument}},
        {"slides from the presentation", {".pptx", ".ppt"}, {Pptx}},
        {"the slides and keynotes", {}, {}},
        {"a c-cda export", {".dcm", ".edi", ".hl7"}, {ClinicalRecord, MedicalImagingMeta, EdiTransaction}},
    };
    for (Case const& one : cases) {
        SourceKindCues const cues = infer_scope_source_kinds(one.question);
        EXPECT_EQ(cues.extensions, one.extensions) << one.question;
        EXPECT_EQ(cues.kinds, one.kinds) << one.question;
    }
}

TEST(TaskClassifier, goes_by_wording_first)
{
    using enum TaskArchetype;
    struct Case {
        char const* question;
        TaskArchetype archetype;
        float confidence;
        AnswerStyle style = AnswerStyle::Standard;
        AnswerFormat format = AnswerFormat::Unspecified;
    };
    Case const cases[] = {
        {"", Explanation, 0.6f},
        {"Make it shorter", MetaRefinement, 0.94f, AnswerStyle::Concise},
        {"explain #3", MetaRefinement, 0.94f},
        {"explain how X works", Explanation, 0.88f},
        {"Is VS Code better", Explanation, 0.6f},
        {"emacs vs code vs vim", Comparison, 0.94f},
        {"Compare the two errors", Comparison, 0.94f},
        {"What decisions did we make", DecisionReview, 0.90f},
        {"what is the total", AggregationTemporal, 0.89f},
        {"Write a function that parses dates", Drafting, 0.92f, AnswerStyle::Standard, AnswerFormat::CodeOrDiff},
        {"who wrote it, as a table in json", DirectLookup, 0.86f, AnswerStyle::Concise, AnswerFormat::Json},
        {"whoami in the debugger", Explanation, 0.6f},
        {"where is it, in detail", DirectLookup, 0.86f, AnswerStyle::DeepDive},
    };
    for (Case const& one : cases) {
        TaskClassification const expected {one.confidence, one.archetype, one.format, one.style, false};
        EXPECT_EQ(classify_task_archetype(one.question), expected) << one.question;
    }
}

TEST(TaskClassifier, compares_with_examples_where_the_wording_says_nothing)
{
    // A model that knows one subject: tables.
    auto const embed = [](std::string_view text) -> Result<vector::Int8Embedding> {
        bool const table = text.find("table") != text.npos;
        return vector::quantize_int8(std::array {table ? 1.0f : 0.0f, table ? 0.0f : 1.0f});
    };
    auto const broken = [](std::string_view) -> Result<vector::Int8Embedding> { return fail("no model yet"); };
    EXPECT_FALSE(classify_task_archetype("table please", broken).from_exemplar);
    TaskClassification const found = classify_task_archetype("table please", embed);
    EXPECT_TRUE(found.from_exemplar);
    EXPECT_EQ(found.archetype, TaskArchetype::MetaRefinement);
}

TEST(Coreference, gives_a_follow_up_the_subject_that_it_lacks)
{
    auto const turn = [](char const* role, std::string content, std::string cited = "") {
        records::ChatMessage message {.role = role, .content = std::move(content)};
        if (!cited.empty())
            message.citations.push_back({.title = std::move(cited)});
        return message;
    };
    std::vector<records::ChatMessage> const plan {turn("user", "summarise @doc:\"the plan.pdf\", please")};
    std::vector<records::ChatMessage> const decision {
        turn("user", "why SQLCipher"), turn("assistant", "Because.", "Decision: Adopt SQLCipher (Document Passage)")};
    std::vector<records::ChatMessage> const branch {
        turn("assistant", "See there.", "Release notes"), turn("user", "@branch:main what is new")};
    std::vector<records::ChatMessage> const day {turn("user", "what did I do yesterday?"),
        turn("assistant", "This.", "Budget"), turn("user", "and on Monday"), turn("assistant", "That.", "Lease")};
    struct Case {
        char const* question;
        std::vector<records::ChatMessage> const& earlier;
        char const* resolved;
    };
    Case const cases[] = {
        {" why that? ", {}, " why that? "},
        {"what about @doc:budget.xlsx", plan, "what about @doc:budget.xlsx"},
        {"what are its risks?", plan, "@doc:\"the plan.pdf\" what are its risks?"},
        {"why that?", decision, "why that? (Adopt SQLCipher)"},
        {"tell me more", branch, "@branch:main tell me more (Release notes)"},
        {"and since when?", decision, "and since when? (Adopt SQLCipher)"},
        {"what does he want", decision, "what does he want (Adopt SQLCipher)"},
        {"who is Renate and what does she want", decision, "who is Renate and what does she want"},
        {"was kostet sie?", decision, "was kostet sie? (Adopt SQLCipher)"},
        {"and on Tuesday?", day, "what did I do and on Tuesday?"},
        {"and on Tuesday?", decision, "and on Tuesday? (Adopt SQLCipher)"},
        {"When?", decision, "When? (Adopt SQLCipher)"},
        {"How does the parser work?", decision, "How does the parser work?"},
    };
    for (Case const& one : cases)
        EXPECT_EQ(resolve_coreference(one.question, one.earlier), one.resolved) << one.question;
}

TEST(NamedHours, are_those_of_a_clock)
{
    struct Case {
        std::string_view text;
        std::string_view from, to;
    };
    constexpr Case CASES[] = {
        {"how long did i work between 9 and 10?", "9:00", "10:00"},
        {"what did i do from 9:15 to 11", "9:15", "11:00"},
        {"what did i do between 2 and 4", "14:00", "16:00"},
        {"how long did i write from 11 to 1", "11:00", "13:00"},
        {"what did i read from 11 to 1 pm", "11:00", "13:00"},
        {"what did i read between 2 and 3 am", "2:00", "3:00"},
        {"what did i read from 10 pm to 1 am", "22:00", "25:00"},
        {"wie lange habe ich von 8 bis 12 uhr gearbeitet", "8:00", "12:00"},
        {"what did i do between ten and eleven?", "10:00", "11:00"},
        {"was habe ich zwischen neun und zwölf gemacht", "9:00", "12:00"},
        {"what was i doing at 10:30?", "10:30", "10:31"},
        {"was habe ich um drei gemacht", "15:00", "15:01"},
        {"did i pay at 3", "", ""},
        {"did i lower the price from 9 to 10?", "", ""},
        {"did i buy from one to two lamps?", "", ""},
        {"what did i read between 30 and 40", "", ""},
    };
    auto const clock = [](int minute) { return fmt::format("{}:{:02}", minute / 60, minute % 60); };
    for (auto const& [text, from, to] : CASES) {
        auto const hours = rag::named_hours(text);
        EXPECT_EQ(hours ? clock(hours->from_minute) : "", from) << text;
        EXPECT_EQ(hours ? clock(hours->to_minute) : "", to) << text;
    }
}
