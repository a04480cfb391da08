#pragma once

#include "base/lru_cache.h"

#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>

namespace vembra::resolver {

// What several threads remember by a name. Reading doesn't count as a use.
template <typename Value> class SharedCache {
public:
    explicit SharedCache(size_t capacity)
        : m_values(capacity)
    {
    }
    std::optional<Value> find(std::string const& key) const
    {
        std::shared_lock const lock(m_mutex);
        auto const* value = m_values.peek(key);
        return value ? std::optional(*value) : std::nullopt;
    }
    void put(std::string key, Value value)
    {
        std::lock_guard const lock(m_mutex);
        m_values.put(std::move(key), std::move(value));
    }

private:
    mutable std::shared_mutex m_mutex;
    LruCache<std::string, Value> m_values;
};

} // namespace vembra::resolver
