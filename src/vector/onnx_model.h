#pragma once

#include "base/result.h"
#include "vector/tokenizer.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

namespace vembra::vector {

// A model that takes tokens and gives numbers, run by ONNX Runtime on the processor. The runtime's library is loaded
// with the first model, so that a program that needs none starts without it.
class OnnxModel {
public:
    static Result<void> load_runtime(); // as the first model does
    static Result<OnnxModel> load(std::filesystem::path const&, int threads);
    OnnxModel(OnnxModel&&) noexcept;
    OnnxModel& operator=(OnnxModel&&) noexcept;
    ~OnnxModel();

    struct Output {
        std::vector<int64_t> shape; // the first dimension counts the texts
        std::vector<float> values;
    };
    Result<Output> run(TokenBatch const&); // the model's first output

private:
    struct Session;
    explicit OnnxModel(std::unique_ptr<Session>);
    std::unique_ptr<Session> m_session;
};

// How many threads a model may take, so that the machine stays usable.
int model_threads();

} // namespace vembra::vector
