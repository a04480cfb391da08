#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "net/endpoints.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::net {
class HttpClient;
}
namespace vembra::records {
class RecordTable;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::llm {

struct SyncedModelCatalogEntry {
    std::string model_id;
    std::string kind; // "gguf": a language model; "onnx_asr", "onnx_reranker"
    std::string filename;
    std::string download_url;
    std::string sha256_hex;
    uint64_t bytes = 0;
    uint32_t min_ram_gb = 0;
    bool active = false;

    static records::RecordTable const& record();
};

struct SignedModelCatalogResponse {
    uint32_t v = 0;
    int64_t issued_at = 0;
    std::vector<SyncedModelCatalogEntry> models;
    std::optional<std::string> signature_hex;

    static records::RecordTable const& record();
};

// Newer places and digests of the model files, as the maker publishes and signs them. It is empty until the first
// refresh of a program.
class ModelCatalogue {
public:
    using Entries = std::map<std::string, SyncedModelCatalogEntry, std::less<>>;

    // Who may sign it, as hexadecimal Ed25519 keys: named by the build that is published, like the maker's sites.
    explicit ModelCatalogue(std::vector<std::string> trusted_keys = {})
        : m_trusted_keys(std::move(trusted_keys))
    {
    }

    std::optional<SyncedModelCatalogEntry> find(std::string_view model_id) const;

    // Fetches, checks, installs and stores the catalogue, and gives the number of its models. One that is older than
    // the stored one is refused. With VEMBRA_OFFLINE_VPC_MODE=1 the stored one is installed and nobody is asked.
    Result<uint64_t> refresh(
        storage::Storage&, net::HttpClient&, net::Endpoints const&, std::optional<std::string> const& base_url = {});

    Result<Entries> verify(SignedModelCatalogResponse const&, net::Endpoints const&) const;

private:
    uint64_t install(Entries);
    bool is_signed(SignedModelCatalogResponse const&, ByteView signature) const;

    std::vector<std::string> const m_trusted_keys;
    mutable std::mutex m_mutex;
    Entries m_entries;
};

} // namespace vembra::llm
