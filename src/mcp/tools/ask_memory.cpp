#include "base/text.h"
#include "daemon/capture/foreground.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/answer/extractive_answer.h"
#include "llm/answer/grounding.h"
#include "mcp/tools/tool.h"
#include "rag/query/grounding_mode.h"
#include "rag/rank/judge.h"
#include "storage/program/audit_log.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
constexpr size_t PASSAGES = 8;

// Who writes the answer, and what stands before it when they can't.
struct ModelTier {
    std::string_view name;
    records::ModelTier tier;
    char const* notice;
};
constexpr ModelTier MODEL_TIERS[] = {
    {"cloud", records::ModelTier::ByokCloud,
        "> [!WARNING] Cloud LLM synthesis error ({}). Falling back to Offline Extractive Synthesizer.\n\n"},
    {"local", records::ModelTier::Local,
        "> [!NOTE] Local LLM runtime unavailable ({}). Falling back to Offline Extractive Synthesizer.\n\n"},
};

Result<void> check_cloud_is_allowed(ToolCall const& call)
{
    if (call.profile.allows_cloud_models())
        return {};
    storage::note_audit_event(call.daemon.storage(), call.vault, "MCP_CLOUD_LLM_BLOCKED",
        "Cloud synthesis rejected by AI Compliance Firewall policy (HIPAA Strict or cloud LLM disabled)");
    return fail(ErrorCode::Invalid,
        fmt::format("AI Compliance Firewall Policy Violation: Vault '{}' has cloud LLM disabled or is operating under "
                    "HIPAA Strict compliance. Please use 'local' or 'extractive' tier.",
            call.vault.text()));
}

Result<records::ChatMessage> ask_model(
    ToolCall const& call, std::string const& question, rag::RetrievalResult const& found, records::ModelTier tier)
{
    storage::Storage& storage = call.daemon.storage();
    llm::LlmSettings settings = llm::load_llm_settings(storage).value_or(llm::LlmSettings());
    settings.active_tier = tier;
    llm::AnswerRequest request {.settings = settings,
        .vault = call.profile,
        .thread_id = {},
        .history = {},
        .question = question,
        .found = found,
        .cloud_key = llm::user_key(storage, settings),
        .needs_model = true};
    llm::AnswerEvents const nobody([](std::string_view) { return true; });
    return call.daemon.llm().generate(call.daemon.rag_engine(), std::move(request), nobody, call.caller.cancelled);
}

std::string compose_answer(
    std::string_view question, rag::RetrievalResult const& found, int64_t now_ms, TimeZone const& zone)
{
    rag::ConversationConstraints wishes;
    rag::update_conversation_constraints(question, wishes);
    return llm::compose_extractive_answer({.question = question,
                                              .citations = found.passages,
                                              .diagnostic = found.stats.diagnostic_message.value_or(""),
                                              .classification = found.task,
                                              .constraints = std::move(wishes),
                                              .evidence = &found.evidence,
                                              .related = found.related,
                                              .words = found.words},
        now_ms, zone);
}

std::string_view verdict_of(rag::CragEvaluation const& evidence, bool found_anything, llm::Grounding const& grounding)
{
    if (evidence.verdict == rag::CragVerdict::Incorrect
        && (!found_anything || grounding.total_claims == 0 || evidence.hard_fail))
        return name_of(rag::CragVerdict::Incorrect);
    return name_of(grounding.confidence_percent > 69 ? rag::CragVerdict::Correct
            : grounding.confidence_percent >= 40     ? rag::CragVerdict::Ambiguous
                                                     : rag::CragVerdict::Incorrect);
}
} // namespace

Result<ToolAnswer> ask_memory(ToolCall const& call)
{
    std::string const query = TRY(required_text(call.arguments, "query"));
    std::string const scope(text::trim(optional_text(call.arguments, "scope").value_or("")));
    std::string const tier =
        text::ascii_lower(text::trim(optional_text(call.arguments, "tier").value_or("extractive")));
    if (tier == "cloud")
        TRY(check_cloud_is_allowed(call));

    rag::RagEngineContext const engine = call.daemon.rag_engine();
    int64_t const now_ms = engine.clock.now_ms();
    std::string const question = scope.empty() ? query : scope + " " + query;
    auto const window = daemon::latest_window(call.daemon, call.vault);
    rag::RetrievalResult found =
        rag::decompose_query(engine, question, call.vault, window ? &*window : nullptr, PASSAGES);
    rag::CragEvaluation const& evidence = found.evidence;
    std::string_view const mode = name_of(rag::decide_grounding_mode(query, found.scope, !found.passages.empty()));

    std::string notice;
    std::string answer;
    auto const model = std::ranges::find(MODEL_TIERS, tier, &ModelTier::name);
    if (model != std::end(MODEL_TIERS)) {
        auto const written = ask_model(call, question, found, model->tier);
        if (written)
            answer = written->content;
        else
            notice = fmt::format(fmt::runtime(model->notice), written.error().message);
    }
    if (text::trim(answer).empty())
        answer = compose_answer(question, found, now_ms, engine.zone);
    if (!found.passages.empty() && rag::says_that_nothing_answers(answer))
        answer += "\n\nThe tool `search_documents` shows the passages that come nearest.";
    if (evidence.verdict == rag::CragVerdict::Incorrect)
        found.passages.clear(); // the answer doesn't rest on them
    llm::Grounding const grounding = llm::measure_grounding(answer, found.passages, evidence.score);

    return ToolAnswer {
        .head = fmt::format(
            "[Vembra Memory • Confidence: {}% ({}) • Grounded Claims: {}/{} • {} citations • Mode: {} • Task: {}]\n\n",
            grounding.confidence_percent, verdict_of(evidence, !found.passages.empty(), grounding),
            grounding.grounded_claims, grounding.total_claims, found.passages.size(), mode,
            name_of(found.task.archetype)),
        .text = notice + answer,
        .audit_detail =
            fmt::format("tier='{}' citations_count={} query_len={}", tier, found.passages.size(), query.size())};
}

} // namespace vembra::mcp::tools
