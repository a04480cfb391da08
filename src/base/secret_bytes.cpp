#include "base/secret_bytes.h"

#include <cstring>
#include <functional>
#include <mutex>
#include <new>
#include <sodium.h>
#include <utility>
#include <vector>

namespace vembra {

static void start_sodium()
{
    static int const started = sodium_init();
    if (started < 0)
        throw std::bad_alloc();
}

// Keys are short and come and go with every use of a vault, while locking memory costs many system calls. So they share
// one locked block, which lives as long as the program; longer secrets get memory of their own.
class KeyMemory {
public:
    static KeyMemory& instance()
    {
        static auto* const memory = new KeyMemory;
        return *memory;
    }

    uint8_t* take(size_t size)
    {
        if (size <= SLOT_SIZE) {
            std::scoped_lock const lock(m_mutex);
            if (!m_free.empty()) {
                uint8_t* const slot = m_free.back();
                m_free.pop_back();
                return slot;
            }
        }
        return static_cast<uint8_t*>(sodium_malloc(size));
    }

    void give_back(uint8_t* data)
    {
        if (std::less<>()(data, m_block) || !std::less<>()(data, m_block + BLOCK_SIZE))
            return sodium_free(data);
        sodium_memzero(data, SLOT_SIZE);
        std::scoped_lock const lock(m_mutex);
        m_free.push_back(data);
    }

private:
    static constexpr size_t SLOT_SIZE = 64;
    static constexpr size_t BLOCK_SIZE = 16 * 1024;

    KeyMemory()
    {
        start_sodium();
        m_block = static_cast<uint8_t*>(sodium_malloc(BLOCK_SIZE));
        if (!m_block)
            throw std::bad_alloc();
        for (size_t at = 0; at < BLOCK_SIZE; at += SLOT_SIZE)
            m_free.push_back(m_block + at);
    }

    uint8_t* m_block = nullptr;
    std::mutex m_mutex;
    std::vector<uint8_t*> m_free;
};

SecretBytes::SecretBytes(size_t size)
    : m_size(size)
{
    if (size == 0)
        return;
    m_data = KeyMemory::instance().take(size);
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

SecretBytes::~SecretBytes()
{
    if (m_data)
        KeyMemory::instance().give_back(m_data);
}

SecretBytes SecretBytes::random(size_t size)
{
    SecretBytes bytes(size);
    randombytes_buf(bytes.data(), size);
    return bytes;
}

bool SecretBytes::operator==(ByteView other) const
{
    return m_size == other.size() && (m_size == 0 || sodium_memcmp(m_data, other.data(), m_size) == 0);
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
