#include "sync/stores/one_drive.h"

#include "net/url.h"
#include "sync/stores/segment_names.h"
#include "sync/stores/store_answers.h"

#include <algorithm>

namespace vembra::sync {

// An item is addressed by its path between colons, and what is asked of it stands behind the second one.
std::string OneDriveSyncProvider::devices_address(std::string_view vault_id) const
{
    return m_service + "/v1.0/me/drive/special/approot:/Vembra/" + net::percent_encoded(sanitize_path_segment(vault_id))
        + "/devices";
}
std::string OneDriveSyncProvider::device_address(std::string_view vault_id, std::string_view device_id) const
{
    return devices_address(vault_id) + "/" + net::percent_encoded(sanitize_path_segment(device_id));
}
Result<std::string> OneDriveSyncProvider::file_address(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name) const
{
    TRY(check_file_name(file_name));
    return device_address(vault_id, device_id) + "/" + net::percent_encoded(file_name);
}

Result<std::vector<OneDriveSyncProvider::File>> OneDriveSyncProvider::list(std::string const& folder_address)
{
    std::vector<File> files;
    std::string next = folder_address + ":/children";
    while (next.starts_with(m_service + "/")) { // nobody else gets the token
        net::HttpResponse const answer = TRY(taken(ask({.url = next, .time_limit = STORE_PATIENCE}), "list", 404));
        if (answer.status == 404) // nobody has written there yet
            return std::vector<File>();
        Page page = TRY(read_page(answer.body, "value", "@odata.nextLink"));
        std::ranges::move(page.files, std::back_inserter(files));
        next = std::move(page.next);
    }
    return files;
}

Result<std::vector<RemoteSegment>> OneDriveSyncProvider::list_segments(
    std::string_view vault_id, std::string_view device_id)
{
    std::vector<RemoteSegment> segments;
    for (File const& file : TRY(list(device_address(vault_id, device_id)))) {
        if (auto segment = build_remote_segment(file.name, device_id, file.size, file.id))
            segments.push_back(std::move(*segment));
    }
    sort_segments(segments);
    return segments;
}

Result<std::vector<std::string>> OneDriveSyncProvider::list_devices(std::string_view vault_id)
{
    std::vector<std::string> devices;
    for (File& file : TRY(list(devices_address(vault_id))))
        devices.push_back(std::move(file.name));
    std::ranges::sort(devices);
    devices.erase(std::ranges::unique(devices).begin(), devices.end());
    return devices;
}

Result<void> OneDriveSyncProvider::upload_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes)
{
    net::HttpRequest put {.url = TRY(file_address(vault_id, device_id, file_name)) + ":/content", .method = "PUT"};
    put.headers = {{"Content-Type", "application/octet-stream"}};
    put.body = text_of(bytes);
    put.time_limit = {};
    TRY(taken(ask(std::move(put)), "upload"));
    return {};
}

Result<Bytes> OneDriveSyncProvider::download_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    net::HttpRequest get {.url = TRY(file_address(vault_id, device_id, file_name)) + ":/content"};
    get.time_limit = {};
    auto answer = ask(get);
    // The content lies on another machine, which must not get the token.
    if (answer && answer->status >= 300 && answer->status < 400) {
        get.url = answer->header("Location");
        auto const place = net::parse_url(get.url);
        if (!place || place->scheme != net::parse_url(m_service).value_or(net::Url()).scheme)
            return fail(ErrorCode::Network, "OneDrive download error: it leads to a place that isn't protected");
        answer = m_client->send(get);
    }
    net::HttpResponse const content = TRY(taken(std::move(answer), "download"));
    return Bytes(content.body.begin(), content.body.end());
}

Result<void> OneDriveSyncProvider::delete_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    net::HttpRequest removal {.url = TRY(file_address(vault_id, device_id, file_name)), .method = "DELETE"};
    TRY(taken(ask(std::move(removal)), "delete", 404));
    return {};
}

} // namespace vembra::sync
