#include "protocol/hlc.h"

#include "base/identifiers.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::protocol {

static constexpr uint64_t PHYSICAL_MASK = (uint64_t(1) << 48) - 1;
static constexpr uint64_t MOST_SKEW_MS = 60'000;
static constexpr int64_t FAR_FUTURE_MS = 600'000;
static constexpr uint16_t LAST_COUNTER = UINT16_MAX;

std::string format_hlc(uint64_t physical_ms, uint16_t counter, std::string_view node)
{
    return fmt::format("{:012x}:{:04x}:{}", physical_ms & PHYSICAL_MASK, counter, node);
}

template <typename T> static std::optional<T> parse_hexadecimal(std::string_view digits)
{
    if (digits.starts_with('+')) // some devices have written one
        digits.remove_prefix(1);
    return text::number<T>(digits, 16);
}

std::optional<HlcTimestamp> parse_hlc(std::string_view text)
{
    text = text::trim(text);
    // Twelve digits, four digits, and a node, which may hold further colons.
    if (text.size() <= 18 || text[12] != ':' || text[17] != ':')
        return std::nullopt;
    auto const physical_ms = parse_hexadecimal<uint64_t>(text.substr(0, 12));
    auto const counter = parse_hexadecimal<uint16_t>(text.substr(13, 4));
    if (!physical_ms || !counter)
        return std::nullopt;
    return HlcTimestamp {*physical_ms, *counter, std::string(text.substr(18))};
}

bool is_far_future(std::string_view stamp, int64_t now_ms)
{
    auto const parsed = parse_hlc(stamp);
    return parsed && int64_t(parsed->physical_ms) > now_ms + FAR_FUTURE_MS;
}

std::string generate_device_id()
{
    // The version digit of a UUID stands behind the first twelve, which are all random.
    std::string digits = random_uuid();
    std::erase(digits, '-');
    return "dev_" + digits.substr(0, 12);
}

std::string normalize_device_id(std::string_view device_id)
{
    static constexpr size_t LENGTH = 8;
    if (device_id.starts_with("dev_"))
        device_id.remove_prefix(4);
    std::string node;
    for (char c : device_id) {
        if (text::is_ascii_letter_or_digit(c) && node.size() < LENGTH)
            node += text::ascii_lower(c);
    }
    node.resize(LENGTH, '0');
    return node;
}

HlcClock::HlcClock(std::string device_id, std::string_view seed, Clock const& clock)
    : m_device_id(std::move(device_id))
    , m_node(normalize_device_id(m_device_id))
    , m_clock(clock)
{
    pass(seed);
}

void HlcClock::pass(std::string_view stored)
{
    auto const parsed = parse_hlc(stored);
    uint64_t const tomorrow = wall_ms() + uint64_t(DAY_MS);
    std::scoped_lock const lock(m_mutex);
    if (!parsed)
        return;
    // The machine's clock was days ahead and is right again, and so are the stored stamps
    // (storage/sync/future_stamps.h).
    bool const is_back = m_last_ms > tomorrow && parsed->physical_ms <= tomorrow;
    if (is_back || std::pair(parsed->physical_ms, parsed->counter) > std::pair(m_last_ms, m_counter)) {
        m_last_ms = parsed->physical_ms;
        m_counter = parsed->counter;
    }
}

uint64_t HlcClock::wall_ms() const
{
    return uint64_t(std::max<int64_t>(m_clock.now_ms(), 0));
}

std::string HlcClock::now()
{
    uint64_t const wall = wall_ms();
    std::scoped_lock const lock(m_mutex);
    if (wall > m_last_ms) {
        m_last_ms = wall;
        m_counter = 0;
    } else if (m_counter == LAST_COUNTER) {
        ++m_last_ms;
        m_counter = 0;
    } else {
        ++m_counter;
    }
    return stamp();
}

std::string HlcClock::latest()
{
    {
        std::scoped_lock const lock(m_mutex);
        if (m_last_ms != 0)
            return stamp();
    }
    return now();
}

Result<std::string> HlcClock::receive(std::string_view text)
{
    auto const remote = parse_hlc(text);
    if (!remote)
        return fail(ErrorCode::Invalid, fmt::format("Invalid remote HLC timestamp format: '{}'", text));
    uint64_t const wall = wall_ms();
    std::scoped_lock const lock(m_mutex);
    uint64_t const baseline = std::max(wall, m_last_ms);
    if (remote->physical_ms > baseline + MOST_SKEW_MS)
        return fail(ErrorCode::Invalid,
            fmt::format("Remote HLC drift exceeds maximum allowed skew ({}ms): remote_wall_ms={}, local_baseline_ms={}",
                MOST_SKEW_MS, remote->physical_ms, baseline));

    uint64_t physical_ms = std::max(remote->physical_ms, baseline);
    uint32_t counter = 0; // the machine's clock has moved past both
    if (physical_ms == m_last_ms)
        counter = std::max<uint32_t>(m_counter, remote->physical_ms == m_last_ms ? remote->counter : 0) + 1;
    else if (remote->physical_ms >= baseline)
        counter = uint32_t(remote->counter) + 1;
    if (counter >= LAST_COUNTER) {
        ++physical_ms;
        counter = 0;
    }
    m_last_ms = physical_ms;
    m_counter = uint16_t(counter);
    return stamp();
}

} // namespace vembra::protocol
