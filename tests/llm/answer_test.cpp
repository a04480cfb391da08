#include "base/lists.h"
#include "llm/answer_turn.h"
#include "llm/bridge.h"
#include "llm/documents/analysis.h"
#include "platform/open_file.h"
#include "storage/conversations/chats.h"
#include "storage/program/audit_log.h"
#include "support/http_server.h"
#include "support/temporary_storage.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <sys/socket.h>
#include <unistd.h>

using namespace vembra;
using namespace vembra::llm;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Json = nlohmann::json;

namespace {
// A question about a lease, and every service that could answer it played by one server.
struct AnswerTest : testing::Test {
    AnswerTest()
    {
        EXPECT_TRUE(storage::save_chat_thread(*storage, {.id = "thread", .vault_id = "personal"}));
        request.settings.active_provider = LlmProvider::LmStudio;
        request.settings.local_endpoint = server.url("/v1");
        request.vault.vault_id = "personal";
        request.thread_id = "thread";
        request.question = "When does the lease of the workshop end?";
        request.found.evidence = {.verdict = rag::CragVerdict::Correct, .score = 0.9f};
        request.found.passages = {{.citation_index = 1,
            .source_kind = "Document",
            .title = "lease.md",
            .file_path_or_url = "/home/ann/lease.md",
            .snippet = "The lease of the workshop ends on 30 June. Notice goes to Sarah Connor, sarah@example.com.",
            .score = 0.9f,
            .chunk_id = "c1",
            .artifact_id = "a1"}};
    }

    Result<records::ChatMessage> answer()
    {
        events.clear();
        AnswerEvents const sink([&](std::string_view json) {
            events.push_back(Json::parse(json));
            return !leaves_at_first_word || events.back()["type"] != "tokenDelta";
        });
        return bridge.generate(rag::RagEngineContext {.storage = *storage}, std::move(request), sink);
    }
    AnswerRequest same_again() const
    {
        return {request.settings, request.vault, request.thread_id, {}, request.question, request.found, {}};
    }
    // What stands on the screen in the end.
    std::string shown() const
    {
        std::string text;
        for (Json const& event : events) {
            if (event["type"] == "started")
                text.clear();
            if (event["type"] == "tokenDelta")
                text += event["data"]["delta"];
        }
        return text;
    }
    std::vector<std::string> types() const
    {
        std::vector<std::string> types;
        for (Json const& event : events)
            add_new(types, event["type"].get<std::string>());
        return types;
    }
    std::vector<std::string> audit_events() const
    {
        std::vector<std::string> types;
        auto const chain =
            storage->read(VaultId(), [](storage::Connection& db) { return storage::read_audit_chain(db, VaultId()); });
        for (auto const& entry : chain.value())
            types.push_back(entry.event_type);
        return types;
    }
    static std::string completion(std::initializer_list<std::string_view> deltas)
    {
        std::string stream;
        for (std::string_view const delta : deltas)
            stream += fmt::format("data: {}\n\n", Json {{"choices", {{{"delta", {{"content", delta}}}}}}}.dump());
        return stream;
    }

    test::HttpServer server;
    test::TemporaryStorage storage;
    net::Endpoints endpoints {.openai = server.url(),
        .anthropic = server.url(),
        .gemini = server.url(),
        .ollama = server.url("/ollama"),
        .lm_studio = server.url()};
    LlmBridge bridge {storage.shared(), nullptr, endpoints};
    AnswerRequest request;
    std::vector<Json> events;
    bool leaves_at_first_word = false;
};
} // namespace

TEST_F(AnswerTest, a_local_model_answers_word_by_word_and_its_answer_is_stored)
{
    server.set("/v1/chat/completions",
        {.body = completion({"The lease ends ", "on 30 June [1]", " [7]."}) + "data: [DONE]\n\n"});
    records::ChatMessage const message = answer().value();
    EXPECT_EQ(message.content, "The lease ends on 30 June [1].");
    EXPECT_EQ(message.citations.size(), 1);
    EXPECT_THAT(types(), testing::ElementsAre("started", "retrievalComplete", "tokenDelta", "complete"));
    EXPECT_EQ(events.back()["data"]["full_text"], message.content);
    EXPECT_EQ(events.back()["data"]["retrieval_stats"]["groundingMode"], "hybrid");
    EXPECT_THAT(server.last_request(), HasSubstr("sarah@example.com")); // it stays on this machine
    EXPECT_THAT(audit_events(), Not(testing::Contains("CLOUD_LLM_DISPATCH_APPROVED")));
}

TEST_F(AnswerTest, without_a_working_model_the_passages_answer_and_say_why)
{
    struct Case {
        char const* name;
        test::HttpServer::Answer answer;
        char const* reason;
    };
    std::string const refusal = "I'm sorry, but I don't have access to your files.";
    Case const cases[] = {
        {"it fails", {.status = 500, .body = "out of memory"}, "HTTP 500 Internal Server Error: out of memory"},
        {"it breaks off", {.body = completion({"The lease"}) + std::string(100, ' '), .cut_after = 100}, "chunk error"},
        {"it reports an error in mid-stream",
            {.body = completion({"The lease"}) + "data: {\"error\": {\"message\": \"out of slots\"}}\n\n"},
            "out of slots"},
        {"it claims to know nothing", {.body = completion({refusal})}, "attempted an ungrounded refusal"},
        {"it claims so after a greeting", {.body = completion({"Hello! ", refusal})},
            "attempted an ungrounded refusal"},
        {"it says nothing", {.body = "data: [DONE]\n\n"}, "gave no answer"},
    };
    request.found.passages[0].snippet += " The rent rises [7].";
    for (Case const& c : cases) {
        SCOPED_TRACE(c.name);
        server.set("/v1/chat/completions", c.answer);
        AnswerRequest again = same_again();
        records::ChatMessage const message = answer().value();
        request = std::move(again);
        EXPECT_THAT(message.content, StartsWith("[⚡ Peravinth Extractive Mode • 1 passages"));
        EXPECT_THAT(message.content, HasSubstr("30 June"));
        EXPECT_THAT(message.content, HasSubstr("rises [7].")); // a quote, and no marker
        EXPECT_THAT(*message.retrieval_stats->diagnostic_message, HasSubstr(c.reason));
        EXPECT_EQ(shown(), message.content); // nothing of the broken answer stands before it
    }
}

TEST_F(AnswerTest, a_model_reads_what_was_found_and_says_whether_it_answers)
{
    request.found.evidence = {.verdict = rag::CragVerdict::Ambiguous};
    request.found.stats.crag_verdict = "Ambiguous";
    AnswerRequest again = same_again();
    server.set("/v1/chat/completions", {.body = completion({"On 30 June [1]."}) + "data: [DONE]\n\n"});
    records::ChatMessage const written = answer().value();
    EXPECT_EQ(written.citations.size(), 1);
    EXPECT_EQ(written.retrieval_stats->total_claims, 1);
    EXPECT_THAT(server.last_request(), testing::AllOf(HasSubstr("ends on 30 June"), HasSubstr("Partial evidence")));

    request = std::move(again);
    again = same_again();
    server.set("/v1/chat/completions", {.body = completion({"The passages do not mention it."}) + "data: [DONE]\n\n"});
    EXPECT_TRUE(answer()->citations.empty());
    EXPECT_EQ(events[events.size() - 2]["data"]["citations"], Json::array()); // the reader had been told of some

    request = std::move(again);
    request.settings.active_tier = records::ModelTier::OfflineExtractive;
    records::ChatMessage const unread = answer().value();
    EXPECT_THAT(unread.content, HasSubstr("[1] lease.md (")); // and nothing about how well it answers
    EXPECT_FALSE(unread.retrieval_stats->confidence_percent || unread.retrieval_stats->total_claims);
}

TEST_F(AnswerTest, a_reader_who_leaves_ends_the_answer_and_nothing_is_stored)
{
    server.set("/v1/chat/completions", {.body = completion({std::string(200, 'x'), "more"})});
    leaves_at_first_word = true;
    EXPECT_EQ(answer().error().code, ErrorCode::Cancelled);
    EXPECT_THAT(types(), Not(testing::Contains("complete")));
}

TEST_F(AnswerTest, a_cloud_sees_placeholders_and_the_user_sees_the_values)
{
    struct Case {
        LlmProvider provider;
        char const* path;
        std::function<std::string(std::string const&)> event;
    };
    Case const cases[] = {
        {LlmProvider::OpenAi, "/v1/chat/completions", [](std::string const& text) { return completion({text}); }},
        {LlmProvider::Claude, "/v1/messages",
            [](std::string const& text) {
                Json const event = {
                    {"type", "content_block_delta"}, {"delta", {{"type", "text_delta"}, {"text", text}}}};
                return "event: content_block_delta\ndata: " + event.dump() + "\n\n";
            }},
        {LlmProvider::Gemini, "/v1beta/models/my%2Fmodel:streamGenerateContent?alt=sse",
            [](std::string const& text) {
                return "data: " + Json {{"candidates", {{{"content", {{"parts", {{{"text", text}}}}}}}}}}.dump();
            }},
    };
    AnswerRequest const asked = std::move(request);
    for (Case const& c : cases) {
        SCOPED_TRACE(name_of(c.provider));
        server.answer_with(c.path, [&](std::string const& sent) {
            // The model repeats the placeholder that stands for the address, in two pieces.
            size_t const at = sent.find("[[VB_", sent.find("Notice goes to"));
            std::string const name = sent.substr(at, sent.find("]]", at) + 2 - at);
            return test::HttpServer::Answer {
                .body = c.event("Ask " + name.substr(0, 7)) + "\n\n" + c.event(name.substr(7) + " [1].")};
        });
        request = {asked.settings, asked.vault, asked.thread_id, {}, asked.question, asked.found, false,
            SecretBytes(bytes_of("sk-secret-key-of-the-user"))};
        request.settings.active_tier = records::ModelTier::ByokCloud;
        request.settings.active_provider = c.provider;
        request.settings.active_model = "my/model";
        records::ChatMessage const message = answer().value();
        EXPECT_EQ(message.content, "Ask Sarah Connor [1].");
        EXPECT_EQ(shown(), message.content);
        EXPECT_THAT(server.last_request(), HasSubstr("sk-secret-key-of-the-user"));
        EXPECT_THAT(server.last_request(), Not(HasSubstr("Connor")));
        EXPECT_THAT(server.last_request(), Not(HasSubstr("sarah@example.com")));
    }
    EXPECT_EQ(std::ranges::count(audit_events(), "CLOUD_LLM_DISPATCH_APPROVED"), 3);
}

TEST_F(AnswerTest, a_question_about_this_document_takes_no_conversation_along)
{
    server.set("/v1/chat/completions", {.body = completion({"A lease [1]."})});
    request.history = {{.role = "user", .content = "Who was on the roof?"}};
    request.question = "What is this document about?";
    request.settings.active_tier = records::ModelTier::ByokCloud;
    request.settings.active_provider = LlmProvider::OpenAi;
    request.cloud_key = SecretBytes(bytes_of("sk-secret-key-of-the-user"));
    ASSERT_TRUE(answer());
    EXPECT_THAT(server.last_request(), HasSubstr("What is this document about?"));
    EXPECT_THAT(server.last_request(), Not(HasSubstr("on the roof")));
}

TEST_F(AnswerTest, a_vault_under_strict_rules_sends_nothing)
{
    server.set("/v1/chat/completions", {.body = completion({"never"})});
    request.vault.compliance_mode = ComplianceMode::HipaaStrict;
    request.settings.active_tier = records::ModelTier::ByokCloud;
    request.settings.active_provider = LlmProvider::OpenAi;
    request.cloud_key = SecretBytes(bytes_of("sk-secret-key-of-the-user"));
    EXPECT_THAT(answer().error().message, HasSubstr("prohibits cloud LLM dispatch for vault 'personal'"));
    EXPECT_EQ(events.back()["type"], "error");
    EXPECT_EQ(server.requests(), 0);
    EXPECT_THAT(audit_events(), testing::Contains("CLOUD_LLM_BLOCKED_HIPAA"));
}

TEST_F(AnswerTest, a_failed_cloud_answer_is_an_error_that_tells_no_key)
{
    server.set(
        "/v1/chat/completions", {.status = 401, .body = "Incorrect API key provided: sk-secret-key-of-the-user"});
    request.settings.active_tier = records::ModelTier::ByokCloud;
    request.settings.active_provider = LlmProvider::OpenAi;
    request.cloud_key = SecretBytes(bytes_of("sk-secret-key-of-the-user"));
    std::string const message = answer().error().message;
    EXPECT_THAT(message, StartsWith("Local/OpenAI server HTTP 401 Unauthorized: Incorrect API key"));
    EXPECT_THAT(message, Not(HasSubstr("secret")));
    EXPECT_EQ(events.back()["data"]["message"], message);
}

TEST_F(AnswerTest, a_cloud_reads_documents_only_when_it_is_asked_to)
{
    server.set("/v1/chat/completions", {.body = completion({"{}"})});
    LlmSettings const settings {.active_tier = records::ModelTier::ByokCloud, .active_provider = LlmProvider::OpenAi};
    for (bool const is_asked : {false, true}) {
        Analyst const analyst {bridge, system_clock(), settings, request.vault,
            SecretBytes(bytes_of("sk-secret-key-of-the-user")), is_asked};
        EXPECT_EQ(ask_for_json(analyst, {"Describe it.", "The lease of Sarah Connor"}, {}).has_value(), is_asked);
        EXPECT_EQ(server.requests(), is_asked);
    }
    EXPECT_THAT(server.last_request(), Not(HasSubstr("Connor")));
}

// Whoever is first to listen where Ollama is expected would read every question, and what was found for it.
TEST_F(AnswerTest, nothing_goes_to_a_model_of_another_user)
{
    sockaddr_in address {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    platform::OpenFile const socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(socket.get(), any, size), 0);
    ASSERT_EQ(::listen(socket.get(), 9), 0);
    ASSERT_EQ(::getsockname(socket.get(), any, &size), 0);
    if (::fchown(socket.get(), 4711, gid_t(-1)) != 0)
        GTEST_SKIP() << "Only root can listen for somebody else";
    request.settings.local_endpoint = fmt::format("http://127.0.0.1:{}", ntohs(address.sin_port));
    ASSERT_TRUE(answer());
    EXPECT_THAT(events.back().dump(), HasSubstr("Another user of this machine answers at"));
    while (platform::OpenFile const visitor {::accept4(socket.get(), nullptr, nullptr, SOCK_NONBLOCK)}) {
        char byte;
        EXPECT_LE(::read(visitor.get(), &byte, 1), 0);
    }
}

TEST_F(AnswerTest, what_a_server_repeats_of_the_question_stays_out_of_the_log)
{
    request.question = "Who was on the roof?";
    server.set("/v1/chat/completions", {.status = 400, .body = R"({"input": "Who was on the roof?"})"});
    testing::internal::CaptureStderr();
    ASSERT_TRUE(answer());
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
        testing::AllOf(HasSubstr("HTTP 400 Bad Request\n"), Not(HasSubstr("roof"))));
}

TEST_F(AnswerTest, a_failing_service_is_followed_by_another_and_a_dead_one_costs_no_time_twice)
{
    // Nobody listens at the chosen address, so the usual one is asked.
    server.set("/ollama/api/chat",
        {.body = "{\"message\": {\"content\": \"On 30 June [1].\"}}\n{\"done\": true}\nnever read"});
    request.settings = {.active_model = "gpt-4o", .local_endpoint = "http://127.0.0.1:1"};
    EXPECT_EQ(answer().value().content, "On 30 June [1].");
    EXPECT_THAT(server.last_request(), HasSubstr("\"model\":\"qwen2.5:3b\""));
    EXPECT_THAT(server.last_request(), HasSubstr("\"temperature\":0.20000000298023224"));
    EXPECT_FALSE(bridge.reachability().can_be_tried("http://127.0.0.1:1/v1"));
    EXPECT_TRUE(bridge.reachability().can_be_tried(server.url()));
    EXPECT_TRUE(bridge.reachability().can_be_tried("http://127.example.com")); // not on this machine
}

TEST_F(AnswerTest, a_local_endpoint_on_another_machine_gets_no_more_than_a_cloud)
{
    request.settings.local_endpoint = "http://models.example.com";
    request.vault.allow_cloud_llm = false;
    EXPECT_THAT(*answer()->retrieval_stats->diagnostic_message, HasSubstr("prohibits cloud LLM dispatch"));
}

TEST(CitationMarkers, that_point_nowhere_go_and_code_stays)
{
    struct Case {
        char const* answer;
        char const* shown;
    };
    constexpr Case CASES[] = {
        {"It ends [2]. Soon [7].", "It ends [2]. Soon."},
        {"See [ 1, 9 ,2 ] there", "See [1, 2] there"},
        {"array[0], f(x)[5], a[1][8]", "array[0], f(x)[5], a[1][8]"},
        {"[a] [] [1 of 2]", "[a] [] [1 of 2]"},
        {"`x = [10, 20]` and\n```\ny = [30]\n```\n[30]", "`x = [10, 20]` and\n```\ny = [30]\n```\n"},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(normalize_citation_markers(c.answer, 3), c.shown);
    EXPECT_TRUE(is_no_evidence_answer("The passages do not mention a lease."));
    EXPECT_FALSE(is_no_evidence_answer("The passages do not mention a lease, but a loan [2]."));
}
