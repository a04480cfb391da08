#include "vector/onnx_model.h"

#include "platform/shared_library.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fmt/format.h>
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

struct OnnxTensor::Value {
    Ort::Value value;
};
OnnxTensor::OnnxTensor(std::unique_ptr<Value> value)
    : m_value(std::move(value))
{
}
OnnxTensor::OnnxTensor(OnnxTensor&&) noexcept = default;
OnnxTensor& OnnxTensor::operator=(OnnxTensor&&) noexcept = default;
OnnxTensor::~OnnxTensor() = default;

template <typename Number> OnnxTensor OnnxTensor::over(std::span<Number const> numbers, std::vector<int64_t> shape)
{
    auto const memory = Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault);
    // The runtime only reads what it is given here.
    return OnnxTensor(std::make_unique<Value>(Ort::Value::CreateTensor<Number>(
        memory, const_cast<Number*>(numbers.data()), numbers.size(), shape.data(), shape.size())));
}

template <typename Number> std::span<Number const> OnnxTensor::numbers() const
{
    auto const info = m_value->value.GetTensorTypeAndShapeInfo();
    if (info.GetElementType() != Ort::TypeToTensorType<Number>::type)
        return {};
    return {m_value->value.GetTensorData<Number>(), info.GetElementCount()};
}

std::vector<int64_t> OnnxTensor::shape() const
{
    return m_value->value.GetTensorTypeAndShapeInfo().GetShape();
}

template OnnxTensor OnnxTensor::over(std::span<float const>, std::vector<int64_t>);
template OnnxTensor OnnxTensor::over(std::span<int64_t const>, std::vector<int64_t>);
template OnnxTensor OnnxTensor::over(std::span<int32_t const>, std::vector<int64_t>);
template OnnxTensor OnnxTensor::over(std::span<bool const>, std::vector<int64_t>);
template std::span<float const> OnnxTensor::numbers() const;
template std::span<int64_t const> OnnxTensor::numbers() const;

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

Result<OnnxModel> OnnxModel::load(std::filesystem::path const& path, int threads, Graph graph)
{
    TRY(load_runtime());
    try {
        Ort::SessionOptions options;
        options.SetIntraOpNumThreads(threads);
        // Threads that wait for work by turning in circles would keep the machine warm between two questions.
        options.AddConfigEntry(kOrtSessionOptionsConfigAllowIntraOpSpinning, "0");
        // The runtime can't join the 8-bit weights of two branches.
        if (graph == Graph::Branching)
            options.AddConfigEntry(kOrtSessionOptionsDisableQuantQDQ, "1");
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
    struct Known {
        std::string_view name;
        std::vector<int64_t> const& values;
    };
    std::array<Known, 3> const known = {{
        {"input_ids", batch.ids},
        {"attention_mask", batch.attention_mask},
        {"token_type_ids", batch.type_ids},
    }};
    std::vector<OnnxTensor> tensors;
    std::vector<Input> inputs;
    tensors.reserve(known.size());
    for (std::string const& name : m_session->inputs) {
        auto const input = std::ranges::find(known, name, &Known::name);
        if (input == known.end())
            return fail(ErrorCode::Invalid, "the model wants an unknown input: " + name);
        tensors.push_back(OnnxTensor::over<int64_t>(input->values, {int64_t(batch.texts), int64_t(batch.length)}));
        inputs.push_back({name, &tensors.back()});
    }
    std::vector<OnnxTensor> const results = TRY(run(inputs, {m_session->output.c_str()}));
    std::span<float const> const numbers = results.at(0).numbers<float>();
    if (numbers.empty())
        return fail(ErrorCode::Invalid, "the model gives no floating-point numbers");
    return Output {results[0].shape(), {numbers.begin(), numbers.end()}};
}

Result<std::vector<OnnxTensor>> OnnxModel::run(std::span<Input const> inputs, std::vector<char const*> const& outputs)
{
    std::vector<char const*> names;
    std::vector<OrtValue const*> values;
    for (Input const& input : inputs) {
        names.push_back(input.name.c_str());
        values.push_back(input.tensor->m_value->value);
    }
    std::vector<OrtValue*> results(outputs.size());
    try {
        Ort::ThrowOnError(Ort::GetApi().Run(m_session->session, nullptr, names.data(), values.data(), values.size(),
            outputs.data(), outputs.size(), results.data()));
    } catch (Ort::Exception const& error) {
        return fail(ErrorCode::Failed, error.what());
    }
    std::vector<OnnxTensor> given;
    for (OrtValue* const result : results)
        given.push_back(OnnxTensor(std::make_unique<OnnxTensor::Value>(OnnxTensor::Value {Ort::Value(result)})));
    return given;
}

std::vector<std::string> const& OnnxModel::inputs() const
{
    return m_session->inputs;
}

Result<std::vector<int64_t>> OnnxModel::input_shape(std::string_view name) const
{
    auto const input = std::ranges::find(m_session->inputs, name);
    if (input == m_session->inputs.end())
        return fail(ErrorCode::Invalid, fmt::format("the model has no input \"{}\"", name));
    auto const type = m_session->session.GetInputTypeInfo(size_t(input - m_session->inputs.begin()));
    return type.GetTensorTypeAndShapeInfo().GetShape();
}

int model_threads()
{
    int const processors = int(std::thread::hardware_concurrency());
    return processors ? std::clamp(processors / 2, 2, 6) : 4;
}

} // namespace vembra::vector
