#include "speech/pipeline.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/time.h"
#include "base/work_pool.h"
#include "platform/thread_priority.h"
#include "speech/diarizer.h"
#include "speech/listener.h"
#include "speech/model_files.h"
#include "speech/recognisers.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

namespace vembra::speech {

using platform::AudioFrame;
using platform::AudioSource;

static constexpr std::string_view TARGET = "vembra::speech";

// Two threads: one follows the sound, which is quick, and one writes down what was said, as quickly as the machine can.
struct AsrPipeline::State final : platform::AudioReceiver {
    explicit State(PipelineOptions given)
        : options(std::move(given))
        , recognisers(options.models, options.engine)
    {
    }

    void hear(AudioFrame) override;
    void tell(AudioSource, std::optional<Error>) override;

    Result<void> open_sound();
    void listen(std::stop_token);
    void find_speech(std::stop_token);
    void write(std::stop_token);
    void write_down(HeardSpeech const&);
    std::optional<VoiceModel> load_voice_model() const;
    void set_trouble(int part, std::string text);
    std::string trouble() const; // of all parts; the caller holds the lock

    PipelineOptions const options;
    int64_t origin_us = 0;
    bool hears_output = false; // when the meeting began
    SpeechRecognizers recognisers;
    Diarizer diarizer;

    std::mutex mutable mutex;
    std::condition_variable_any hears_more; // the listener waits for it
    std::condition_variable_any says_more; // and the writer for this
    std::deque<AudioFrame> heard;
    bool is_all_heard = false;
    std::deque<HeardSpeech> said;
    bool is_all_said = false;
    int64_t behind_ms = 0;
    std::map<std::string, std::string, std::less<>> labels;
    std::map<int, std::string> troubles; // in this order

    std::atomic<float> microphone_level = 0;
    std::atomic<float> output_level = 0;

    std::mutex opening; // for what follows
    bool is_stopped = false;
    std::unique_ptr<platform::AudioCapture> capture;
    std::jthread listener;
    std::jthread writer;
};

enum Trouble { MICROPHONE, OUTPUT, LISTENER, RECOGNISER };

void AsrPipeline::State::hear(AudioFrame frame)
{
    if (options.may_hear && !options.may_hear())
        return;
    float loudest = 0;
    for (float const sample : frame.samples)
        loudest = std::max(loudest, std::abs(sample));
    // A moment's peak fades, so that who looks seldom sees it too.
    constexpr float FADING = 0.85F;
    auto& level = frame.source == AudioSource::Microphone ? microphone_level : output_level;
    level = std::min(1.0F, std::max(loudest, level * FADING));

    std::lock_guard const lock(mutex);
    if (is_all_said)
        return; // nobody listens any more
    heard.push_back(std::move(frame));
    hears_more.notify_one();
}

void AsrPipeline::State::tell(AudioSource source, std::optional<Error> trouble)
{
    bool const is_microphone = source == AudioSource::Microphone;
    (is_microphone ? microphone_level : output_level) = 0;
    std::string text;
    if (trouble)
        text = fmt::format(
            "{} can't be heard: {}.", is_microphone ? "Your microphone" : "What this computer plays", trouble->message);
    set_trouble(is_microphone ? MICROPHONE : OUTPUT, std::move(text));
}

void AsrPipeline::State::set_trouble(int part, std::string text)
{
    std::string now;
    {
        std::lock_guard const lock(mutex);
        std::string& old = troubles[part];
        if (old == text)
            return;
        old = std::move(text);
        now = trouble();
    }
    if (options.on_trouble)
        options.on_trouble(now);
}

std::string AsrPipeline::State::trouble() const
{
    std::string all;
    for (auto const& [part, text] : troubles) {
        if (!text.empty())
            all += (all.empty() ? "" : " ") + text;
    }
    return all;
}

Result<void> AsrPipeline::State::open_sound()
{
    auto opened = options.open_sound ? options.open_sound(*this) : platform::start_audio_capture(*this);
    if (!opened)
        return fail(ErrorCode::Failed, std::move(opened).error().message);
    capture = std::move(*opened);
    return {};
}

std::optional<VoiceModel> AsrPipeline::State::load_voice_model() const
{
    auto const file = options.models.verified(VOICE_MODEL);
    auto model = file ? VoiceModel::load(*file) : Result<VoiceModel>(fail(file.error()));
    if (model)
        return std::move(*model);
    log::warn(TARGET, "Speech is told from noise by its loudness: {}", model.error().message);
    return std::nullopt;
}

void AsrPipeline::State::listen(std::stop_token stop)
{
    name_thread("vembra-asr-listener");
    try {
        find_speech(stop);
    } catch (std::exception const& error) {
        set_trouble(LISTENER, fmt::format("Listening has ended: {}.", error.what()));
    }
    std::lock_guard const lock(mutex);
    is_all_said = true;
    says_more.notify_one();
}

void AsrPipeline::State::find_speech(std::stop_token stop)
{
    Listener listener(origin_us, VoiceActivityDetector(load_voice_model()), VoiceActivityDetector(load_voice_model()));
    bool is_over = false;
    while (!is_over) {
        AudioFrame frame;
        {
            std::unique_lock lock(mutex);
            if (!hears_more.wait(lock, stop, [&] { return !heard.empty() || is_all_heard; }) || stop.stop_requested())
                return;
            is_over = heard.empty();
            if (!is_over) {
                frame = std::move(heard.front());
                heard.pop_front();
            }
        }
        auto segments = frame.samples.empty() ? listener.finish() : listener.hear(std::move(frame));
        std::lock_guard const lock(mutex);
        for (HeardSpeech& speech : segments) {
            behind_ms += speech.segment.end_ms - speech.segment.start_ms;
            said.push_back(std::move(speech));
        }
        if (!segments.empty())
            says_more.notify_one();
    }
}

void AsrPipeline::State::write(std::stop_token stop)
{
    name_thread("vembra-asr-pipeline");
    platform::work_in_background(); // the call itself comes first
    diarizer = Diarizer::load(options.models);
    if (auto const ready = recognisers.prepare(); !ready)
        set_trouble(RECOGNISER, "No speech model works: " + ready.error().message);
    while (true) {
        HeardSpeech speech;
        {
            std::unique_lock lock(mutex);
            says_more.wait(lock, stop, [&] { return !said.empty() || is_all_said; });
            if (stop.stop_requested() || said.empty())
                return;
            speech = std::move(said.front());
            said.pop_front();
        }
        try {
            write_down(speech);
        } catch (std::exception const& error) {
            log::error(TARGET, "Something that was said is lost: {}", error.what());
        }
        std::lock_guard const lock(mutex);
        behind_ms -= speech.segment.end_ms - speech.segment.start_ms;
    }
}

void AsrPipeline::State::write_down(HeardSpeech const& speech)
{
    auto transcript = recognisers.transcribe_segment(speech.segment.samples);
    set_trouble(RECOGNISER, transcript ? "" : "No speech model works: " + transcript.error().message);
    if (!transcript || transcript->text.empty())
        return;
    bool const is_user = speech.source == AudioSource::Microphone;
    size_t const speaker = is_user ? 0 : diarizer.speaker_of(speech.segment.samples);
    LabeledUtterance utterance {
        .id = random_uuid(),
        .speaker_id = is_user ? "you" : fmt::format("speaker_{}", speaker),
        .speaker_label = is_user ? "You" : fmt::format("Speaker {}", speaker),
        .channel = is_user ? "mic" : "loopback",
        .text = std::move(transcript->text),
        .start_ms = speech.segment.start_ms,
        .end_ms = speech.segment.end_ms,
        .confidence = transcript->confidence,
    };
    {
        std::lock_guard const lock(mutex);
        if (auto const label = labels.find(utterance.speaker_id); label != labels.end())
            utterance.speaker_label = label->second;
    }
    options.on_utterance(std::move(utterance));
}

AsrPipeline::AsrPipeline(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}

Result<std::unique_ptr<AsrPipeline>> AsrPipeline::start(PipelineOptions options)
{
    if (std::ranges::none_of(options.models.list(), &SpeechModel::is_installed))
        return fail(ErrorCode::NotFound, "No speech model is installed");
    auto state = std::make_unique<State>(std::move(options));
    int64_t const now = now_ms();
    int64_t const before_ms = state->options.started_at_ms ? now - state->options.started_at_ms : 0;
    state->origin_us = system_clock().monotonic_ns() / 1000 - before_ms * 1000;
    TRY(state->open_sound());
    state->hears_output = state->capture->hears(AudioSource::SystemLoopback);
    state->listener = std::jthread([state = state.get()](std::stop_token stop) { state->listen(stop); });
    state->writer = std::jthread([state = state.get()](std::stop_token stop) { state->write(stop); });
    return std::unique_ptr<AsrPipeline>(new AsrPipeline(std::move(state)));
}

AsrPipeline::~AsrPipeline()
{
    m_state->capture.reset();
    m_state->listener = {};
    m_state->writer = {};
}

std::string AsrPipeline::capture_mode() const
{
    return m_state->hears_output ? "pipewire" : "mic_only";
}

PipelineStatus AsrPipeline::status() const
{
    std::lock_guard const lock(m_state->mutex);
    return {m_state->microphone_level, m_state->output_level, m_state->behind_ms, m_state->trouble()};
}

void AsrPipeline::rename_speaker(std::string speaker_id, std::string label)
{
    std::lock_guard const lock(m_state->mutex);
    m_state->labels.insert_or_assign(std::move(speaker_id), std::move(label));
}

void AsrPipeline::rest(bool wanted)
{
    std::lock_guard const opening(m_state->opening);
    if (m_state->is_stopped || wanted == !m_state->capture)
        return;
    if (!wanted) {
        if (auto const opened = m_state->open_sound(); !opened)
            m_state->tell(AudioSource::Microphone, opened.error());
        return;
    }
    m_state->capture.reset();
    m_state->microphone_level = m_state->output_level = 0;
    std::lock_guard const lock(m_state->mutex);
    m_state->heard.emplace_back(); // without sound: nothing follows for now
    m_state->hears_more.notify_one();
}

void AsrPipeline::stop()
{
    {
        std::lock_guard const opening(m_state->opening);
        m_state->is_stopped = true;
        m_state->capture.reset();
    }
    {
        std::lock_guard const lock(m_state->mutex);
        m_state->is_all_heard = true;
        m_state->hears_more.notify_one();
    }
    if (m_state->listener.joinable())
        m_state->listener.join();
    if (m_state->writer.joinable())
        m_state->writer.join();
}

} // namespace vembra::speech
