#pragma once

#include "base/result.h"
#include "vector/tokenizer.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::vector {

// Numbers that a model takes or gives.
class OnnxTensor {
public:
    // Looks at the caller's numbers, which must stay until the model has run. Float, int64_t, int32_t or bool.
    template <typename Number> static OnnxTensor over(std::span<Number const>, std::vector<int64_t> shape);
    OnnxTensor(OnnxTensor&&) noexcept;
    OnnxTensor& operator=(OnnxTensor&&) noexcept;
    ~OnnxTensor();

    std::vector<int64_t> shape() const;
    template <typename Number> std::span<Number const> numbers() const; // none when it holds those of another type

private:
    friend class OnnxModel;
    struct Value;
    explicit OnnxTensor(std::unique_ptr<Value>);
    std::unique_ptr<Value> m_value;
};

// A model run by ONNX Runtime on the processor. The runtime's library is loaded with the first model, so that a program
// that needs none starts without it.
class OnnxModel {
public:
    static Result<void> load_runtime(); // as the first model does
    enum class Graph {
        Plain,
        Branching, // two graphs in one, as of decoders that keep what they worked out
    };
    static Result<OnnxModel> load(std::filesystem::path const&, int threads, Graph = Graph::Plain);
    OnnxModel(OnnxModel&&) noexcept;
    OnnxModel& operator=(OnnxModel&&) noexcept;
    ~OnnxModel();

    struct Output {
        std::vector<int64_t> shape; // the first dimension counts the texts
        std::vector<float> values;
    };
    Result<Output> run(TokenBatch const&); // the model's first output

    // By name: the order in a file means nothing. Gives the outputs that are asked for.
    struct Input {
        std::string name;
        OnnxTensor const* tensor;
    };
    Result<std::vector<OnnxTensor>> run(std::span<Input const>, std::vector<char const*> const& outputs);
    std::vector<std::string> const& inputs() const;
    // As the file declares it, -1 for a dimension of any size; an error when there is no such input.
    Result<std::vector<int64_t>> input_shape(std::string_view name) const;

private:
    struct Session;
    explicit OnnxModel(std::unique_ptr<Session>);
    std::unique_ptr<Session> m_session;
};

// How many threads a model may take, so that the machine stays usable.
int model_threads();

} // namespace vembra::vector
