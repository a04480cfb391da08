#include "llm/local/model_download.h"

#include "base/hex.h"
#include "base/text.h"
#include "base/version.h"
#include "crypto/hash.h"
#include "llm/local/model_files.h"
#include "net/download.h"
#include "net/url.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::llm {

net::HttpRequest download_request(std::string url)
{
    return {.url = std::move(url),
        .headers = {{"User-Agent", fmt::format("Vembra-Peravinth-Client/{}", VERSION)},
            {"Accept-Encoding", "identity"}},
        .time_limit = {}, // a slow line may take its time, as long as something comes
        .most_bytes = uint64_t(64) << 30};
}

GgufDownloadProgress::GgufDownloadProgress(
    std::string filename, uint64_t downloaded, std::optional<uint64_t> total, double percentage)
    : filename(std::move(filename))
    , downloaded_bytes(downloaded)
    , total_bytes(total)
    , percentage(float(std::clamp(percentage, 0.0, 100.0)))
    , percent(this->percentage)
    , progress_fraction(this->percentage / 100)
{
}

records::RecordTable const& GgufDownloadProgress::record()
{
    using P = GgufDownloadProgress;
    using records::field;
    static records::RecordTable const table("GgufDownloadProgress", "",
        {
            field(&P::filename, "filename"),
            field(&P::downloaded_bytes, "downloaded_bytes"),
            field(&P::total_bytes, "total_bytes"),
            field(&P::percentage, "percentage"),
            field(&P::percent, "percent"),
            field(&P::progress_fraction, "progress_fraction"),
        });
    return table;
}

// The same server, and a path below the mirror's.
static bool is_below(std::string const& address, std::string const& mirror)
{
    auto const url = net::parse_url(address);
    auto const base = net::parse_url(mirror);
    if (!url || !base || base->scheme != "https" || url->origin() != base->origin())
        return false;
    return url->path.starts_with(base->path.ends_with('/') ? base->path : base->path + "/");
}

Result<void> validate_gguf_download_url(std::string_view address, net::Endpoints const& endpoints)
{
    std::string const url(text::trim(address));
    if (url.empty())
        return fail(ErrorCode::Invalid, "GGUF download URL cannot be empty");
    if (!url.starts_with("https://"))
        return fail(ErrorCode::Invalid, fmt::format("GGUF download URL must use HTTPS; rejected '{}'", url));
    std::string_view const authority = std::string_view(url).substr(8, url.find('/', 8) - 8);
    if (text::contains(authority, '@'))
        return fail(ErrorCode::Invalid, "GGUF download URL must not contain userinfo credentials");
    std::string const mirror(platform::environment("VEMBRA_GGUF_MIRROR_PREFIX"));
    if (url.starts_with(endpoints.model_hub + "/") || is_below(url, mirror))
        return {};
    return fail(ErrorCode::Invalid,
        fmt::format(
            "GGUF download URL host is not in the allowlist (expected {}/...): '{}'", endpoints.model_hub, url));
}

namespace {
// Tells of a download at most every 250 ms, unless it got on by a whole percent.
class ProgressReports {
public:
    ProgressReports(std::string const& filename, std::optional<uint64_t> usual_size, OnProgress const& on_progress)
        : m_filename(filename)
        , m_total(usual_size)
        , m_on_progress(on_progress)
    {
    }

    void read_size(net::HttpResponse const& response)
    {
        std::string_view const range = response.header("Content-Range");
        for (std::string_view const size : {response.header("Content-Length"), response.header("X-Linked-Size"),
                 range.substr(std::min(range.find('/') + 1, range.size()))}) {
            if (auto const bytes = text::number<uint64_t>(text::trim(size)); bytes && *bytes > 0) {
                m_total = bytes;
                return;
            }
        }
    }

    void add(size_t bytes)
    {
        constexpr auto PAUSE = std::chrono::milliseconds(250);
        m_downloaded += bytes;
        double const percentage = m_total ? std::min(100.0, double(m_downloaded) / double(*m_total) * 100) : 0;
        auto const now = Clock::now();
        if (!m_reported || now - m_last >= PAUSE || percentage >= *m_reported + 1 || m_downloaded == m_total)
            report(percentage, now);
    }

    void finish()
    {
        if (m_downloaded == 0 || m_reported.value_or(0) >= 100)
            return;
        m_total = std::max(m_total.value_or(0), m_downloaded);
        report(100, Clock::now());
    }

private:
    using Clock = std::chrono::steady_clock;
    void report(double percentage, Clock::time_point now)
    {
        m_reported = percentage;
        m_last = now;
        if (m_on_progress)
            m_on_progress({m_filename, m_downloaded, m_total, percentage});
    }

    std::string const& m_filename;
    std::optional<uint64_t> m_total;
    OnProgress const& m_on_progress;
    uint64_t m_downloaded = 0;
    std::optional<double> m_reported;
    Clock::time_point m_last;
};

Result<void> fetch(net::HttpClient& client, std::string const& url, fs::path const& target, ProgressReports& progress,
    std::stop_token stop)
{
    auto file = TRY(platform::FileReplacement::start(target));
    net::HttpRequest request = download_request(url);
    request.on_head = [&](net::HttpResponse const& response) { progress.read_size(response); };
    request.on_body = [&](ByteView piece) -> Result<void> {
        TRY(file.write(piece));
        progress.add(piece.size());
        return {};
    };
    auto const response = client.send(request, stop);
    if (!response)
        return fail(response.error().prefixed(fmt::format("Failed to initiate model download from {}: ", url)));
    if (!response->is_success())
        return fail(ErrorCode::Network, "Download failed with HTTP " + net::status_text(response->status));
    progress.finish();
    return file.commit();
}
} // namespace

// Asked for before the download, whose first bytes are enough for it. Nobody is waited for long.
static std::string digest_at_hub(net::HttpClient& client, std::string const& url, std::stop_token stop)
{
    std::string digest;
    net::HttpRequest request = download_request(url);
    request.time_limit = std::chrono::seconds(30);
    request.on_head = [&](net::HttpResponse const& response) { digest = net::named_digest(response); };
    request.on_body = [](ByteView) { return fail(ErrorCode::Cancelled, "The head is enough"); };
    (void)client.send(request, stop);
    return digest;
}

Result<std::string> download_gguf_model_file(net::HttpClient& client, net::Endpoints const& endpoints,
    ModelCatalogue const& catalogue, GgufDownload const& download, OnProgress const& on_progress, std::stop_token stop)
{
    auto const presets = builtin_model_presets(endpoints, catalogue);
    auto const preset = std::ranges::find_if(presets, [&](GgufCatalogEntry const& entry) {
        return entry.download_url == download.url
            || text::equals_ignoring_ascii_case(entry.filename, download.filename);
    });
    TRY(validate_gguf_download_url(download.url, endpoints));
    std::string const filename = TRY(validate_target_filename(download.filename));
    std::string const url(text::trim(download.url));
    std::optional<std::string> const known =
        download.sha256 || preset == presets.end() ? download.sha256 : preset->sha256;
    auto const expected = hex_decode(known ? *known : digest_at_hub(client, url, stop));
    if (!expected || expected->size() != 32)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "Refusing unverified GGUF download for '{}': expected 64-hex SHA-256 digest is required", filename));

    fs::path const folder = models_dir();
    fs::path const target = folder / filename;
    fs::path const part = target.string() + ".tmp";
    auto const lock = platform::FileLock::acquire(folder / ("." + filename + ".lock"), std::chrono::milliseconds(0));
    if (!lock)
        return fail(lock.error().code,
            lock.error().code == ErrorCode::Busy ? fmt::format("'{}' is being downloaded already", filename)
                                                 : lock.error().message);
    net::remove_beginnings(folder, part.filename().string());

    ProgressReports progress(
        filename, preset == presets.end() ? std::nullopt : std::optional(preset->size_bytes), on_progress);
    TRY(fetch(client, url, part, progress, stop));
    std::string const computed = hex_encode(TRY(crypto::sha256_file(part)));
    std::error_code error;
    if (computed != hex_encode(*expected)) {
        fs::remove(part, error);
        return fail(ErrorCode::Unreadable,
            fmt::format(
                "GGUF model SHA-256 verification failed: expected '{}', got '{}'", hex_encode(*expected), computed));
    }
    fs::rename(part, target, error);
    if (error) {
        std::string const cause = error.message();
        fs::remove(part, error);
        return fail(ErrorCode::Io,
            fmt::format("Failed to finalize model file from {} to {}: {}", part.string(), target.string(), cause));
    }
    return target.string();
}

} // namespace vembra::llm
