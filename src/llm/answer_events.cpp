#include "llm/answer_events.h"

#include "records/record.h"

namespace vembra::llm {

template <typename WriteMembers> bool AnswerEvents::send(std::string_view type, WriteMembers const& write_members) const
{
    std::string event;
    json::Writer writer(event);
    writer.begin_object();
    writer.member("type", type);
    writer.key("data");
    writer.begin_object();
    write_members(writer);
    writer.end_object();
    writer.end_object();
    return m_send(event);
}

bool AnswerEvents::started(std::string_view thread_id, std::string_view message_id) const
{
    return send("started", [&](json::Writer& data) {
        data.member("thread_id", thread_id);
        data.member("message_id", message_id);
    });
}

bool AnswerEvents::retrieval_complete(std::span<records::ChatCitation const> citations, uint64_t elapsed_ms) const
{
    return send("retrievalComplete", [&](json::Writer& data) {
        data.key("citations");
        data.begin_array();
        for (records::ChatCitation const& citation : citations)
            records::write_value(data, citation);
        data.end_array();
        data.member("elapsed_ms", elapsed_ms);
    });
}

bool AnswerEvents::token_delta(std::string_view delta) const
{
    return send("tokenDelta", [&](json::Writer& data) { data.member("delta", delta); });
}

bool AnswerEvents::complete(std::string_view full_text, uint64_t total_tokens, uint64_t total_ms,
    records::ChatRetrievalStats const* stats) const
{
    return send("complete", [&](json::Writer& data) {
        data.member("full_text", full_text);
        data.member("total_tokens", total_tokens);
        data.member("total_ms", total_ms);
        if (stats) {
            data.key("retrieval_stats");
            records::write_value(data, *stats);
        }
    });
}

bool AnswerEvents::error(std::string_view message) const
{
    return send("error", [&](json::Writer& data) { data.member("message", message); });
}

} // namespace vembra::llm
