#include "net/http_client.h"

#include "base/secret_bytes.h"
#include "base/text.h"
#include "net/reachable.h"
#include "net/url.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <curl/curl.h>
#include <fmt/format.h>
#include <mutex>
#include <optional>
#include <ranges>
#include <utility>

namespace vembra::net {

std::string_view HttpResponse::header(std::string_view name) const
{
    for (HttpHeader const& header : std::views::reverse(headers)) {
        if (text::equals_ignoring_ascii_case(header.name, name))
            return header.value;
    }
    return {};
}

std::string status_text(int status)
{
    constexpr std::pair<int, std::string_view> REASONS[] = {{200, "OK"}, {201, "Created"}, {202, "Accepted"},
        {204, "No Content"}, {206, "Partial Content"}, {301, "Moved Permanently"}, {302, "Found"}, {303, "See Other"},
        {304, "Not Modified"}, {307, "Temporary Redirect"}, {308, "Permanent Redirect"}, {400, "Bad Request"},
        {401, "Unauthorized"}, {402, "Payment Required"}, {403, "Forbidden"}, {404, "Not Found"},
        {405, "Method Not Allowed"}, {406, "Not Acceptable"}, {408, "Request Timeout"}, {409, "Conflict"},
        {410, "Gone"}, {411, "Length Required"}, {412, "Precondition Failed"}, {413, "Payload Too Large"},
        {414, "URI Too Long"}, {415, "Unsupported Media Type"}, {416, "Range Not Satisfiable"},
        {422, "Unprocessable Entity"}, {425, "Too Early"}, {426, "Upgrade Required"}, {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"}, {451, "Unavailable For Legal Reasons"},
        {500, "Internal Server Error"}, {501, "Not Implemented"}, {502, "Bad Gateway"}, {503, "Service Unavailable"},
        {504, "Gateway Timeout"}};
    auto const* const reason = std::ranges::find(REASONS, status, [](auto const& known) { return known.first; });
    return fmt::format("{} {}", status, reason == std::end(REASONS) ? "<unknown status code>" : reason->second);
}

namespace {

// A request, and the connections that earlier ones have left open.
struct Handle {
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> connections {curl_multi_init(), curl_multi_cleanup};
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request {curl_easy_init(), curl_easy_cleanup};
};

// Some headers are keys.
struct WipeHeaders {
    void operator()(curl_slist* list) const
    {
        for (curl_slist* header = list; header; header = header->next)
            explicit_bzero(header->data, std::strlen(header->data));
        curl_slist_free_all(list);
    }
};
using HeaderList = std::unique_ptr<curl_slist, WipeHeaders>;

// What libcurl shall take for the name service's answer; nothing when it may ask.
HeaderList known_addresses(HttpRequest const& request)
{
    auto const url = request.addresses.empty() ? std::nullopt : parse_url(request.url);
    if (!url)
        return nullptr;
    std::string const port = !url->port.empty() ? url->port : url->scheme == "https" ? "443" : "80";
    std::string const answer = fmt::format("+{}:{}:{}", url->host, port, text::join(request.addresses, ","));
    return HeaderList(curl_slist_append(nullptr, answer.c_str()));
}

// One request on its way. libcurl calls back into it.
struct Exchange {
    using Clock = std::chrono::steady_clock;

    HttpRequest const& request;
    CURL* handle;
    HttpResponse response {};
    uint64_t received = 0;
    curl_off_t sent = 0;
    Clock::time_point last_byte = Clock::now(); // either way
    std::optional<Error> error {};
    HeaderList addresses {};

    // Waits for the end of the request, or until it is told to stop.
    CURLcode perform(CURLM* connections, std::stop_token const& stop)
    {
        std::stop_callback const wake(stop, [connections] { curl_multi_wakeup(connections); });
        curl_multi_add_handle(connections, handle);
        int running = 1;
        while (running && !stop.stop_requested() && !error) {
            if (curl_multi_perform(connections, &running) != CURLM_OK)
                break;
            if (curl_off_t const before = std::exchange(sent, bytes_sent()); sent != before)
                last_byte = Clock::now();
            auto const patience =
                std::chrono::duration_cast<std::chrono::milliseconds>(last_byte + request.stall_limit - Clock::now());
            if (running && patience.count() <= 0)
                error = Error(ErrorCode::Network, fmt::format("Nothing came for {} s", request.stall_limit.count()));
            else if (running)
                curl_multi_poll(connections, nullptr, 0, int(std::min<int64_t>(patience.count(), 1000)), nullptr);
        }
        int left = 0;
        CURLMsg const* const ended = curl_multi_info_read(connections, &left);
        CURLcode const code = ended ? ended->data.result : CURLE_ABORTED_BY_CALLBACK;
        curl_multi_remove_handle(connections, handle);
        return code;
    }

    curl_off_t bytes_sent() const
    {
        curl_off_t count = 0;
        curl_easy_getinfo(handle, CURLINFO_SIZE_UPLOAD_T, &count);
        return count;
    }

    static size_t take_header(char* data, size_t, size_t size, void* exchange)
    {
        std::string_view const line = text::trim({data, size});
        static_cast<Exchange*>(exchange)->last_byte = Clock::now();
        size_t const colon = line.find(':');
        if (colon != line.npos)
            static_cast<Exchange*>(exchange)->response.headers.push_back(
                {std::string(line.substr(0, colon)), std::string(text::trim(line.substr(colon + 1)))});
        return size;
    }

    static size_t take_piece(char* data, size_t, size_t size, void* exchange)
    {
        return static_cast<Exchange*>(exchange)->take_body({data, size}) ? size : CURL_WRITEFUNC_ERROR;
    }
    bool take_body(std::string_view piece)
    {
        received += piece.size();
        last_byte = Clock::now();
        long status = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        if (received > request.most_bytes) {
            error = Error(ErrorCode::TooLarge, fmt::format("The answer is larger than {} bytes", request.most_bytes));
        } else if (request.on_body && status >= 200 && status < 300) {
            if (request.on_head && received == piece.size())
                request.on_head(response);
            if (auto taken = request.on_body(bytes_of(piece)); !taken)
                error = std::move(taken).error();
        } else {
            response.body += piece;
        }
        return !error;
    }
};

class CurlClient : public HttpClient {
public:
    Result<HttpResponse> send(HttpRequest const& request, std::stop_token stop) override
    {
        static CURLcode const started = curl_global_init(CURL_GLOBAL_DEFAULT); // which many a run never needs
        (void)started;
        for (HttpHeader const& header : request.headers) {
            if (text::contains(header.name, '\n') || text::contains(header.value, '\n'))
                return fail(ErrorCode::Invalid, "A header may not hold a line break");
        }
        Handle handle = take_handle();
        if (!handle.connections || !handle.request)
            return fail(ErrorCode::Network, "Out of memory for a connection");
        Exchange exchange {.request = request, .handle = handle.request.get()};
        std::array<char, CURL_ERROR_SIZE> reason {};
        HeaderList const headers = set_options(exchange, reason.data());
        CURLcode const code = exchange.perform(handle.connections.get(), stop);

        long status = 0;
        curl_easy_getinfo(exchange.handle, CURLINFO_RESPONSE_CODE, &status);
        exchange.response.status = int(status);
        give_back(std::move(handle));
        if (exchange.error)
            return fail(std::move(*exchange.error));
        if (code == CURLE_ABORTED_BY_CALLBACK)
            return fail(ErrorCode::Cancelled, "The request was cancelled");
        if (code != CURLE_OK)
            return fail(ErrorCode::Network, reason[0] ? reason.data() : curl_easy_strerror(code));
        return std::move(exchange.response);
    }

private:
    static HeaderList set_options(Exchange& exchange, char* reason)
    {
        CURL* const handle = exchange.handle;
        HttpRequest const& request = exchange.request;
        auto const set = [handle](CURLoption option, auto value) { curl_easy_setopt(handle, option, value); };
        set(CURLOPT_URL, request.url.c_str());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L); // a name server that doesn't answer must not keep a program from ending
        set(CURLOPT_ERRORBUFFER, reason);
        set(CURLOPT_ACCEPT_ENCODING, exchange.request.on_body ? nullptr : "");
        set(CURLOPT_CONNECTTIMEOUT_MS, long(request.connect_limit.count()));
        set(CURLOPT_TIMEOUT_MS, long(request.time_limit.count()));
        if (is_this_machine(request.url))
            set(CURLOPT_PROXY, "");
        exchange.addresses = known_addresses(request);
        set(CURLOPT_RESOLVE, exchange.addresses.get());

        set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
        if (request.method == "HEAD")
            set(CURLOPT_NOBODY, 1L);
        if (!request.body.empty()) {
            set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
            set(CURLOPT_POSTFIELDS, request.body.data());
        }
        bool const carries_secret = std::ranges::any_of(request.headers, &HttpHeader::secret);
        set(CURLOPT_FOLLOWLOCATION, long(!carries_secret));
        set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
        set(CURLOPT_MAXREDIRS, 5L);

        set(CURLOPT_HEADERFUNCTION, Exchange::take_header);
        set(CURLOPT_HEADERDATA, &exchange);
        set(CURLOPT_WRITEFUNCTION, Exchange::take_piece);
        set(CURLOPT_WRITEDATA, &exchange);

        curl_slist* list = curl_slist_append(nullptr, "Expect:");
        for (HttpHeader const& header : request.headers)
            list = curl_slist_append(list, WipedText(header.name + ": " + header.value).text().c_str());
        set(CURLOPT_HTTPHEADER, list);
        return HeaderList(list);
    }

    // A handle that is used again still has its connections.
    Handle take_handle()
    {
        std::lock_guard const lock(m_mutex);
        if (m_idle.empty())
            return {};
        Handle handle = std::move(m_idle.back());
        m_idle.pop_back();
        return handle;
    }
    void give_back(Handle handle)
    {
        constexpr size_t MOST_IDLE = 4;
        curl_easy_reset(handle.request.get());
        std::lock_guard const lock(m_mutex);
        if (m_idle.size() < MOST_IDLE)
            m_idle.push_back(std::move(handle));
    }

    std::mutex m_mutex;
    std::vector<Handle> m_idle;
};

} // namespace

std::shared_ptr<HttpClient> make_http_client()
{
    return std::make_shared<CurlClient>();
}

} // namespace vembra::net
