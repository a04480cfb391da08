#include "sync/stores/google_drive.h"

#include "base/identifiers.h"
#include "base/json/writer.h"
#include "base/lists.h"
#include "base/text.h"
#include "net/url.h"
#include "sync/stores/segment_names.h"
#include "sync/stores/store_answers.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::sync {

static std::string prefix_of(std::string_view vault_id, std::string_view device_id)
{
    return fmt::format("{}__{}__", vault_id, device_id);
}
static Result<std::string> drive_name(std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    TRY(check_file_name(file_name));
    return prefix_of(vault_id, device_id) + std::string(file_name);
}

// All files whose names begin so, the newest first.
Result<std::vector<GoogleDriveSyncProvider::File>> GoogleDriveSyncProvider::list(
    std::string_view prefix, std::string const& condition)
{
    std::vector<File> files;
    std::string next;
    do {
        std::string url = m_service + "/drive/v3/files?spaces=appDataFolder&pageSize=1000&q="
            + net::percent_encoded("trashed = false" + condition)
            + "&fields=nextPageToken,files(id,name,size,createdTime)";
        if (!next.empty())
            url += "&pageToken=" + net::percent_encoded(next);
        net::HttpResponse const answer = TRY(taken(ask({.url = std::move(url), .time_limit = STORE_PATIENCE}), "list"));
        Page page = TRY(read_page(answer.body, "files", "nextPageToken"));
        for (File& file : page.files) {
            if (file.name.starts_with(prefix))
                files.push_back(std::move(file));
        }
        next = std::move(page.next);
    } while (!next.empty());
    std::ranges::stable_sort(files, std::greater(), &File::created_time);
    return files;
}

void GoogleDriveSyncProvider::remember(std::string const& name, Identifiers identifiers)
{
    std::lock_guard const lock(m_mutex);
    m_identifiers.put(name, std::move(identifiers));
}

Result<GoogleDriveSyncProvider::Identifiers> GoogleDriveSyncProvider::look_up(std::string const& name)
{
    std::string const quoted = text::replace_all(text::replace_all(name, "\\", "\\\\"), "'", "\\'");
    Identifiers identifiers;
    for (File& file : TRY(list(name, " and name = '" + quoted + "'"))) {
        if (file.name == name)
            identifiers.push_back(std::move(file.id));
    }
    remember(name, identifiers);
    return identifiers;
}

Result<GoogleDriveSyncProvider::Identifiers> GoogleDriveSyncProvider::known_or_looked_up(std::string const& name)
{
    {
        std::lock_guard const lock(m_mutex);
        if (Identifiers const* const known = m_identifiers.peek(name); known && !known->empty())
            return *known;
    }
    return look_up(name);
}

Result<void> GoogleDriveSyncProvider::remove(std::string const& identifier)
{
    net::HttpRequest removal {
        .url = m_service + "/drive/v3/files/" + net::percent_encoded(identifier), .method = "DELETE"};
    TRY(taken(ask(std::move(removal)), "delete", 404));
    return {};
}

Result<std::vector<RemoteSegment>> GoogleDriveSyncProvider::list_segments(
    std::string_view vault_id, std::string_view device_id)
{
    std::string const prefix = prefix_of(vault_id, device_id);
    std::vector<File> files = TRY(list(prefix));
    std::ranges::stable_sort(files, {}, &File::name); // those of one name together, the newest still first
    std::vector<RemoteSegment> segments;
    for (auto file = files.begin(); file != files.end();) {
        auto const end = std::find_if(file, files.end(), [&](File const& other) { return other.name != file->name; });
        Identifiers identifiers;
        std::transform(file, end, std::back_inserter(identifiers), [](File const& each) { return each.id; });
        if (auto segment = build_remote_segment(
                std::string_view(file->name).substr(prefix.size()), device_id, file->size, file->id))
            segments.push_back(std::move(*segment));
        remember(file->name, std::move(identifiers));
        file = end;
    }
    sort_segments(segments);
    return segments;
}

Result<std::vector<std::string>> GoogleDriveSyncProvider::list_devices(std::string_view vault_id)
{
    std::string const prefix = fmt::format("{}__", vault_id);
    std::vector<std::string> devices;
    for (File const& file : TRY(list(prefix))) {
        std::string_view const rest = std::string_view(file.name).substr(prefix.size());
        size_t const end = rest.find("__");
        if (end != 0 && end != rest.npos && end + 2 < rest.size())
            add_new(devices, rest.substr(0, end));
    }
    std::ranges::sort(devices);
    return devices;
}

Result<void> GoogleDriveSyncProvider::upload_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView bytes)
{
    std::string const name = TRY(drive_name(vault_id, device_id, file_name));
    Identifiers const replaced = TRY(known_or_looked_up(name));
    std::string metadata;
    json::Writer json(metadata);
    json.begin_object();
    json.member("name", name);
    json.member("parents", std::vector<std::string> {"appDataFolder"});
    json.end_object();

    std::string const boundary = "--boundary_" + random_uuid();
    net::HttpRequest post {.url = m_service + "/upload/drive/v3/files?uploadType=multipart", .method = "POST"};
    post.headers = {{"Content-Type", "multipart/related; boundary=" + boundary}};
    post.body = fmt::format("--{0}\r\nContent-Type: application/json; charset=UTF-8\r\n\r\n{1}\r\n"
                            "--{0}\r\nContent-Type: application/octet-stream\r\n\r\n",
        boundary, metadata);
    post.body += text_of(bytes);
    post.body += fmt::format("\r\n--{}--\r\n", boundary);
    post.time_limit = {};
    net::HttpResponse const answer = TRY(taken(ask(std::move(post)), "upload"));

    // The new file lies beside those that it replaces. What can't be removed now stays known, and is next time.
    Identifiers left;
    if (auto const created = read_page("{\"files\":[" + answer.body + "]}", "files", ""); created)
        left.push_back(created->files.front().id);
    for (std::string const& identifier : replaced) {
        if (!remove(identifier))
            left.push_back(identifier);
    }
    remember(name, std::move(left));
    return {};
}

Result<Bytes> GoogleDriveSyncProvider::download_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    std::string const name = TRY(drive_name(vault_id, device_id, file_name));
    // The file that is known may have been replaced by another computer.
    for (bool const is_sure : {false, true}) {
        Identifiers const identifiers = TRY(is_sure ? look_up(name) : known_or_looked_up(name));
        if (identifiers.empty())
            break;
        net::HttpRequest get {
            .url = m_service + "/drive/v3/files/" + net::percent_encoded(identifiers.front()) + "?alt=media"};
        get.time_limit = {};
        net::HttpResponse const answer = TRY(taken(ask(std::move(get)), "download", 404));
        if (answer.status != 404)
            return Bytes(answer.body.begin(), answer.body.end());
    }
    return fail(ErrorCode::NotFound, fmt::format("Segment not found on Google Drive: {}", file_name));
}

Result<void> GoogleDriveSyncProvider::delete_segment(
    std::string_view vault_id, std::string_view device_id, std::string_view file_name)
{
    std::string const name = TRY(drive_name(vault_id, device_id, file_name));
    for (std::string const& identifier : TRY(known_or_looked_up(name)))
        TRY(remove(identifier));
    remember(name, {});
    return {};
}

} // namespace vembra::sync
