#include "speech/recognisers.h"

#include "base/log.h"
#include "base/text.h"

namespace vembra::speech {

namespace {
struct Choice {
    AsrEngine engine;
    float confidence;
};
using Chain = std::array<Choice, 3>;
constexpr AsrEngine M = AsrEngine::MoonshineV2;
constexpr AsrEngine P = AsrEngine::ParakeetTdt06b;
constexpr AsrEngine W = AsrEngine::WhisperCpp;

// By the preferred one.
constexpr std::array<Chain, 3> CHAINS = {{
    {{{M, 0.94F}, {P, 0.96F}, {W, 0.92F}}},
    {{{P, 0.96F}, {M, 0.93F}, {W, 0.92F}}},
    {{{W, 0.92F}, {M, 0.91F}, {P, 0.96F}}},
}};

Result<std::unique_ptr<Recogniser>> load_engine(SpeechModels const& models, AsrEngine engine)
{
    switch (engine) {
    case AsrEngine::MoonshineV2:
        return load_moonshine(models);
    case AsrEngine::ParakeetTdt06b:
        return load_parakeet(models);
    case AsrEngine::WhisperCpp:
        break;
    }
    return load_whisper(models);
}
} // namespace

SpeechRecognizers::SpeechRecognizers(SpeechModels models, AsrEngine preferred)
    : m_models(std::move(models))
{
    Chain const& chain = CHAINS[std::min(size_t(preferred), CHAINS.size() - 1)];
    for (size_t i = 0; i < chain.size(); ++i) {
        m_chain[i].engine = chain[i].engine;
        m_chain[i].confidence = chain[i].confidence;
    }
}

Result<Recogniser*> SpeechRecognizers::load(Link& link)
{
    if (link.recogniser)
        return link.recogniser.get();
    if (link.broken)
        return fail(*link.broken);
    if (!m_models.has(link.engine))
        return fail(ErrorCode::NotFound, "none is installed");
    auto loaded = load_engine(m_models, link.engine);
    if (!loaded) {
        link.broken = loaded.error();
        log::warn("vembra::speech", "{} can't be loaded: {}", text_of(link.engine), loaded.error().message);
        return fail(std::move(loaded).error());
    }
    link.recogniser = std::move(*loaded);
    return link.recogniser.get();
}

Result<void> SpeechRecognizers::prepare()
{
    Result<void> result = fail(ErrorCode::NotFound, "none is installed");
    for (Link& link : m_chain) {
        auto const loaded = load(link);
        if (loaded)
            return {};
        if (loaded.error().code != ErrorCode::NotFound)
            result = fail(loaded.error());
    }
    return result;
}

Result<AsrTranscript> SpeechRecognizers::transcribe_segment(std::span<float const> samples)
{
    TRY(prepare());
    Result<AsrTranscript> result = AsrTranscript {};
    bool was_silent = false; // one of them has listened and found no words
    for (Link& link : m_chain) {
        // It invents words where there are none.
        if (was_silent && link.engine == AsrEngine::WhisperCpp)
            continue;
        auto const recogniser = load(link);
        if (!recogniser)
            continue;
        auto text = (*recogniser)->transcribe(samples);
        if (text && !text->empty())
            return AsrTranscript {std::move(*text), link.confidence};
        was_silent = was_silent || text;
        if (!text) {
            log::warn("vembra::speech", "{} failed: {}", text_of(link.engine), text.error().message);
            result = fail(std::move(text).error());
        }
    }
    return was_silent ? AsrTranscript {} : result;
}

} // namespace vembra::speech
