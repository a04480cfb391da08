#include "llm/answer_turn.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "llm/answer/extractive_answer.h"
#include "rag/query/small_talk.h"
#include "rag/query/terms.h"
#include "rules/directives.h"
#include "storage/documents/documents.h"

#include <fmt/format.h>

namespace vembra::llm {

using records::ChatCitation;
using records::ModelTier;

AnswerTurn::AnswerTurn(LlmBridge& bridge, rag::RagEngineContext const& engine, AnswerRequest asked,
    AnswerEvents const& events, std::stop_token stop)
    : bridge(bridge)
    , engine(engine)
    , request(std::move(asked))
    , events(events)
    , stop(std::move(stop))
    , message_id(random_uuid())
    , started_ns(engine.clock.monotonic_ns())
    , passages(std::move(request.found.passages))
    , stats(std::move(request.found.stats))
{
}

uint64_t AnswerTurn::elapsed_ms() const
{
    return uint64_t(engine.clock.monotonic_ns() - started_ns) / 1'000'000;
}

float AnswerTurn::temperature() const
{
    constexpr float TEMPERATURES[] = {0.1f, 0.2f, 0.3f, 0.3f, 0.2f, 0.2f, 0.1f, 0.2f, 0.2f};
    return TEMPERATURES[size_t(classification.archetype)];
}

PromptInputs AnswerTurn::prompt_inputs() const
{
    return {
        .question = request.question,
        .diagnostic = stats.diagnostic_message ? std::string_view(*stats.diagnostic_message) : std::string_view(),
        .asks_for_active_window = scope.active_window,
        .grounding_mode = grounding_mode,
        .classification = classification,
        .constraints = constraints,
        .note = evidence.verdict == rag::CragVerdict::Ambiguous ? evidence.note.value_or("") : "",
        .now_ms = engine.clock.now_ms(),
        .zone = engine.zone,
    };
}

Result<void> AnswerTurn::emit(std::string_view text)
{
    if (text.empty())
        return {};
    if (!first_token_ms)
        first_token_ms = elapsed_ms();
    answer += text;
    if (!events.token_delta(text))
        return fail(ErrorCode::Cancelled, "nobody listens any more");
    return {};
}

void AnswerTurn::say(std::string_view text)
{
    (void)emit(text); // an answer that is whole is stored, whoever still listens
}

void AnswerTurn::begin_anew()
{
    if (answer.empty())
        return;
    answer.clear();
    events.started(request.thread_id, message_id);
}

namespace {
rag::ConversationConstraints constraints_of(AnswerRequest const& request)
{
    rag::ConversationConstraints constraints;
    for (records::ChatMessage const& message : request.history) {
        if (message.role == "user")
            rag::update_conversation_constraints(message.content, constraints);
    }
    rag::update_conversation_constraints(request.question, constraints);
    return constraints;
}
} // namespace

void prepare_answer(AnswerTurn& turn)
{
    AnswerRequest const& request = turn.request;
    int64_t const now_ms = turn.engine.clock.now_ms();
    turn.events.started(request.thread_id, turn.message_id);

    turn.scope = rag::parse_scope_directives(request.question, now_ms, turn.engine.zone);
    turn.finds_nothing_in_scope = turn.passages.empty() && (turn.stats.diagnostic_message || turn.scope.active_window);
    turn.is_small_talk = !turn.scope.is_given() && rag::is_small_talk_query(request.question);
    bool const needs_no_model = turn.finds_nothing_in_scope || turn.is_small_talk;
    turn.classification = rag::classify_task_archetype(
        request.question, needs_no_model ? rag::EmbedText() : turn.engine.embed_text());
    turn.constraints = constraints_of(request);

    if (turn.is_small_talk)
        turn.passages.clear();
    for (ChatCitation& passage : turn.passages)
        passage.snippet = rules::scrub_untrusted_directives(passage.snippet);
    turn.evidence = rag::evaluate_crag(
        request.resolved_question, turn.passages, request.found.score_details, now_ms, turn.engine.zone);

    // A search nearly always finds something. Where that doesn't speak of a question that isn't about the memory, a
    // model answers it from what it knows.
    bool const is_weak = turn.evidence.verdict == rag::CragVerdict::Incorrect;
    turn.grounding_mode =
        rag::decide_grounding_mode(request.question, turn.scope, !turn.passages.empty() && !is_weak);
    bool const is_forbidden = turn.evidence.hard_fail && !turn.passages.empty();
    bool const may_answer_freely = turn.tier() != ModelTier::OfflineExtractive && !is_forbidden
        && turn.grounding_mode == rag::GroundingMode::GeneralAssistant;
    turn.is_refused = !turn.is_small_talk && is_weak && !may_answer_freely;
    if (is_weak && may_answer_freely)
        turn.passages.clear();
    turn.stats.grounding_mode = name_of(turn.grounding_mode);
    turn.stats.task_archetype = name_of(turn.classification.archetype);
    turn.stats.crag_verdict = name_of(turn.evidence.verdict);
    if (turn.is_refused)
        turn.stats.passages_selected = 0;
    turn.events.retrieval_complete(turn.is_refused ? CitationList() : CitationList(turn.passages),
        turn.is_small_talk ? 0 : turn.stats.retrieval_duration_ms);
}

std::string extractive_answer(AnswerTurn const& turn, CitationList passages)
{
    PromptInputs const inputs = turn.prompt_inputs();
    return compose_extractive_answer({.question = inputs.question,
                                         .citations = passages,
                                         .diagnostic = inputs.diagnostic,
                                         .classification = turn.classification,
                                         .constraints = turn.constraints},
        inputs.now_ms, turn.engine.zone);
}

std::string with_extractive_banner(AnswerTurn const& turn, std::string answer)
{
    uint64_t const milliseconds =
        turn.stats.retrieval_duration_ms > 0 ? turn.stats.retrieval_duration_ms : turn.elapsed_ms();
    return fmt::format(
        "[⚡ Peravinth Extractive Mode • {} passages • {}ms]\n\n{}", turn.passages.size(), milliseconds, answer);
}

std::string low_evidence_answer(AnswerTurn const& turn)
{
    constexpr size_t SUGGESTIONS = 3;
    std::string const& question = turn.request.resolved_question;
    auto const terms = rag::specific_terms(rag::query_content_terms(text::ascii_lower(question)));
    return rag::compose_low_evidence_reply(question, turn.evidence,
        storage::documents::list_recent_documents_and_projects(
            turn.engine.storage, VaultId(turn.request.vault.vault_id), terms, SUGGESTIONS));
}

} // namespace vembra::llm
