#include "updater/updater.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "base/version.h"
#include "net/http_client.h"
#include "net/url.h"
#include "platform/files.h"
#include "records/record.h"
#include "updater/delta.h"
#include "updater/update_signature.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/std.h>

namespace vembra::updater {

constexpr char const* DELTA_FORM = "zstd-bsdiff-v1";
#if defined(__aarch64__)
constexpr std::string_view ARCHITECTURE = "aarch64";
#else
constexpr std::string_view ARCHITECTURE = "x86_64";
#endif

namespace {
// What the maker's site offers.
struct UpdateManifestPayload {
    std::string version;
    std::optional<std::string> bundle_kind;
    std::optional<std::string> url;
    std::optional<std::string> signature;
    std::optional<std::string> sha256_hex;
    std::optional<std::string> delta_url;
    std::optional<std::string> delta_signature;
    std::optional<std::string> delta_sha256_hex;
    std::optional<std::string> notes;

    static records::RecordTable const& record()
    {
        using records::field;
        using M = UpdateManifestPayload;
        static records::RecordTable const table("UpdateManifestPayload", "",
            {
                field(&M::version, "version"),
                field(&M::bundle_kind, "bundle_kind").or_read_as("bundle_kind").or_default(),
                field(&M::url, "url").or_default(),
                field(&M::signature, "signature").or_default(),
                field(&M::sha256_hex, "sha256_hex").or_read_as("sha256_hex").or_default(),
                field(&M::delta_url, "delta_url").or_read_as("delta_url").or_default(),
                field(&M::delta_signature, "delta_signature").or_read_as("delta_signature").or_default(),
                field(&M::delta_sha256_hex, "delta_sha256_hex").or_read_as("delta_sha256_hex").or_default(),
                field(&M::notes, "notes").or_default(),
            });
        return table;
    }
};
} // namespace

records::RecordTable const& DeltaUpdateCheckResult::record()
{
    using records::field;
    using R = DeltaUpdateCheckResult;
    static records::RecordTable const table("DeltaUpdateCheckResult", "",
        {
            field(&R::update_available, "update_available"),
            field(&R::version, "version").or_default(),
            field(&R::is_delta, "is_delta"),
            field(&R::download_url, "download_url").or_default(),
            field(&R::signature, "signature").or_default(),
            field(&R::sha256_hex, "sha256_hex").or_default(),
            field(&R::fallback_full_url, "fallback_full_url").or_default(),
            field(&R::fallback_full_sha256_hex, "fallback_full_sha256_hex").or_default(),
            field(&R::fallback_full_signature, "fallback_full_signature").or_default(),
            field(&R::notes, "notes").or_default(),
        });
    return table;
}

Result<std::string> validate_update_endpoint_url(std::string_view address, UpdateSource const& source)
{
    std::string const trimmed(text::trim(address));
    auto const url = net::parse_url(trimmed);
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid update endpoint URL: it has no scheme");
    if (url->host.empty())
        return fail(ErrorCode::Invalid, "Update endpoint URL must include a valid host");
    std::string const domain = text::ascii_lower(source.domain);
    if (url->scheme != "https" || !url->is_on(domain))
        return fail(ErrorCode::Invalid,
            fmt::format("Untrusted update endpoint URL host '{}': only https://{} / *.{} endpoints are permitted",
                url->host, domain, domain));
    return trimmed;
}

static bool is_uuid(std::string_view text)
{
    constexpr std::string_view HYPHENATED = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
    constexpr size_t PLAIN_LENGTH = 32;
    if (text::starts_with_ignoring_ascii_case(text, "urn:uuid:"))
        text.remove_prefix(9);
    else if (text.size() == HYPHENATED.size() + 2 && text.front() == '{' && text.back() == '}')
        text = text.substr(1, HYPHENATED.size());
    auto const is_hex = [](char c) {
        return text::is_ascii_digit(c) || (text::ascii_lower(c) >= 'a' && text::ascii_lower(c) <= 'f');
    };
    if (text.size() == PLAIN_LENGTH)
        return std::ranges::all_of(text, is_hex);
    return std::ranges::equal(
        text, HYPHENATED, [&](char c, char expected) { return expected == 'x' ? is_hex(c) : c == expected; });
}

std::string read_or_create_install_id(std::filesystem::path const& data_folder)
{
    std::filesystem::path const file = data_folder / "install_id";
    if (auto const stored = platform::read_file(file); stored && *stored) {
        std::string const id(text::trim(text_of(**stored)));
        if (is_uuid(id))
            return id;
    }
    std::string id = random_uuid();
    auto stored = platform::create_folders(data_folder);
    if (stored)
        stored = platform::replace_file(file, bytes_of(id));
    if (!stored)
        log::warn("vembra_app_lib", "Failed to persist install_id: {}", stored.error().message);
    return id;
}

// Nobody but the maker's hosts is asked: no redirect is followed, and none of them learns who asks.
static net::HttpRequest request_to(
    std::string url, Installation const& installation, std::chrono::seconds time_limit, bool takes_deltas)
{
    net::HttpRequest request {.url = std::move(url), .time_limit = time_limit, .most_bytes = MOST_UPDATE_BYTES};
    if (takes_deltas)
        request.headers.push_back({"X-Vembra-Delta-Capable", DELTA_FORM});
    request.headers.push_back({"X-Vembra-Install-Id", read_or_create_install_id(installation.data_folder), true});
    return request;
}

static bool is_given(std::optional<std::string> const& text)
{
    return text && !text::trim(*text).empty();
}

static DeltaUpdateCheckResult choose(UpdateManifestPayload const& manifest)
{
    DeltaUpdateCheckResult result {.update_available = true, .version = manifest.version, .notes = manifest.notes};
    auto const or_else = [](auto const& first, auto const& second) { return first ? first : second; };
    if (is_given(manifest.delta_url)) {
        result.is_delta = true;
        result.download_url = manifest.delta_url;
        result.signature = or_else(manifest.delta_signature, manifest.signature);
        result.sha256_hex = or_else(manifest.delta_sha256_hex, manifest.sha256_hex);
    } else {
        result.is_delta =
            text::starts_with_ignoring_ascii_case(text::trim(manifest.bundle_kind.value_or("")), "delta:");
        result.download_url = manifest.url;
        result.signature = manifest.signature;
        result.sha256_hex = manifest.sha256_hex;
        if (result.is_delta)
            return result; // that address has no whole program
    }
    result.fallback_full_url = manifest.url;
    result.fallback_full_sha256_hex = manifest.sha256_hex;
    result.fallback_full_signature = manifest.signature;
    return result;
}

Result<DeltaUpdateCheckResult> check_delta_update(net::HttpClient& client, UpdateSource const& source,
    Installation const& installation, std::optional<std::string> const& endpoint, std::stop_token stop)
{
    std::string const address = is_given(endpoint)
        ? *endpoint
        : fmt::format("{}/updates/standard/linux/{}/{}", source.portal, ARCHITECTURE, VERSION);
    std::string const url = TRY(validate_update_endpoint_url(address, source));

    auto const response = client.send(request_to(url, installation, std::chrono::seconds(15), true), stop);
    if (!response)
        return fail(response.error().prefixed("Delta update check failed: "));
    constexpr int NO_CONTENT = 204;
    if (response->status == NO_CONTENT)
        return DeltaUpdateCheckResult();
    if (!response->is_success())
        return fail("Delta update check HTTP " + net::status_text(response->status));
    auto const manifest = records::deserialize<UpdateManifestPayload>(response->body);
    if (!manifest)
        return fail(manifest.error().prefixed("Delta update manifest JSON error: "));
    return choose(*manifest);
}

// The newer program out of the patch that was offered.
static Result<Bytes> load_delta(net::HttpClient& client, Installation const& installation,
    DeltaUpdateCheckResult const& offer, std::string_view public_key, ByteView program, std::stop_token stop)
{
    auto const response =
        TRY(client.send(request_to(*offer.download_url, installation, std::chrono::seconds(60), true), stop));
    if (!response.is_success())
        return fail("Delta update HTTP " + net::status_text(response.status));
    TRY(verify_update_artifact(bytes_of(response.body), offer.sha256_hex, offer.signature, public_key));
    Bytes rebuilt = TRY(apply_delta(program, bytes_of(response.body)));
    // The maker vouches for the patch. Whether it fits this very program only the digest of the whole tells.
    if (is_given(offer.fallback_full_sha256_hex))
        TRY(verify_digest(rebuilt, *offer.fallback_full_sha256_hex));
    return rebuilt;
}

static Result<std::string> load_whole(net::HttpClient& client, Installation const& installation,
    DeltaUpdateCheckResult const& offer, std::string_view public_key, std::stop_token stop)
{
    auto const& url = offer.fallback_full_url || offer.is_delta ? offer.fallback_full_url : offer.download_url;
    if (!url)
        return fail("Delta update failed and no full fallback archive URL was provided");
    auto response = client.send(request_to(*url, installation, std::chrono::seconds(60), false), stop);
    if (!response)
        return fail(response.error().prefixed("Full update fallback download failed: "));
    if (!response->is_success())
        return fail("Full update fallback HTTP " + net::status_text(response->status));
    TRY(verify_update_artifact(
        bytes_of(response->body), offer.fallback_full_sha256_hex, offer.fallback_full_signature, public_key));
    return std::move(response->body);
}

static std::filesystem::path staged_file(Installation const& installation, std::optional<std::string> const& version)
{
    std::string const given = version.value_or("next");
    std::string name;
    for (auto const [character, at, length] : text::characters(given)) {
        if (text::is_letter_or_number(character) || character == '-' || character == '.')
            text::append(name, character);
        else
            name += '_';
    }
    return installation.data_folder / "updates" / fmt::format("vembra-update-{}.staged", name);
}

Result<std::filesystem::path> apply_delta_update(net::HttpClient& client, UpdateSource const& source,
    Installation const& installation, DeltaUpdateCheckResult const& offer, std::optional<std::string> const& public_key,
    std::stop_token stop)
{
    for (auto const& url : {offer.download_url, offer.fallback_full_url}) {
        if (url)
            TRY(validate_update_endpoint_url(*url, source));
    }
    // Whoever names the file mustn't name the key as well.
    if (is_given(public_key)
        && TRY(parse_update_public_key(*public_key)) != TRY(parse_update_public_key(source.public_key)))
        return fail(ErrorCode::Invalid, "The update key isn't the maker's");
    if (!offer.update_available)
        return fail("No update available");

    std::filesystem::path const staged = staged_file(installation, offer.version);
    if (auto const made = platform::create_folders(staged.parent_path()); !made)
        return fail(made.error().prefixed("Failed to create update staging directory: "));

    if (offer.is_delta && offer.download_url) {
        auto const program = platform::read_file(installation.program);
        if (!program || !*program)
            return fail("Failed to read current binary for delta patch: "
                + (program ? "there is no such file" : program.error().message));
        auto const rebuilt = load_delta(client, installation, offer, source.public_key, **program, stop);
        if (rebuilt) {
            if (auto const written = platform::replace_file(staged, *rebuilt); !written)
                return fail(written.error().prefixed("Failed to write staged update: "));
            return staged;
        }
        log::info(
            "vembra_app_lib", "The whole program is loaded, for its patch doesn't do: {}", rebuilt.error().message);
    }
    std::string const whole = TRY(load_whole(client, installation, offer, source.public_key, stop));
    if (auto const written = platform::replace_file(staged, bytes_of(whole)); !written)
        return fail(written.error().prefixed("Failed to write staged full update: "));
    return staged;
}

} // namespace vembra::updater
