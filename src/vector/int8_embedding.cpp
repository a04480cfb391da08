#include "vector/int8_embedding.h"

#include "crypto/hash.h"
#include "crypto/labels.h"

#include <algorithm>
#include <cmath>

namespace vembra::vector {

constexpr float ALMOST_ZERO = 1e-12f;

// Stored vectors are compared with new ones for years, so every step is single precision in this very order.
Result<Int8Embedding> quantize_int8(std::span<float const> input)
{
    if (input.empty())
        return fail(ErrorCode::Invalid, "Cannot quantize an empty embedding slice");

    float squares = 0;
    for (float x : input)
        squares += x * x;
    float const norm = std::sqrt(squares);
    float const inverse_norm = norm > ALMOST_ZERO ? 1 / norm : 1;

    float largest = 0;
    for (float x : input)
        largest = std::fmax(largest, std::fabs(x * inverse_norm));
    Int8Embedding result;
    result.scale = (largest > ALMOST_ZERO ? largest : 1) / 127;
    float const steps = 1 / result.scale;

    result.values.reserve(input.size());
    for (float x : input) {
        float const value = std::round(x * inverse_norm * steps);
        result.values.push_back(std::isnan(value) ? 0 : int8_t(std::clamp(value, -127.f, 127.f)));
    }
    return result;
}

std::vector<float> dequantize_int8(Int8Embedding const& embedding)
{
    std::vector<float> result;
    result.reserve(embedding.values.size());
    for (int8_t value : embedding.values)
        result.push_back(float(value) * embedding.scale);
    return result;
}

ByteView blob_of(Int8View values)
{
    return {reinterpret_cast<uint8_t const*>(values.data()), values.size()};
}

std::string embedded_text_digest(std::string_view text)
{
    return hex_encode(crypto::Blake3().update(crypto::labels::EMBEDDED_TEXT).update(text).finish());
}

float norm_i8(Int8View values)
{
    return std::sqrt(float(dot_product_i8(values.data(), values.data(), values.size())));
}

float cosine_from(int32_t dot_product, float norm_a, float norm_b)
{
    float const divisor = norm_a * norm_b;
    return divisor > ALMOST_ZERO ? std::clamp(float(dot_product) / divisor, -1.f, 1.f) : 0;
}

float cosine_similarity_i8(Int8View a, Int8View b)
{
    size_t const count = std::min(a.size(), b.size());
    return cosine_from(dot_product_i8(a.data(), b.data(), count), norm_i8(a.first(count)), norm_i8(b.first(count)));
}

} // namespace vembra::vector
