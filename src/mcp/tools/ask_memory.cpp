#include "base/text.h"
#include "daemon/capture/foreground.h"
#include "daemon/knowledge/find_passages.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/answer/for_assistants.h"
#include "mcp/tools/tool.h"
#include "rag/query/grounding_mode.h"
#include "storage/program/audit_log.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
constexpr size_t PASSAGES = 8;
constexpr std::string_view NOTHING_FOUND =
    "Nothing was found. What is looked for may be told in other words: try a synonym or a name, without a scope.";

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

// Only the user decides whether anything leaves the machine.
Result<void> check_cloud_is_allowed(ToolCall const& call)
{
    if (call.profile.allows_cloud_models()) {
        if (TRY(llm::load_llm_settings(call.daemon.storage())).active_tier == records::ModelTier::ByokCloud)
            return {};
        return fail(ErrorCode::Invalid,
            "The user's questions stay on this machine: no cloud is chosen under Settings. Please use 'local' or "
            "'extractive' tier.");
    }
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

// Only what a model that has read the passages says of them.
std::string grade(records::ChatRetrievalStats const& stats)
{
    std::string text;
    if (stats.confidence_percent)
        text += fmt::format("Confidence: {}% ({}) • ", *stats.confidence_percent, stats.crag_verdict.value_or(""));
    if (stats.total_claims)
        text += fmt::format("Grounded Claims: {}/{} • ", stats.grounded_claims.value_or(0), *stats.total_claims);
    return text;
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
    std::string const question = scope.empty() ? query : scope + " " + query;
    auto const window = daemon::latest_window(call.daemon, call.vault);
    rag::RetrievalResult const found =
        daemon::find_passages(call.daemon, question, call.vault, window ? &*window : nullptr, PASSAGES);
    std::string_view const mode = name_of(rag::decide_grounding_mode(query, found.scope, !found.passages.empty()));

    std::string answer;
    records::ChatRetrievalStats stats = found.stats;
    bool needs_passages = true;
    size_t citations = found.passages.size();
    auto const model = std::ranges::find(MODEL_TIERS, tier, &ModelTier::name);
    if (model != std::end(MODEL_TIERS)) {
        auto const written = ask_model(call, question, found, model->tier);
        if (written && !text::trim(written->content).empty()) {
            answer = written->content;
            stats = written->retrieval_stats.value_or(stats);
            needs_passages = written->citations.empty() && !found.passages.empty(); // it says that none answers
        } else if (!written) {
            answer = fmt::format(fmt::runtime(model->notice), written.error().message);
        }
    }
    if (needs_passages) {
        std::string const diagnostic = found.stats.diagnostic_message.value_or("");
        std::vector<std::string> parts = llm::write_for_assistants(found, engine.zone);
        citations = parts.size();
        if (parts.empty() && diagnostic.empty())
            parts.emplace_back(NOTHING_FOUND);
        for (std::string_view const before : {std::string_view(diagnostic), text::trim(answer)}) {
            if (!before.empty())
                parts.emplace(parts.begin(), before);
        }
        answer = text::join(parts, "\n\n");
    }
    return ToolAnswer {.head = fmt::format("[Vembra Memory • {}{} citations • Mode: {} • Task: {}]\n\n", grade(stats),
                           citations, mode, name_of(found.task.archetype)),
        .text = std::move(answer),
        .audit_detail = fmt::format("tier='{}' citations_count={} query_len={}", tier, citations, query.size()),
        .shown = shown_in(found.passages)};
}

} // namespace vembra::mcp::tools
