#include "llm/answer_turn.h"

#include "base/identifiers.h"
#include "llm/answer/extractive_answer.h"
#include "llm/answer/places.h"
#include "llm/prompt/token_estimate.h"
#include "rag/query/intents.h"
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
        .may_not_answer = !passages.empty() && request.found.evidence.verdict != rag::CragVerdict::Correct,
        .now_ms = engine.clock.now_ms(),
        .zone = engine.zone,
    };
}

std::vector<ChatTurn> AnswerTurn::conversation(size_t context_size, bool is_local) const
{
    bool const is_about_this_document = rag::is_current_document_query(request.question)
        && request.found.task.archetype != rag::TaskArchetype::MetaRefinement
        && constraints == rag::ConversationConstraints();
    if (request.found.scope.active_window || is_about_this_document)
        return {{"user", request.question}};
    size_t passage_tokens = 0;
    for (ChatCitation const& passage : passages)
        passage_tokens += estimate_tokens(passage.snippet);
    return select_history_turns(request.history, request.question, {context_size, passage_tokens, is_local});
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
    rag::ScopeDirectives const& scope = request.found.scope;
    turn.events.started(request.thread_id, turn.message_id);
    turn.constraints = constraints_of(request);
    turn.finds_nothing_in_scope = turn.passages.empty() && (turn.stats.diagnostic_message || scope.active_window);
    for (ChatCitation& passage : turn.passages)
        passage.snippet = rules::scrub_untrusted_directives(passage.snippet);

    turn.grounding_mode = rag::decide_grounding_mode(request.question, scope, !turn.passages.empty());
    turn.stats.grounding_mode = name_of(turn.grounding_mode);
    turn.stats.task_archetype = name_of(request.found.task.archetype);
    turn.stats.crag_verdict = name_of(request.found.evidence.verdict);
    turn.events.retrieval_complete(turn.passages, turn.stats.retrieval_duration_ms);
}

std::string extractive_answer(AnswerTurn const& turn)
{
    std::vector<ChatCitation> const places = nearest_parts(turn.request.found.words, turn.passages);
    std::string answer = compose_extractive_answer({.question = turn.request.question,
                                                       .scope = turn.request.found.scope,
                                                       .citations = places,
                                                       .diagnostic = turn.stats.diagnostic_message.value_or("")},
        turn.engine.clock.now_ms(), turn.engine.zone);
    if (places.empty())
        return answer;
    uint64_t const milliseconds =
        turn.stats.retrieval_duration_ms > 0 ? turn.stats.retrieval_duration_ms : turn.elapsed_ms();
    return fmt::format("[⚡ Peravinth Extractive Mode • {} passages • {}ms]\n\n{}", places.size(), milliseconds, answer);
}

} // namespace vembra::llm
