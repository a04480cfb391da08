#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

namespace vembra {

// Takes what the program tells while it works. Any thread may call it.
class EventSink {
public:
    virtual ~EventSink() = default;
    virtual void emit(std::string_view event, std::string_view json) = 0; // to everyone who listens
    // To the one caller who opened the channel. False when that caller no longer listens.
    virtual bool send(uint32_t channel, std::string_view json) = 0;
};

// Where work that nobody called for tells of itself. Until a program connects the sink that shows events, and after it
// took the sink away, nobody hears them.
class EventHub : public EventSink {
public:
    void connect(std::shared_ptr<EventSink> sink)
    {
        std::lock_guard const lock(m_mutex);
        m_sink.swap(sink);
    }
    void emit(std::string_view event, std::string_view json) override
    {
        if (auto const sink = connected())
            sink->emit(event, json);
    }
    bool send(uint32_t channel, std::string_view json) override
    {
        auto const sink = connected();
        return sink && sink->send(channel, json);
    }

private:
    std::shared_ptr<EventSink> connected() const
    {
        std::lock_guard const lock(m_mutex);
        return m_sink;
    }
    mutable std::mutex m_mutex;
    std::shared_ptr<EventSink> m_sink;
};

} // namespace vembra
