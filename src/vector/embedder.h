#pragma once

#include "vector/int8_embedding.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::vector {

// Turns texts into vectors that lie near each other when the texts mean the like. An error means "not now": the caller
// goes on without vectors.
class Embedder {
public:
    virtual ~Embedder() = default;

    virtual Result<std::vector<Int8Embedding>> embed(std::vector<std::string_view> const& texts) = 0; // one for each
    Result<Int8Embedding> embed_one(std::string_view text)
    {
        std::vector<Int8Embedding> embeddings = TRY(embed({text}));
        if (embeddings.empty())
            return fail(ErrorCode::Failed, "ONNX Runtime returned empty vector batch");
        return std::move(embeddings.back());
    }
    // The same for what people ask, again and again; an embedder may keep the last answers.
    virtual Result<Int8Embedding> embed_question(std::string_view question) { return embed_one(question); }
    // Stored with every vector: those of different models or lengths can't be compared.
    virtual std::string model_name() const = 0;
    virtual size_t dims() const = 0;
};

} // namespace vembra::vector
