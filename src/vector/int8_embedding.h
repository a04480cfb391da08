#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::vector {

using Int8View = std::span<int8_t const>;

// The one form in which vectors are stored, indexed and compared: component i of the unit-length vector is about
// values[i] * scale.
struct Int8Embedding {
    std::vector<int8_t> values;
    float scale = 0;

    bool operator==(Int8Embedding const&) const = default;
};

Result<Int8Embedding> quantize_int8(std::span<float const>);
std::vector<float> dequantize_int8(Int8Embedding const&);

// The stored form: one two's-complement byte a dimension. The scale has a column of its own.
ByteView blob_of(Int8View values);

// Tells whether a text has been embedded before: 64 hexadecimal digits, stored beside its vector.
std::string embedded_text_digest(std::string_view text);

// Over the common length, in [-1, 1]; 0 when either side is all zeros. The scales take no part.
float cosine_similarity_i8(Int8View, Int8View);

// The parts of the cosine, for whoever compares one vector with many.
int32_t dot_product_i8(int8_t const*, int8_t const*, size_t count);
float norm_i8(Int8View);
float cosine_from(int32_t dot_product, float norm_a, float norm_b);

} // namespace vembra::vector
