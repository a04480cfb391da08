#include "llm/prompt/fit.h"

#include "llm/prompt/token_estimate.h"

#include <algorithm>

namespace vembra::llm {

namespace {
constexpr size_t BUDGET_MARGIN = 128;
constexpr size_t FIT_MARGIN = 96;
constexpr size_t FINAL_MARGIN = 64;

constexpr size_t less(size_t a, size_t b)
{
    return a > b ? a - b : 0;
}

size_t answer_reserve(PromptInputs const& inputs, uint32_t max_tokens)
{
    using enum rag::TaskArchetype;
    constexpr size_t BRIEF = 384, NO_LIMIT = 4096;
    constexpr std::pair<rag::TaskArchetype, size_t> LIMITS[] = {{DirectLookup, 512}, {Explanation, 768},
        {SummaryGlobal, NO_LIMIT}, {Drafting, NO_LIMIT}, {Comparison, NO_LIMIT}, {Troubleshooting, 768},
        {AggregationTemporal, 768}, {DecisionReview, 768}, {MetaRefinement, 512}};
    size_t const wanted = max_tokens == 0 ? 1024 : std::clamp<size_t>(max_tokens, 128, 4096);
    bool const is_brief =
        inputs.classification.style == rag::AnswerStyle::Concise || inputs.constraints.length_limit.has_value();
    return std::min(wanted, is_brief ? BRIEF : LIMITS[size_t(inputs.classification.archetype)].second);
}

class Fitting {
public:
    Fitting(PromptInputs const& inputs, CitationList citations, uint32_t max_tokens, size_t context)
        : m_inputs(inputs)
        , m_citations(citations)
        , m_context(context)
        , m_reserve(answer_reserve(inputs, max_tokens))
    {
    }

    FittedPrompt run(std::vector<ChatTurn> turns)
    {
        ChatTurn const question {"user", std::string(m_inputs.question)};
        if (turns.empty())
            turns = {question};
        build(turns);
        while (turns.size() > 1 && !fits()) {
            turns.erase(turns.begin());
            turns = normalize_chat_history(turns);
            if (turns.empty())
                turns = {question};
            build(turns);
        }
        if (!m_citations.empty() && !fits())
            shrink_citations();

        size_t const taken = m_prompt_tokens + m_history_tokens + FINAL_MARGIN;
        return {
            .system_prompt = std::move(m_prompt),
            .turns = std::move(turns),
            .prompt_tokens = m_prompt_tokens + m_history_tokens,
            .answer_token_cap = uint32_t(
                m_context > taken ? std::min(std::max(m_context - taken, FINAL_MARGIN), m_reserve) : m_reserve),
            .overflow = m_context < taken,
        };
    }

private:
    void set(std::string prompt)
    {
        m_prompt = std::move(prompt);
        m_prompt_tokens = estimate_tokens(m_prompt);
    }
    bool fits() const { return m_prompt_tokens + m_history_tokens + m_reserve + FIT_MARGIN <= m_context; }

    void build(std::vector<ChatTurn> const& turns)
    {
        constexpr size_t USUAL_WINDOW = 4096, FOR_TURNS = 1200, FOR_EACH_STYLE = 512;
        m_history_tokens = estimate_history_tokens(turns);
        size_t const style_room = FOR_EACH_STYLE * (1 + size_t(m_inputs.classification.style));
        size_t const usual_room =
            std::min(std::max(less(USUAL_WINDOW, m_history_tokens + FOR_TURNS), FOR_EACH_STYLE), style_room);
        size_t const reserve = std::max(usual_room, m_reserve);
        set(system_prompt_within_budget(
            m_inputs, m_citations, less(m_context, m_history_tokens + reserve + BUDGET_MARGIN)));
    }

    void shrink_citations()
    {
        struct Tier {
            size_t characters;
            size_t count;
        };
        std::vector<records::ChatCitation> ranked(m_citations.begin(), m_citations.end());
        std::ranges::stable_sort(ranked, ranks_before);
        size_t const budget = less(m_context, m_reserve + m_history_tokens + BUDGET_MARGIN);
        for (Tier const tier : {Tier {420, 6}, Tier {280, 4}, Tier {180, 3}, Tier {120, 2}}) {
            std::vector<records::ChatCitation> kept(
                ranked.begin(), ranked.begin() + ptrdiff_t(std::min(tier.count, ranked.size())));
            for (records::ChatCitation& citation : kept)
                citation.snippet = truncate_snippet(citation.snippet, tier.characters);
            set(system_prompt_within_budget(m_inputs, kept, budget));
            if (fits())
                return;
        }
    }

    PromptInputs const& m_inputs;
    CitationList m_citations;
    size_t const m_context;
    size_t const m_reserve; // for the answer
    std::string m_prompt;
    size_t m_prompt_tokens = 0;
    size_t m_history_tokens = 0;
};
} // namespace

FittedPrompt fit_prompt_to_context(PromptInputs const& inputs, CitationList citations, std::vector<ChatTurn> turns,
    uint32_t max_tokens, size_t context_window)
{
    return Fitting(inputs, citations, max_tokens, context_window).run(std::move(turns));
}

} // namespace vembra::llm
