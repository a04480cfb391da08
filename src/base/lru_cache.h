#pragma once

#include <cstddef>
#include <list>
#include <optional>
#include <unordered_map>
#include <utility>

namespace vembra {

// A map that forgets what was used longest ago once it is full. Its owner locks it.
template <typename Key, typename Value> class LruCache {
public:
    explicit LruCache(size_t capacity)
        : m_capacity(capacity)
    {
    }

    // Gives back the value that it replaced.
    std::optional<Value> put(Key key, Value value)
    {
        if (auto found = m_index.find(key); found != m_index.end()) {
            m_entries.splice(m_entries.begin(), m_entries, found->second);
            return std::exchange(found->second->second, std::move(value));
        }
        if (m_index.size() >= m_capacity && !m_entries.empty()) {
            m_index.erase(m_entries.back().first);
            // The oldest entry's node serves the new one, so that a full cache allocates nothing.
            m_entries.splice(m_entries.begin(), m_entries, std::prev(m_entries.end()));
            m_entries.front() = {std::move(key), std::move(value)};
        } else {
            m_entries.emplace_front(std::move(key), std::move(value));
        }
        m_index.emplace(m_entries.front().first, m_entries.begin());
        return std::nullopt;
    }

    Value* get(Key const& key)
    {
        auto found = m_index.find(key);
        if (found == m_index.end())
            return nullptr;
        m_entries.splice(m_entries.begin(), m_entries, found->second);
        return &found->second->second;
    }

    // Doesn't count as a use, so that readers need no lock of their own.
    Value const* peek(Key const& key) const
    {
        auto found = m_index.find(key);
        return found == m_index.end() ? nullptr : &found->second->second;
    }

    template <typename Condition> void remove_if(Condition&& condition) // on the key
    {
        std::erase_if(m_index, [&](auto const& entry) { return condition(entry.first); });
        m_entries.remove_if([&](auto const& entry) { return condition(entry.first); });
    }
    size_t size() const { return m_index.size(); }

private:
    using Entries = std::list<std::pair<Key, Value>>;
    size_t m_capacity;
    Entries m_entries;
    std::unordered_map<Key, typename Entries::iterator> m_index;
};

} // namespace vembra
