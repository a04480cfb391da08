#include "base/secret_bytes.h"

#include <cstring>
#include <new>
#include <sodium.h>
#include <utility>

namespace vembra {

static void start_sodium()
{
    static int const started = sodium_init();
    if (started < 0)
        throw std::bad_alloc();
}

SecretBytes::SecretBytes(size_t size)
    : m_size(size)
{
    if (size == 0)
        return;
    start_sodium();
    m_data = static_cast<uint8_t*>(sodium_malloc(size));
    if (!m_data)
        throw std::bad_alloc();
    std::memset(m_data, 0, size);
}

SecretBytes::SecretBytes(ByteView bytes)
    : SecretBytes(bytes.size())
{
    if (!bytes.empty())
        std::memcpy(m_data, bytes.data(), bytes.size());
}

SecretBytes::SecretBytes(SecretBytes&& other) noexcept
    : m_data(std::exchange(other.m_data, nullptr))
    , m_size(std::exchange(other.m_size, 0))
{
}

SecretBytes& SecretBytes::operator=(SecretBytes&& other) noexcept
{
    std::swap(m_data, other.m_data);
    std::swap(m_size, other.m_size);
    return *this;
}

SecretBytes::~SecretBytes() { sodium_free(m_data); }

SecretBytes SecretBytes::random(size_t size)
{
    SecretBytes bytes(size);
    randombytes_buf(bytes.data(), size);
    return bytes;
}

bool SecretBytes::operator==(SecretBytes const& other) const
{
    return m_size == other.m_size && (m_size == 0 || sodium_memcmp(m_data, other.m_data, m_size) == 0);
}

void wipe(std::string& text)
{
    sodium_memzero(text.data(), text.capacity());
    text.clear();
}

void wipe(Bytes& bytes)
{
    if (!bytes.empty())
        sodium_memzero(bytes.data(), bytes.size());
    bytes.clear();
}

} // namespace vembra
