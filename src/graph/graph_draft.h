#pragma once

#include "records/graph.h"
#include "records/vault_id.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::graph {

// The things that one source tells of, with what connects them, before they are written.
class GraphDraft {
public:
    struct Source {
        VaultId vault;
        int64_t first_seen_ms = 0;
        int64_t now_ms = 0;
        std::optional<std::string> artifact_id; // of a document
    };
    explicit GraphDraft(Source source)
        : m_source(std::move(source))
    {
    }

    struct Thing {
        std::string id;
        std::string name; // by which its relations are known
    };
    // One of this name and type that is there already is that one. `prefix` begins its identifier.
    Thing add(std::string_view prefix, std::string_view type, std::string_view name, std::string summary);
    Thing add(Thing, std::string_view type, std::string canonical_name, std::string summary);

    struct Relation {
        std::string_view prefix; // of its identifier
        std::string_view type; // "DEPENDS_ON"
        float weight;
    };
    void relate(Thing const& from, Relation const&, Thing const& to);

    std::vector<records::KgEntity> entities;
    std::vector<records::KgRelation> relations;

private:
    Source const m_source;
    std::map<std::pair<std::string, std::string>, std::string> m_ids; // by name in lower case, and type
};

} // namespace vembra::graph
