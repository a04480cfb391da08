#include "base/log.h"
#include "base/text.h"
#include "llm/answer_turn.h"
#include "llm/cloud_request.h"
#include "llm/local/hardware.h"
#include "llm/local/model_files.h"
#include "llm/prompt/fit.h"
#include "net/reachable.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
constexpr std::string_view TARGET = "vembra_core::llm";

constexpr char SETUP_GUIDE[] = "### 💡 Local Neural Engine Setup\n\n"
                               "Vembra's **100% on-device neural brain** is ready to run offline with zero internet "
                               "access.\n\n"
                               "**Current Status:** {}\n\n"
                               "**To enable on-device AI:**\n"
                               "1. Open **Settings → AI** to download `{}` (~1.9 GB) with 1-Click.\n"
                               "2. Or start your local **Ollama** service (`ollama serve`) on "
                               "`http://127.0.0.1:11434`.\n\n"
                               "*Alternatively, you can connect an active LM Studio instance or configure a BYOK Cloud "
                               "API key in Settings.*";
constexpr std::string_view HOW_TO_GET_A_MODEL =
    "\n\n*Answers come in whole sentences once Ollama runs or a model is downloaded under **Settings → AI**.*";
constexpr std::string_view HOW_TO_RUN_THE_MODEL =
    "\n\n*Answers come in whole sentences once the program that runs your model is here. Choose the model again under "
    "**Settings → AI** to fetch it.*";
constexpr std::string_view CONTEXT_NOTICE =
    "> ⚠️ **Context Notice**: Local neural context limit reached. Providing "
    "grounded extractive summary.\n\n";

class LocalTier {
public:
    explicit LocalTier(AnswerTurn& turn)
        : m_turn(turn)
        , m_settings(turn.request.settings)
    {
    }

    // Whatever goes wrong, there is an answer, unless the reader has left or wants to hear a model only.
    Result<void> run()
    {
        m_context_size = std::max<size_t>(2048, planned_context());
        m_turns = m_turn.conversation(m_context_size, /*is_local=*/true);
        fit();
        if (m_prompt.overflow)
            return answer_without(
                Error(fmt::format("Prompt token estimate ({}) exceeds adaptive local context window ({})",
                    m_prompt.prompt_tokens, m_context_size)));

        auto const engine =
            std::ranges::find_if(ENGINES, [this](Engine const& one) { return one.is_wanted(m_settings); });
        auto const answered = (this->*engine->ask)();
        if (m_is_refusal && !m_turn.request.needs_model)
            return replace_refusal();
        if (m_is_refusal)
            return fail("The model claimed to know nothing of the passages");
        return answered ? Result<void>() : answer_without(answered.error());
    }

private:
    struct Engine {
        bool (*is_wanted)(LlmSettings const&);
        Result<void> (LocalTier::*ask)();
    };
    static Engine const ENGINES[3];

    size_t planned_context() const
    {
        if (auto const size = m_turn.bridge.own_server().context_size())
            return *size;
        return choose_llama_context_size(system_hardware_profile());
    }

    void fit()
    {
        m_prompt = fit_prompt_to_context(
            m_turn.prompt_inputs(), m_turn.passages, m_turns, m_settings.max_tokens, m_context_size);
    }

    std::string model_or(std::string_view usual) const
    {
        std::string_view const model = text::trim(m_settings.active_model);
        return std::string(model.empty() || is_cloud_model_name(model) ? usual : model);
    }
    std::string endpoint_or(std::string const& usual) const
    {
        std::string_view const endpoint = text::trim(m_settings.local_endpoint);
        return endpoint.empty() ? usual : std::string(endpoint);
    }

    Result<void> ask_own_server()
    {
        return ask_own_server_for(names_model_file(m_settings.active_model) ? m_settings.active_model : "");
    }
    Result<void> ask_own_server_for(std::string const& model)
    {
        LlamaServer& server = m_turn.bridge.own_server();
        auto const running = server.ensure(model, LlamaServer::Install::Never, m_turn.stop);
        if (!running)
            return fail(running.error().prefixed("Local GGUF engine start failed: "));
        size_t const needed = m_prompt.prompt_tokens + m_prompt.answer_token_cap + 96;
        if (running->context_size < std::min(m_context_size, needed)) {
            m_context_size = running->context_size;
            fit();
        }
        return stream(running->base_url, running->model, own_server_guards(m_prompt.answer_token_cap),
            [&](ModelRequest const& request, LocalAnswer& answer) {
                return stream_chat_completion(
                    m_turn.bridge.client(), CompletionServer::Own, request, server.key(), answer, m_turn.stop);
            });
    }

    Result<void> ask_lm_studio()
    {
        std::string const endpoint = endpoint_or(m_turn.bridge.endpoints().lm_studio);
        if (!m_turn.bridge.reachability().can_be_tried(endpoint))
            return fail(
                ErrorCode::NotFound, fmt::format("Local LLM endpoint {} unreachable (fast circuit-breaker)", endpoint));
        return stream(
            endpoint, model_or("local-model"), guards(), [&](ModelRequest const& request, LocalAnswer& answer) {
                return stream_chat_completion(
                    m_turn.bridge.client(), CompletionServer::Other, request, "", answer, m_turn.stop);
            });
    }

    Result<void> ask_ollama()
    {
        std::string const usual = m_turn.bridge.endpoints().ollama;
        std::string endpoint = endpoint_or(usual);
        if (text::contains(endpoint, ":8080"))
            endpoint = usual;
        Result<void> answered = fail(
            ErrorCode::NotFound, fmt::format("Local Ollama endpoint {} unreachable (fast circuit-breaker)", endpoint));
        for (std::string const& tried : {endpoint, usual}) {
            if (!m_turn.bridge.reachability().can_be_tried(tried))
                continue;
            answered =
                stream(tried, model_or("qwen2.5:3b"), guards(), [&](ModelRequest const& request, LocalAnswer& answer) {
                    return stream_ollama_chat(m_turn.bridge.client(), request, answer, m_turn.stop);
                });
            break;
        }
        auto const models = answered || answered.error().code == ErrorCode::Cancelled ? std::vector<GgufModelInfo>()
                                                                                      : list_local_gguf_models();
        if (models.empty())
            return answered;
        log::warn(TARGET,
            "[LlmBridge] Ollama unreachable on {}. Auto-fallback to local GGUF runner with installed model: {}",
            endpoint, models.front().filename);
        return ask_own_server_for(models.front().filename);
    }

    LocalGenerationGuards guards() const
    {
        LocalGenerationGuards guards = default_local_guards(m_prompt.answer_token_cap);
        guards.context_size = m_context_size;
        return guards;
    }

    // A "local" endpoint that is another machine gets no more than a cloud does.
    template <typename Ask>
    Result<void> stream(std::string const& endpoint, std::string model, LocalGenerationGuards guards, Ask const& ask)
    {
        m_turn.begin_anew();
        ModelRequest request {endpoint, std::move(model), m_prompt.system_prompt, m_prompt.turns, m_turn.temperature(),
            std::move(guards)};
        std::optional<CloudRequest> outside;
        if (!net::is_this_machine(endpoint)) {
            outside.emplace(TRY(CloudRequest::approve(m_turn.engine.storage, m_turn.engine.clock, m_turn.request.vault,
                request.system_prompt, request.turns)));
            request.system_prompt = outside->system_prompt();
            request.turns = outside->turns();
        }
        LocalAnswer answer(
            [&](std::string_view text) { return m_turn.emit(outside ? outside->readable(text) : std::string(text)); },
            {request.guards->token_cap, !m_turn.passages.empty()});
        auto const asked = ask(request, answer);
        if (outside)
            m_turn.say(outside->rest());
        TRY(asked);
        m_is_refusal = answer.is_refusal();
        if (!m_is_refusal && text::trim(answer.text()).empty())
            return fail("The model gave no answer");
        m_turn.answer = outside ? outside->whole(answer.text()) : answer.text();
        return {};
    }

    Result<void> replace_refusal()
    {
        log::warn(TARGET,
            "[LlmBridge] Guarded false local RLHF refusal prefix with {} verified citations; falling back to grounded "
            "extractive synthesis.",
            m_turn.passages.size());
        m_turn.begin_anew();
        answer_from_passages();
        m_turn.stats.diagnostic_message =
            "Local model attempted an ungrounded refusal despite verified context; served "
            "grounded extractive synthesis.";
        return {};
    }

    void answer_from_passages(std::string_view before = "", std::string_view behind = "")
    {
        m_turn.is_written_by_model = false;
        m_turn.say(std::string(before) + extractive_answer(m_turn) + std::string(behind));
    }

    Result<void> answer_without(Error const& error)
    {
        if (error.code == ErrorCode::Cancelled)
            return fail(error.prefixed("Chat stream aborted by client: "));
        if (m_turn.request.needs_model)
            return fail(error);
        log::warn(TARGET, "[LlmBridge] Local LLM engine offline or unreachable: {}", cause_for_log(error));
        m_turn.begin_anew();
        if (m_prompt.overflow) {
            answer_from_passages(CONTEXT_NOTICE);
            return {};
        }
        // What the memory doesn't know, no model would know either.
        bool const asks_memory = m_turn.grounding_mode == rag::GroundingMode::VaultGrounded;
        if (m_turn.passages.empty() && !m_turn.stats.diagnostic_message && !asks_memory) {
            m_turn.is_written_by_model = false;
            m_turn.say(fmt::format(SETUP_GUIDE, error.message, DEFAULT_MODEL_FILE));
            return {};
        }
        answer_from_passages("",
            error.code != ErrorCode::NotFound      ? ""
                : list_local_gguf_models().empty() ? HOW_TO_GET_A_MODEL
                                                   : HOW_TO_RUN_THE_MODEL);
        if (!m_turn.stats.diagnostic_message)
            m_turn.stats.diagnostic_message =
                fmt::format("Local LLM unavailable ({}); served grounded extractive synthesis.", error.message);
        return {};
    }

    AnswerTurn& m_turn;
    LlmSettings const& m_settings;
    size_t m_context_size = 0;
    std::vector<ChatTurn> m_turns;
    FittedPrompt m_prompt;
    bool m_is_refusal = false;
};

LocalTier::Engine const LocalTier::ENGINES[3] = {
    {uses_own_server, &LocalTier::ask_own_server},
    {[](LlmSettings const& settings) { return settings.active_provider == LlmProvider::LmStudio; },
        &LocalTier::ask_lm_studio},
    {[](LlmSettings const&) { return true; }, &LocalTier::ask_ollama},
};
} // namespace

Result<void> answer_with_local_model(AnswerTurn& turn)
{
    return LocalTier(turn).run();
}

} // namespace vembra::llm
