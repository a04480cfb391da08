#pragma once

#include "vector/int8_embedding.h"

#include <vector>

namespace vembra::vector {

// Vectors of one length in one piece of memory, laid out for comparing one of them with many.
class VectorTable {
public:
    explicit VectorTable(size_t dims);
    VectorTable(size_t dims, Int8View only);

    size_t dims() const { return m_dims; }
    size_t size() const { return m_norms.size(); }
    void reserve(size_t count);
    void add(Int8View);

    Int8View operator[](size_t i) const { return {bytes(i), m_dims}; }
    // The cosine between one of these vectors and one of another table with the same length.
    float score(size_t i, VectorTable const& other, size_t j) const
    {
        int32_t const product = dot_product_i8(bytes(i), other.bytes(j), m_lines * sizeof(Line));
        return cosine_from(product, m_norms[i], other.m_norms[j]);
    }
    void prefetch(size_t i) const
    {
        for (size_t line = 0; line < m_lines; ++line)
            __builtin_prefetch(&m_data[i * m_lines + line]);
    }

private:
    // Whole cache lines; the last one of a vector is filled up with zeros, which change no dot product.
    struct alignas(64) Line {
        int8_t bytes[64] = {};
    };
    int8_t const* bytes(size_t i) const { return m_data[i * m_lines].bytes; }

    size_t m_dims;
    size_t m_lines;
    std::vector<Line> m_data;
    std::vector<float> m_norms;
};

} // namespace vembra::vector
