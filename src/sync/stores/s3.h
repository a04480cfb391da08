#pragma once

#include "base/secret_bytes.h"
#include "base/time.h"
#include "net/http_client.h"
#include "sync/stores/provider.h"

#include <memory>
#include <mutex>

namespace vembra::sync {

struct S3Site {
    std::string endpoint; // as the user typed it
    std::string bucket;
    std::string region = "auto";
    std::string access_key_id;
    WipedText secret_access_key {""};
};

// Any storage that speaks Amazon's protocol.
class S3SyncProvider : public SyncProvider {
public:
    // The client should ask public hosts only.
    S3SyncProvider(S3Site site, std::shared_ptr<net::HttpClient> client, Clock const& clock = system_clock())
        : m_site(std::move(site))
        , m_client(std::move(client))
        , m_clock(clock)
        , m_region(m_site.region)
    {
    }

    std::string_view name() const override { return "S3 / Cloudflare R2"; }
    records::SyncProviderKind kind() const override { return records::SyncProviderKind::S3; }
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
    struct Request {
        std::string method;
        std::string key {}; // empty asks the bucket itself
        std::string query {};
        std::string_view body {};
    };
    struct Object {
        std::string key;
        uint64_t size = 0;
    };
    struct Listing {
        std::vector<Object> objects;
        std::vector<std::string> common_prefixes;
    };
    Result<net::HttpResponse> send(Request const&);
    Result<net::HttpResponse> send_signed(Request const&, std::string const& region);
    Result<Listing> list(std::string const& prefix, std::string_view delimiter);

    S3Site const m_site;
    std::shared_ptr<net::HttpClient> const m_client;
    Clock const& m_clock;
    std::mutex m_mutex;
    std::string m_region; // the store may know better than the user
};

// The signature of one request, by version 4 of Amazon's rules.
struct S3Signature {
    std::string amz_date; // "20130524T000000Z"
    std::string payload_sha256;
    std::string authorization;
};
S3Signature sign_s3_request(S3Site const&, std::string_view region, std::string_view method, std::string_view host,
    std::string_view path, std::string_view query, std::string_view payload, int64_t now_ms);

} // namespace vembra::sync
