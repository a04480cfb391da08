#pragma once

#include "rag/rank/page_rank.h"
#include "records/vault_id.h"
#include "storage/knowledge/graph.h"

#include <memory>
#include <mutex>
#include <unordered_map>

namespace vembra::rag {

struct KnownGraph {
    storage::KgGraphStats signature; // as long as the vault's graph has this, nothing in it has changed
    std::vector<records::KgEntity> entities;
    KgGraph graph;
};

// The graphs of vaults that were asked of, so that they are read again only after a change. For all threads.
class KgGraphCache {
public:
    std::shared_ptr<KnownGraph const> find(VaultId const&, storage::KgGraphStats const&) const;
    void put(VaultId const&, std::shared_ptr<KnownGraph const>);

private:
    mutable std::mutex m_mutex;
    std::unordered_map<std::string, std::shared_ptr<KnownGraph const>> m_graphs; // by vault
};

} // namespace vembra::rag
