#include "sync/stores/s3.h"

#include "base/text.h"
#include "crypto/hmac.h"
#include "formats/xml_reader.h"
#include "net/public_hosts.h"
#include "sync/stores/segment_names.h"
#include "sync/stores/store_answers.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::sync {

S3Signature sign_s3_request(S3Site const& site, std::string_view region, std::string_view method, std::string_view host,
    std::string_view path, std::string_view query, std::string_view payload, int64_t now_ms)
{
    CivilTime const now = civil_from_utc_ms(now_ms);
    std::string const day = fmt::format("{:04}{:02}{:02}", now.year, now.month, now.day);
    S3Signature signature;
    signature.amz_date = fmt::format("{}T{:02}{:02}{:02}Z", day, now.hour, now.minute, now.second);
    signature.payload_sha256 = hex_encode(crypto::sha256(bytes_of(payload)));

    constexpr std::string_view SIGNED_HEADERS = "host;x-amz-content-sha256;x-amz-date";
    std::string const canonical =
        fmt::format("{}\n{}\n{}\nhost:{}\nx-amz-content-sha256:{}\nx-amz-date:{}\n\n{}\n{}", method, path, query, host,
            signature.payload_sha256, signature.amz_date, SIGNED_HEADERS, signature.payload_sha256);
    std::string const scope = fmt::format("{}/{}/s3/aws4_request", day, region);
    std::string const to_sign = fmt::format(
        "AWS4-HMAC-SHA256\n{}\n{}\n{}", signature.amz_date, scope, hex_encode(crypto::sha256(bytes_of(canonical))));

    WipedText const secret("AWS4" + site.secret_access_key.text());
    crypto::Digest key = crypto::hmac_sha256(bytes_of(secret.text()), bytes_of(day));
    for (std::string_view part : {region, std::string_view("s3"), std::string_view("aws4_request")})
        key = crypto::hmac_sha256(key, bytes_of(part));
    signature.authorization = fmt::format("AWS4-HMAC-SHA256 Credential={}/{}, SignedHeaders={}, Signature={}",
        site.access_key_id, scope, SIGNED_HEADERS, hex_encode(crypto::hmac_sha256(key, bytes_of(to_sign))));
    return signature;
}

bool S3SyncProvider::is_ready() const
{
    auto const is_blank = [](std::string_view text) { return text::trim(text).empty(); };
    return net::validate_remote_url(m_site.endpoint) && !is_blank(m_site.bucket) && !is_blank(m_site.access_key_id)
        && !is_blank(m_site.secret_access_key.text());
}

Result<net::HttpResponse> S3SyncProvider::send_signed(Request const& request, std::string const& region)
{
    if (text::trim(m_site.endpoint).empty())
        return fail(ErrorCode::Invalid, "S3 / R2 provider is not configured");
    net::Url const endpoint = TRY(net::validate_remote_url(m_site.endpoint));
    std::string const host = endpoint.port.empty() ? endpoint.host : endpoint.host + ":" + endpoint.port;
    std::string path = path_of_site(endpoint) + "/" + net::percent_encoded(m_site.bucket);
    for (std::string_view part : text::split(request.key, "/")) {
        if (!request.key.empty())
            path += "/" + net::percent_encoded(part);
    }
    S3Signature const signature =
        sign_s3_request(m_site, region, request.method, host, path, request.query, request.body, m_clock.now_ms());

    net::HttpRequest signed_request {
        .url = endpoint.origin() + path + (request.query.empty() ? "" : "?" + request.query), .method = request.method};
    signed_request.headers = {{"Host", host}, {"x-amz-date", signature.amz_date},
        {"x-amz-content-sha256", signature.payload_sha256}, {"Authorization", signature.authorization, true}};
    if (request.method == "PUT")
        signed_request.headers.push_back({"Content-Type", "application/octet-stream"});
    signed_request.body = request.body;
    signed_request.time_limit = request.key.empty() ? STORE_PATIENCE : std::chrono::seconds(0);
    return m_client->send(signed_request);
}

// Where a bucket lies is part of the signature. Few users know it, but a store tells those who have it wrong.
static std::optional<std::string> right_region(net::HttpResponse const& answer)
{
    if (answer.status != 400 && answer.status != 301)
        return std::nullopt;
    for (formats::XmlReader xml(answer.body, formats::XmlReader::Prefixes::Dropped); xml.next();) {
        if (xml.is_text_of("Region"))
            return xml.text();
    }
    return std::nullopt;
}

Result<net::HttpResponse> S3SyncProvider::send(Request const& request)
{
    std::unique_lock lock(m_mutex);
    std::string const region = m_region;
    lock.unlock();
    auto answer = send_signed(request, region);
    auto const other = answer ? right_region(*answer) : std::nullopt;
    if (other && *other != region) {
        answer = send_signed(request, *other);
        if (answer && answer->is_success()) {
            lock.lock();
            m_region = *other;
        }
    }
    if (answer && answer->status == 403) // where other stores say 401
        return fail(ErrorCode::Locked, "HTTP 403 Forbidden, the access key or its secret is refused");
    return answer;
}

Result<S3SyncProvider::Listing> S3SyncProvider::list(std::string const& prefix, std::string_view delimiter)
{
    Listing listing;
    std::string next;
    do {
        std::string query = "list-type=2&prefix=" + net::percent_encoded(prefix);
        if (!delimiter.empty())
            query = "delimiter=" + net::percent_encoded(delimiter) + "&" + query;
        if (!next.empty())
            query = "continuation-token=" + net::percent_encoded(next) + "&" + query;
        net::HttpResponse const answer = TRY(taken(send({.method = "GET", .query = std::move(query)}),
            {"S3 ListObjectsV2 request failed: ", "S3 ListObjectsV2 failed with HTTP "}));

        bool is_listing = false;
        bool is_truncated = false;
        next.clear();
        formats::XmlReader xml(answer.body, formats::XmlReader::Prefixes::Dropped);
        std::string_view inside; // one of the lists
        while (xml.next()) {
            is_listing |= xml.opens("ListBucketResult");
            if (xml.is_start("Contents"))
                listing.objects.emplace_back();
            if (xml.is_start("Contents") || xml.is_start("CommonPrefixes"))
                inside = xml.name();
            if (xml.is_end("Contents") || xml.is_end("CommonPrefixes"))
                inside = {};
            std::string const text(text::trim(xml.text().value_or("")));
            if (inside == "Contents" && xml.is_text_of("Key"))
                listing.objects.back().key = text;
            else if (inside == "Contents" && xml.is_text_of("Size"))
                listing.objects.back().size = text::number<uint64_t>(text).value_or(0);
            else if (inside == "CommonPrefixes" && xml.is_text_of("Prefix"))
                listing.common_prefixes.push_back(text);
            else if (inside.empty() && xml.is_text_of("IsTruncated"))
                is_truncated = text == "true";
            else if (inside.empty() && xml.is_text_of("NextContinuationToken"))
                next = text;
        }
        if (xml.error() || !is_listing || xml.depth() > 0)
            return fail(ErrorCode::Network,
                "Failed to parse S3 ListObjectsV2 XML: " + xml.error().value_or("the answer is no whole listing"));
        if (!is_truncated)
            next.clear();
    } while (!next.empty());
    return listing;
}

static std::string devices_prefix(std::string_view vault_id)
{
    return fmt::format("vembra/{}/devices/", sanitize_path_segment(vault_id));
}
static std::string device_prefix(std::string_view vault_id, std::string_view device_id)
{
    return devices_prefix(vault_id) + sanitize_path_segment(device_id) + "/";
}
static Result<std::string> key_of(std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    TRY(check_file_name(file_name));
    return device_prefix(vault_id, device_id) + std::string(file_name);
}

Result<std::vector<RemoteSegment>> S3SyncProvider::list_segments(std::string_view vault_id, std::string_view device_id)
{
    std::vector<RemoteSegment> segments;
    for (Object const& object : TRY(list(device_prefix(vault_id, device_id), "")).objects) {
        if (auto segment = build_remote_segment(text::file_name(object.key), device_id, object.size))
            segments.push_back(std::move(*segment));
    }
    sort_segments(segments);
    return segments;
}

Result<std::vector<std::string>> S3SyncProvider::list_devices(std::string_view vault_id)
{
    std::string const prefix = devices_prefix(vault_id);
    Listing listing = TRY(list(prefix, "/"));
    for (Object& object : listing.objects)
        listing.common_prefixes.push_back(std::move(object.key));
    std::vector<std::string> devices;
    for (std::string_view folder : listing.common_prefixes) {
        if (folder.starts_with(prefix))
            folder.remove_prefix(prefix.size());
        if (std::string_view const device = folder.substr(0, folder.find('/')); !device.empty())
            devices.emplace_back(device);
    }
    std::ranges::sort(devices);
    devices.erase(std::ranges::unique(devices).begin(), devices.end());
    return devices;
}

Result<void> S3SyncProvider::upload_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes)
{
    std::string const key = TRY(key_of(vault_id, device_id, file_name));
    TRY(taken(
        send({.method = "PUT", .key = key, .body = text_of(bytes)}), {"S3 PUT failed: ", "S3 PUT failed with HTTP "}));
    return {};
}

Result<Bytes> S3SyncProvider::download_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    std::string const key = TRY(key_of(vault_id, device_id, file_name));
    net::HttpResponse const answer =
        TRY(taken(send({.method = "GET", .key = key}), {"S3 GET failed: ", "S3 GET failed with HTTP "}));
    return Bytes(answer.body.begin(), answer.body.end());
}

Result<void> S3SyncProvider::delete_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    std::string const key = TRY(key_of(vault_id, device_id, file_name));
    TRY(taken(send({.method = "DELETE", .key = key}), {"S3 DELETE failed: ", "S3 DELETE failed with HTTP "}, {404}));
    return {};
}

} // namespace vembra::sync
