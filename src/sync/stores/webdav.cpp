#include "sync/stores/webdav.h"

#include "base/base64.h"
#include "base/text.h"
#include "formats/xml_reader.h"
#include "net/public_hosts.h"
#include "sync/stores/segment_names.h"
#include "sync/stores/store_answers.h"

#include <algorithm>

namespace vembra::sync {

bool WebDavSyncProvider::is_ready() const
{
    return net::validate_remote_url(m_site.url).has_value();
}

// Folders end with "/" here. Without it some servers send their callers elsewhere, and others refuse.
static std::string devices_path(std::string_view vault_id)
{
    return net::percent_encoded(sanitize_path_segment(vault_id)) + "/devices/";
}
static std::string device_path(std::string_view vault_id, std::string_view device_id)
{
    return devices_path(vault_id) + net::percent_encoded(sanitize_path_segment(device_id)) + "/";
}
static Result<std::string> file_path(std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    TRY(check_file_name(file_name));
    return device_path(vault_id, device_id) + net::percent_encoded(file_name);
}

Result<net::HttpRequest> WebDavSyncProvider::request(std::string method, std::string_view path) const
{
    if (text::trim(m_site.url).empty())
        return fail(ErrorCode::Invalid, "WebDAV provider is not configured");
    net::Url const site = TRY(net::validate_remote_url(m_site.url));
    net::HttpRequest request {.url = site.origin() + path_of_site(site) + "/vembra/" + std::string(path)};
    request.method = std::move(method);
    WipedText const credentials(m_site.user + ":" + m_site.password.text());
    request.headers = {{"Authorization", "Basic " + base64_encode(bytes_of(credentials.text())), true}};
    request.time_limit = STORE_PATIENCE;
    return request;
}

Result<std::vector<WebDavSyncProvider::Entry>> WebDavSyncProvider::list(std::string_view path)
{
    net::HttpRequest ask = TRY(request("PROPFIND", path));
    ask.headers.push_back({"Depth", "1"});
    ask.headers.push_back({"Content-Type", "application/xml"});
    ask.body = R"(<?xml version="1.0" encoding="utf-8"?><d:propfind xmlns:d="DAV:"><d:prop>)"
               "<d:getcontentlength/></d:prop></d:propfind>";
    net::HttpResponse const answer =
        TRY(taken(m_client->send(ask), {"WebDAV PROPFIND failed: ", "WebDAV PROPFIND failed with HTTP "}, {404}));
    if (answer.status == 404) // nobody has written there yet
        return std::vector<Entry>();

    std::vector<Entry> entries;
    bool is_listing = false;
    formats::XmlReader xml(answer.body, formats::XmlReader::Prefixes::Dropped);
    while (xml.next()) {
        is_listing |= xml.opens("multistatus");
        if (xml.opens("response"))
            entries.emplace_back();
        if (entries.empty())
            continue;
        std::string const text(text::trim(xml.text().value_or("")));
        if (xml.is_text_of("href"))
            entries.back().name = net::percent_decoded(text::file_name(text::trim_end_chars(text, "/")));
        else if (xml.is_text_of("getcontentlength"))
            entries.back().size = text::number<uint64_t>(text).value_or(0);
    }
    if (xml.error() || !is_listing || xml.depth() > 0)
        return fail(ErrorCode::Network,
            "WebDAV PROPFIND XML parse error: " + xml.error().value_or("the answer is no whole listing"));
    return entries;
}

Result<std::vector<RemoteSegment>> WebDavSyncProvider::list_segments(
    std::string_view vault_id, std::string_view device_id)
{
    std::vector<RemoteSegment> segments;
    for (Entry const& entry : TRY(list(device_path(vault_id, device_id)))) {
        if (auto segment = build_remote_segment(entry.name, device_id, entry.size))
            segments.push_back(std::move(*segment));
    }
    sort_segments(segments);
    return segments;
}

Result<std::vector<std::string>> WebDavSyncProvider::list_devices(std::string_view vault_id)
{
    std::vector<std::string> devices;
    for (Entry& entry : TRY(list(devices_path(vault_id)))) {
        if (!entry.name.empty() && entry.name != "devices" && !entry.name.ends_with(".vbz")) // it lists itself, too
            devices.push_back(std::move(entry.name));
    }
    std::ranges::sort(devices);
    devices.erase(std::ranges::unique(devices).begin(), devices.end());
    return devices;
}

Result<void> WebDavSyncProvider::upload_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes)
{
    net::HttpRequest put = TRY(request("PUT", TRY(file_path(vault_id, device_id, file_name))));
    std::string const device = device_path(vault_id, device_id);
    size_t end = 0; // of each folder's path, from the uppermost on
    do {
        TRY(taken(m_client->send(TRY(request("MKCOL", device.substr(0, end)))),
            {"WebDAV MKCOL failed: ", "WebDAV MKCOL failed with HTTP "}, {405})); // 405: it is there already
        end = device.find('/', end) + 1;
    } while (end != 0);
    put.headers.push_back({"Content-Type", "application/octet-stream"});
    put.body = text_of(bytes);
    put.time_limit = {};
    TRY(taken(m_client->send(put), {"WebDAV PUT failed: ", "WebDAV PUT failed with HTTP "}));
    return {};
}

Result<Bytes> WebDavSyncProvider::download_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    net::HttpRequest get = TRY(request("GET", TRY(file_path(vault_id, device_id, file_name))));
    get.time_limit = {};
    net::HttpResponse const answer =
        TRY(taken(m_client->send(get), {"WebDAV GET failed: ", "WebDAV GET failed with HTTP "}));
    return Bytes(answer.body.begin(), answer.body.end());
}

Result<void> WebDavSyncProvider::delete_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    net::HttpRequest const removal = TRY(request("DELETE", TRY(file_path(vault_id, device_id, file_name))));
    TRY(taken(m_client->send(removal), {"WebDAV DELETE failed: ", "WebDAV DELETE failed with HTTP "}, {404}));
    return {};
}

} // namespace vembra::sync
