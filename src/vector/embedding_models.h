#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vembra::vector {

enum class EmbeddingModelId : uint8_t { NomicEmbedTextV15Q, BgeSmallEnV15Q, AllMiniLmL6V2 };

// How the numbers of a text's tokens become one vector, as each model was trained.
enum class Pooling : uint8_t { Mean, FirstToken };

struct EmbeddingModel {
    EmbeddingModelId id;
    std::string_view name; // stored with every vector, and the name of its folder
    size_t dimension;
    size_t most_tokens; // 0: as the engine is set
    Pooling pooling;
    std::string_view repository; // on the model hub
    std::string_view onnx_file;
};

inline constexpr std::array<EmbeddingModel, 3> EMBEDDING_MODELS = {{
    {EmbeddingModelId::NomicEmbedTextV15Q, "nomic-embed-text-v1.5-q", 768, 0, Pooling::Mean,
        "nomic-ai/nomic-embed-text-v1.5", "onnx/model_quantized.onnx"},
    {EmbeddingModelId::BgeSmallEnV15Q, "bge-small-en-v1.5-q", 384, 256, Pooling::FirstToken, "Xenova/bge-small-en-v1.5",
        "onnx/model_quantized.onnx"},
    {EmbeddingModelId::AllMiniLmL6V2, "All-MiniLM-L6-v2", 384, 256, Pooling::Mean,
        "sentence-transformers/all-MiniLM-L6-v2", "onnx/model.onnx"},
}};
constexpr EmbeddingModel const& model_of(EmbeddingModelId id)
{
    return EMBEDDING_MODELS[size_t(id)];
}

} // namespace vembra::vector
