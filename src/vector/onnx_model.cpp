#include "vector/onnx_model.h"

#include "platform/shared_library.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <thread>

#define ORT_API_MANUAL_INIT
#include <onnxruntime_cxx_api.h>
#include <onnxruntime_session_options_config_keys.h>

namespace vembra::vector {

// Left to itself, the runtime notes in the user's home which program runs it on what machine, and sends that to its
// maker. This is said before the program has threads, which may read the environment at any time.
[[maybe_unused]] static int const keeps_quiet = ::setenv("ORT_DISABLE_TELEMETRY", "1", 1);

// The environment lives as long as the program: the library has threads that must not outlive it.
static Ort::Env* environment()
{
    static Ort::Env* const started = []() -> Ort::Env* {
        auto const get_base = reinterpret_cast<OrtApiBase const* (*)()>(
            platform::library_function("libonnxruntime.so.1", "OrtGetApiBase"));
        OrtApi const* const api = get_base ? get_base()->GetApi(ORT_API_VERSION) : nullptr;
        if (!api)
            return nullptr;
        Ort::InitApi(api);
        return new Ort::Env(ORT_LOGGING_LEVEL_ERROR, "vembra");
    }();
    return started;
}

struct OnnxModel::Session {
    Ort::Session session;
    std::vector<std::string> inputs;
    std::string output;
};

OnnxModel::OnnxModel(std::unique_ptr<Session> session)
    : m_session(std::move(session))
{
}
OnnxModel::OnnxModel(OnnxModel&&) noexcept = default;
OnnxModel& OnnxModel::operator=(OnnxModel&&) noexcept = default;
OnnxModel::~OnnxModel() = default;

Result<void> OnnxModel::load_runtime()
{
    try {
        if (environment())
            return {};
    } catch (Ort::Exception const&) {
    }
    return fail(ErrorCode::NotFound, "the library libonnxruntime.so.1 is missing or too old");
}

Result<OnnxModel> OnnxModel::load(std::filesystem::path const& path, int threads)
{
    TRY(load_runtime());
    try {
        Ort::SessionOptions options;
        options.SetIntraOpNumThreads(threads);
        // Threads that wait for work by turning in circles would keep the machine warm between two questions.
        options.AddConfigEntry(kOrtSessionOptionsConfigAllowIntraOpSpinning, "0");
        Ort::Session session(*environment(), path.c_str(), options);

        std::vector<std::string> inputs;
        Ort::AllocatorWithDefaultOptions allocator;
        for (size_t i = 0; i < session.GetInputCount(); ++i)
            inputs.emplace_back(session.GetInputNameAllocated(i, allocator).get());
        std::string output = session.GetOutputNameAllocated(0, allocator).get();
        return OnnxModel(std::make_unique<Session>(Session {std::move(session), std::move(inputs), std::move(output)}));
    } catch (Ort::Exception const& error) {
        return fail(ErrorCode::Unreadable, error.what());
    }
}

Result<OnnxModel::Output> OnnxModel::run(TokenBatch const& batch)
{
    struct Input {
        std::string_view name;
        std::vector<int64_t> const& values;
    };
    std::array<Input, 3> const known = {{
        {"input_ids", batch.ids},
        {"attention_mask", batch.attention_mask},
        {"token_type_ids", batch.type_ids},
    }};
    try {
        std::array<int64_t, 2> const shape = {int64_t(batch.texts), int64_t(batch.length)};
        auto const memory = Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault);
        std::vector<char const*> names;
        std::vector<Ort::Value> values;
        for (std::string const& name : m_session->inputs) {
            auto const input = std::ranges::find(known, name, &Input::name);
            if (input == known.end())
                return fail(ErrorCode::Invalid, "the model wants an unknown input: " + name);
            names.push_back(name.c_str());
            // The runtime only reads what it is given here.
            values.push_back(Ort::Value::CreateTensor<int64_t>(
                memory, const_cast<int64_t*>(input->values.data()), input->values.size(), shape.data(), shape.size()));
        }
        char const* const output = m_session->output.c_str();
        std::vector<Ort::Value> const results =
            m_session->session.Run(Ort::RunOptions {nullptr}, names.data(), values.data(), values.size(), &output, 1);
        auto const info = results.at(0).GetTensorTypeAndShapeInfo();
        if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT)
            return fail(ErrorCode::Invalid, "the model gives no floating-point numbers");
        auto const* const numbers = results[0].GetTensorData<float>();
        return Output {info.GetShape(), {numbers, numbers + info.GetElementCount()}};
    } catch (Ort::Exception const& error) {
        return fail(ErrorCode::Failed, error.what());
    }
}

int model_threads()
{
    int const processors = int(std::thread::hardware_concurrency());
    return processors ? std::clamp(processors / 2, 2, 6) : 4;
}

} // namespace vembra::vector
