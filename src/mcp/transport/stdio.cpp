#include "mcp/transport/stdio.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

namespace vembra::mcp {

namespace {
constexpr size_t LONGEST_MESSAGE = 64 << 20;

class Pipe final : public Outlet {
public:
    Pipe(int input, int output, std::chrono::milliseconds patience)
        : m_input(input)
        , m_output(output)
        , m_patience(patience)
    {
    }

    bool is_open() const override { return m_is_open; }

    void send(Json const& message) override
    {
        std::string const line = message.dump(-1, ' ', false, Json::error_handler_t::replace) + "\n";
        std::lock_guard lock(m_lock);
        for (size_t done = 0; done < line.size() && m_is_open;) {
            // The thread must not get stuck in a write, and an output that is ready takes a piece of this size at once.
            size_t const piece = std::min<size_t>(line.size() - done, PIPE_BUF);
            ssize_t const count = client_takes_more() ? write(m_output, line.data() + done, piece) : 0;
            if (count > 0)
                done += size_t(count);
            else if (count == 0 || errno != EINTR)
                m_is_open = false; // the client went away; its last requests end unheard
        }
    }

private:
    bool client_takes_more() const
    {
        pollfd ends[] = {{m_output, POLLOUT, 0}, {m_input, POLLRDHUP, 0}};
        pollfd& output = ends[0];
        while (poll(ends, 2, -1) < 0 && errno == EINTR) { }
        if (!output.revents) // the client has closed its end
            while (poll(&output, 1, int(m_patience.count())) < 0 && errno == EINTR) { }
        return output.revents;
    }

    int m_input;
    int m_output;
    std::chrono::milliseconds m_patience;
    std::mutex m_lock;
    std::atomic<bool> m_is_open = true;
};
} // namespace

Result<void> serve_stdio(Session& session, int input, int output, std::chrono::milliseconds patience)
{
    auto const client = std::make_shared<Pipe>(input, output, patience);
    std::string pending;
    size_t searched = 0;
    bool skipping = false; // the rest of a message that was too long
    bool anything = false;
    Result<void> outcome;
    for (;;) {
        char buffer[64 << 10];
        ssize_t const count = read(input, buffer, sizeof(buffer));
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            outcome = fail(ErrorCode::Io, fmt::format("Reading from the client failed: {}", std::strerror(errno)));
        if (count <= 0)
            break;
        anything = true;
        pending.append(buffer, size_t(count));
        size_t start = 0;
        for (size_t end; (end = pending.find('\n', std::max(start, searched))) != pending.npos; start = end + 1) {
            if (!std::exchange(skipping, false))
                session.take(std::string_view(pending).substr(start, end - start), client);
        }
        pending.erase(0, start);
        searched = pending.size();
        if (pending.size() > LONGEST_MESSAGE) {
            if (!std::exchange(skipping, true))
                client->send(error_response(nullptr, {error_code::INVALID_REQUEST, "The message is too long"}));
            pending.clear();
            searched = 0;
        }
    }
    if (!skipping)
        session.take(pending, client);
    if (outcome && !anything)
        outcome = fail(ErrorCode::Cancelled, "The client closed the connection before it said anything");
    session.finish();
    return outcome;
}

} // namespace vembra::mcp
