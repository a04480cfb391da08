#include "vector/vector_table.h"

#include <algorithm>

namespace vembra::vector {

VectorTable::VectorTable(size_t dims)
    : m_dims(dims)
    , m_lines((dims + sizeof(Line) - 1) / sizeof(Line))
{
}

VectorTable::VectorTable(size_t dims, Int8View only)
    : VectorTable(dims)
{
    add(only);
}

void VectorTable::reserve(size_t count)
{
    m_data.reserve(count * m_lines);
    m_norms.reserve(count);
}

void VectorTable::add(Int8View vector)
{
    m_data.resize(m_data.size() + m_lines);
    std::ranges::copy(vector, m_data[size() * m_lines].bytes);
    m_norms.push_back(norm_i8(vector));
}

} // namespace vembra::vector
