#include "llm/answer_turn.h"

#include "base/identifiers.h"
#include "llm/answer/extractive_answer.h"
#include "rag/rank/judge.h"
#include "rules/directives.h"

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
    return TEMPERATURES[size_t(request.found.task.archetype)];
}

PromptInputs AnswerTurn::prompt_inputs() const
{
    return {
        .question = request.question,
        .diagnostic = stats.diagnostic_message ? std::string_view(*stats.diagnostic_message) : std::string_view(),
        .asks_for_active_window = request.found.scope.active_window,
        .grounding_mode = grounding_mode,
        .classification = request.found.task,
        .constraints = constraints,
        .note = is_doubtful                                     ? rag::PARTIAL_EVIDENCE
            : evidence().verdict == rag::CragVerdict::Ambiguous ? evidence().note.value_or("")
                                                                : "",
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

// Words alone can only guess whether a passage answers, so a model reads those that come near. A cloud gets them only
// where the question is about the memory.
bool may_answer_after_all(AnswerTurn const& turn)
{
    rag::CragEvaluation const& evidence = turn.evidence();
    if (evidence.verdict != rag::CragVerdict::Incorrect || evidence.hard_fail || evidence.is_read
        || evidence.score < rag::NEAR || turn.passages.empty())
        return false;
    return turn.tier() == ModelTier::Local
        || rag::decide_grounding_mode(turn.request.question, turn.request.found.scope, false)
        != rag::GroundingMode::GeneralAssistant;
}
} // namespace

void prepare_answer(AnswerTurn& turn)
{
    AnswerRequest const& request = turn.request;
    rag::ScopeDirectives const& scope = request.found.scope;
    turn.events.started(request.thread_id, turn.message_id);
    turn.constraints = constraints_of(request);
    turn.finds_nothing_in_scope = turn.passages.empty() && (turn.stats.diagnostic_message || scope.active_window);
    for (ChatCitation& passage : turn.passages)
        passage.snippet = rules::scrub_untrusted_directives(passage.snippet);

    // A search nearly always finds something. Where that doesn't speak of a question that isn't about the memory, a
    // model answers it from what it knows.
    rag::CragEvaluation const& evidence = turn.evidence();
    bool const has_model = turn.tier() != ModelTier::OfflineExtractive;
    turn.is_doubtful = has_model && may_answer_after_all(turn);
    bool const is_weak = evidence.verdict == rag::CragVerdict::Incorrect && !turn.is_doubtful;
    turn.grounding_mode = rag::decide_grounding_mode(request.question, scope, !turn.passages.empty() && !is_weak);
    bool const is_forbidden = evidence.hard_fail && !turn.passages.empty();
    bool const may_answer_freely =
        has_model && !is_forbidden && turn.grounding_mode == rag::GroundingMode::GeneralAssistant;
    turn.is_refused = !request.is_small_talk && is_weak && !may_answer_freely;
    if (is_weak && may_answer_freely)
        turn.passages.clear();
    turn.stats.grounding_mode = name_of(turn.grounding_mode);
    turn.stats.task_archetype = name_of(request.found.task.archetype);
    turn.stats.crag_verdict = name_of(turn.evidence().verdict);
    if (turn.is_refused)
        turn.stats.passages_selected = 0;
    turn.events.retrieval_complete(
        turn.is_refused ? CitationList() : CitationList(turn.passages), turn.stats.retrieval_duration_ms);
}

static std::string extractive_answer(AnswerTurn const& turn, CitationList passages, rag::CragEvaluation const* evidence)
{
    PromptInputs const inputs = turn.prompt_inputs();
    rag::RetrievalResult const& found = turn.request.found;
    return compose_extractive_answer({.question = inputs.question,
                                         .citations = passages,
                                         .diagnostic = inputs.diagnostic,
                                         .classification = found.task,
                                         .constraints = turn.constraints,
                                         .evidence = evidence,
                                         .related = found.related,
                                         .words = found.words},
        inputs.now_ms, turn.engine.zone);
}

std::string extractive_answer(AnswerTurn const& turn, CitationList passages)
{
    return extractive_answer(turn, passages, passages.empty() ? nullptr : &turn.evidence());
}

std::string with_extractive_banner(AnswerTurn const& turn, std::string answer)
{
    uint64_t const milliseconds =
        turn.stats.retrieval_duration_ms > 0 ? turn.stats.retrieval_duration_ms : turn.elapsed_ms();
    return fmt::format(
        "[⚡ Peravinth Extractive Mode • {} passages • {}ms]\n\n{}", turn.passages.size(), milliseconds, answer);
}

void refuse(AnswerTurn& turn, std::string_view hint)
{
    if (!turn.is_refused)
        turn.events.retrieval_complete({}, turn.stats.retrieval_duration_ms);
    turn.is_refused = true;
    turn.stats.passages_selected = 0;
    turn.say(extractive_answer(turn, {}, &turn.evidence()) + std::string(hint));
}

} // namespace vembra::llm
