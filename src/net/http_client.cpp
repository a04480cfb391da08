#include "net/http_client.h"

#include "base/text.h"
#include "net/url.h"

#include <algorithm>
#include <array>
#include <curl/curl.h>
#include <fmt/format.h>
#include <mutex>
#include <optional>
#include <ranges>

namespace vembra::net {

std::string_view HttpResponse::header(std::string_view name) const
{
    for (HttpHeader const& header : std::views::reverse(headers)) {
        if (text::equals_ignoring_ascii_case(header.name, name))
            return header.value;
    }
    return {};
}

namespace {

// A request, and the connections that earlier ones have left open.
struct Handle {
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> connections {curl_multi_init(), curl_multi_cleanup};
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request {curl_easy_init(), curl_easy_cleanup};

    // Waits for the end of the request, or until it is told to stop.
    CURLcode perform(std::stop_token const& stop)
    {
        CURLM* const multi = connections.get();
        std::stop_callback const wake(stop, [multi] { curl_multi_wakeup(multi); });
        curl_multi_add_handle(multi, request.get());
        int running = 1;
        while (running && !stop.stop_requested()) {
            if (curl_multi_perform(multi, &running) != CURLM_OK)
                break;
            if (running)
                curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
        }
        int left = 0;
        CURLMsg const* const ended = curl_multi_info_read(multi, &left);
        CURLcode const code = ended ? ended->data.result : CURLE_ABORTED_BY_CALLBACK;
        curl_multi_remove_handle(multi, request.get());
        return code;
    }
};
using HeaderList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

// One request on its way. libcurl calls back into it.
struct Exchange {
    HttpRequest const& request;
    CURL* handle;
    HttpResponse response {};
    uint64_t received = 0;
    std::optional<Error> error {};

    static size_t take_header(char* data, size_t, size_t size, void* exchange)
    {
        std::string_view const line = text::trim({data, size});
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
        long status = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        if (received > request.most_bytes) {
            error = Error(ErrorCode::TooLarge, fmt::format("The answer is larger than {} bytes", request.most_bytes));
        } else if (request.on_body && status >= 200 && status < 300) {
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
    CurlClient()
    {
        static CURLcode const started = curl_global_init(CURL_GLOBAL_DEFAULT);
        (void)started;
    }

    Result<HttpResponse> send(HttpRequest const& request, std::stop_token stop) override
    {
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
        CURLcode const code = handle.perform(stop);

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
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, long(request.stall_limit.count()));
        if (is_this_machine(request.url))
            set(CURLOPT_PROXY, "");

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
            list = curl_slist_append(list, fmt::format("{}: {}", header.name, header.value).c_str());
        set(CURLOPT_HTTPHEADER, list);
        return {list, curl_slist_free_all};
    }

    // A proxy for the outside world knows nothing of the services on this machine.
    static bool is_this_machine(std::string const& url)
    {
        std::string const name = parse_url(url).value_or(Url()).host;
        return name == "localhost" || name == "[::1]" || name.starts_with("127.");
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
