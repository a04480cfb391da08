#pragma once

#include "base/hex.h"

#include <cstddef>

namespace vembra {

// Key material. Its memory stays out of the swap file and is wiped when it is released. Copies are made by name only.
class SecretBytes {
public:
    SecretBytes() = default;
    explicit SecretBytes(size_t size);
    explicit SecretBytes(ByteView);
    SecretBytes(SecretBytes&&) noexcept;
    SecretBytes& operator=(SecretBytes&&) noexcept;
    ~SecretBytes();

    static SecretBytes random(size_t size);

    SecretBytes copy() const { return SecretBytes(view()); }
    ByteView view() const { return {m_data, m_size}; }
    uint8_t* data() { return m_data; }
    uint8_t const* data() const { return m_data; }
    size_t size() const { return m_size; }
    bool empty() const { return m_size == 0; }
    // Compares in a time that doesn't depend on the content.
    bool operator==(ByteView) const;
    bool operator==(SecretBytes const& other) const { return *this == other.view(); }

private:
    uint8_t* m_data = nullptr;
    size_t m_size = 0;
};

// Overwrites what a text or buffer held, in a way that the compiler keeps.
void wipe(std::string&);
void wipe(Bytes&);

// Wipes a text when the scope ends; for key text on its way into an engine that takes only text.
class WipedText {
public:
    explicit WipedText(std::string text)
        : m_text(std::move(text))
    {
    }
    WipedText(WipedText&& other) noexcept { m_text.swap(other.m_text); }
    WipedText& operator=(WipedText&& other) noexcept
    {
        m_text.swap(other.m_text);
        return *this;
    }
    ~WipedText() { wipe(m_text); }
    std::string const& text() const { return m_text; }

private:
    std::string m_text;
};

} // namespace vembra
