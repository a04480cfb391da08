#pragma once

#include "base/result.h"
#include "base/time.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

// Stamps that order the writes of all devices, although their clocks differ a little: "018bcfe56800:0002:a1b2c3d4" is
// the time in milliseconds, a counter within it, and the device. Stamps are compared as bytes and never parsed for
// that.
namespace vembra::protocol {

struct HlcTimestamp {
    uint64_t physical_ms = 0;
    uint16_t counter = 0;
    std::string node;
};

std::string format_hlc(uint64_t physical_ms, uint16_t counter, std::string_view node);
std::optional<HlcTimestamp> parse_hlc(std::string_view);

// More than ten minutes ahead of the caller's clock; false for a text that is no stamp.
bool is_far_future(std::string_view stamp, int64_t now_ms);

std::string generate_device_id(); // "dev_" and 12 hexadecimal digits
std::string normalize_device_id(std::string_view); // the 8 characters that stand for the device in a stamp

// Gives each local write its stamp. One clock serves all threads of a program; it never gives a stamp twice nor goes
// back, whatever the machine's clock does.
class HlcClock {
public:
    // `seed` is the greatest stamp stored so far; pass() can give it later.
    explicit HlcClock(std::string device_id, std::string_view seed = {}, Clock const& = system_clock());

    std::string now();
    std::string latest(); // the last one given or accepted, without advancing
    void pass(std::string_view stored); // moves past a stamp that is kept here already, however far ahead it is
    // Moves past a stamp of another device. One that is more than a minute ahead is refused, so that a device with a
    // wrong clock can't push all others into the future.
    Result<std::string> receive(std::string_view stamp);

    std::string const& device_id() const { return m_device_id; }
    std::string const& node() const { return m_node; }

private:
    uint64_t wall_ms() const;
    std::string stamp() const { return format_hlc(m_last_ms, m_counter, m_node); }

    std::string const m_device_id;
    std::string const m_node;
    Clock const& m_clock;
    std::mutex m_mutex;
    uint64_t m_last_ms = 0;
    uint16_t m_counter = 0;
};

} // namespace vembra::protocol
