#pragma once

#include "net/http_client.h"
#include "sync/stores/provider.h"

#include <memory>
#include <mutex>

namespace vembra::sync {

// A drive that the user is signed in to. What Google's and Microsoft's have in common.
class CloudDriveProvider : public SyncProvider {
public:
    bool is_ready() const override;
    void set_access_token(std::optional<std::string>) override;

protected:
    // `service` is the address of its interface, `label` what people call it.
    CloudDriveProvider(std::string_view label, std::string service, std::optional<std::string> access_token,
        std::shared_ptr<net::HttpClient> client)
        : m_label(label)
        , m_service(std::move(service))
        , m_client(std::move(client))
        , m_access_token(std::move(access_token))
    {
    }

    // With the user's token, which follows no redirect.
    Result<net::HttpResponse> ask(net::HttpRequest);
    // A successful answer, or one with the status that the caller takes as well. `work` is "upload".
    Result<net::HttpResponse> taken(Result<net::HttpResponse>, std::string_view work, int also_taken = 0) const;

    struct File {
        std::string id;
        std::string name;
        std::string created_time;
        uint64_t size = 0;
    };
    struct Page {
        std::vector<File> files;
        std::string next;
    };
    Result<Page> read_page(std::string_view json, std::string_view files_key, std::string_view next_key) const;

    std::string_view const m_label;
    std::string const m_service;
    std::shared_ptr<net::HttpClient> const m_client;

private:
    mutable std::mutex m_token_mutex;
    std::optional<std::string> m_access_token;
};

} // namespace vembra::sync
