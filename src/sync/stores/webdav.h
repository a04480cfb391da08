#pragma once

#include "base/secret_bytes.h"
#include "net/http_client.h"
#include "sync/stores/provider.h"

#include <memory>

namespace vembra::sync {

struct WebDavSite {
    std::string url; // as the user typed it; the folder "vembra" lies below it
    std::string user;
    WipedText password {""};
};

// Somebody's own cloud or network storage.
class WebDavSyncProvider : public SyncProvider {
public:
    // The client should ask public hosts only.
    WebDavSyncProvider(WebDavSite site, std::shared_ptr<net::HttpClient> client)
        : m_site(std::move(site))
        , m_client(std::move(client))
    {
    }

    std::string_view name() const override { return "WebDAV (Nextcloud / NAS)"; }
    records::SyncProviderKind kind() const override { return records::SyncProviderKind::WebDav; }
    bool is_ready() const override;

    Result<std::vector<RemoteSegment>> list_segments(std::string_view vault_id, std::string_view device_id) override;
    Result<std::vector<std::string>> list_devices(std::string_view vault_id) override;
    Result<void> upload_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name, ByteView) override;
    Result<Bytes> download_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;
    Result<void> delete_segment(
        std::string_view vault_id, std::string_view device_id, std::string_view file_name) override;

private:
    struct Entry {
        std::string name;
        uint64_t size = 0;
    };
    Result<net::HttpRequest> request(std::string method, std::string_view path) const;
    Result<std::vector<Entry>> list(std::string_view path);

    WebDavSite const m_site;
    std::shared_ptr<net::HttpClient> const m_client;
};

} // namespace vembra::sync
