#include "llm/engines/line_stream.h"

#include "base/log.h"
#include "base/text.h"
#include "net/reachable.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::llm {

namespace {
using Clock = std::chrono::steady_clock;

class Reading {
public:
    Reading(net::HttpRequest request, LineStream const& stream)
        : m_request(std::move(request))
        , m_stream(stream)
    {
        m_request.stall_limit = stream.first_patience;
        m_request.on_body = [this](ByteView piece) { return m_taken = take(text_of(piece)); };
    }

    Result<net::HttpResponse> run(net::HttpClient& client, std::stop_token stop)
    {
        auto response = client.send(m_request, stop);
        if (m_is_complete)
            return net::HttpResponse {.status = 200};
        TRY(m_taken);
        if (!response)
            return fail(explain(std::move(response).error()));
        if (response->is_success() && m_stream.may_end_within_line)
            TRY(take_line(m_pending));
        return response;
    }

private:
    Result<void> take(std::string_view piece)
    {
        m_last_piece = Clock::now();
        m_has_begun = true;
        m_pending += piece;
        size_t begin = 0;
        for (size_t end; (end = m_pending.find('\n', begin)) != m_pending.npos; begin = end + 1) {
            TRY(take_line(std::string_view(m_pending).substr(begin, end - begin)));
            if (m_is_complete)
                return fail(ErrorCode::Cancelled, "The answer is complete");
        }
        m_pending.erase(0, begin);
        return {};
    }

    Result<void> take_line(std::string_view bytes)
    {
        std::string const repaired = text::repaired(bytes);
        std::string_view const line = text::trim(repaired);
        Line const kind = line.empty() ? Line::Other : TRY(m_stream.on_line(line));
        if (kind == Line::Text)
            m_request.stall_limit = m_stream.patience;
        m_is_complete = kind == Line::Last;
        return {};
    }

    Error explain(Error error) const
    {
        if (error.code == ErrorCode::Cancelled)
            return error;
        if (Clock::now() - m_last_piece < m_request.stall_limit)
            return std::move(error).prefixed(m_has_begun ? m_stream.piece_error : m_stream.connection_error);
        auto const seconds = m_request.stall_limit.count();
        log::warn(
            "vembra_core::llm", "Local LLM stream timed out waiting for next token chunk timeout_secs={}", seconds);
        return {ErrorCode::Network, fmt::format("Local LLM stream timed out after {}s of inactivity", seconds)};
    }

    net::HttpRequest m_request;
    LineStream const& m_stream;
    std::string m_pending;
    Result<void> m_taken;
    Clock::time_point m_last_piece = Clock::now();
    bool m_has_begun = false;
    bool m_is_complete = false;
};
} // namespace

Result<net::HttpResponse> stream_lines(
    net::HttpClient& client, net::HttpRequest request, LineStream const& stream, std::stop_token stop)
{
    if (net::is_of_another_user(request.url))
        return fail(fmt::format("Another user of this machine answers at {}, so nothing was sent there",
            net::parse_url(request.url).value_or(net::Url()).origin()));
    return Reading(std::move(request), stream).run(client, stop);
}

} // namespace vembra::llm
