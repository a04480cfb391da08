#pragma once

#include "enterprise/spaces/mesh_store.h"
#include "records/knowledge.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What the user gives a team out of the personal vault: a copy, made for that. The item itself stays where it is.
namespace vembra::enterprise {

enum class SpaceItemKind : uint8_t { Meeting, Decision, Document };
records::EnumTexts const& texts_of(SpaceItemKind);

struct SpaceItem {
    std::string space_id;
    SpaceItemKind kind = SpaceItemKind::Document;
    std::string id; // in the personal vault
};

// All that others will read of it, and who they are.
struct PublishingPreview {
    struct Passage {
        std::optional<std::string> label; // its heading or page
        std::string text;

        static records::RecordTable const& record();
    };

    std::string space_name;
    std::string organisation;
    std::string title;
    std::optional<int64_t> noted_at_ms; // a decision or meeting
    std::vector<std::string> tags;
    std::optional<std::string> project_name;
    std::optional<std::string> address; // of a page
    std::vector<Passage> passages;
    std::optional<std::string> control_plane_url; // which can read it too, so that its search finds it
    std::string digest; // of all this

    static records::RecordTable const& record();
};
Result<PublishingPreview> preview_publishing(storage::Storage&, SpaceItem const&);

struct PublishToSpaceReceipt {
    std::string space_id;
    std::string vault_id;
    SpaceItemKind item_kind = SpaceItemKind::Document;
    std::string item_id;
    bool synced_to_control_plane = false;
    std::optional<std::string> segment_id;

    static records::RecordTable const& record();
};
struct Published {
    PublishToSpaceReceipt receipt;
    std::optional<records::DecisionOrNote> note; // as it is stored in the space, unless the item is a document
};
// `shown` is the digest of what the user has seen: anything else is refused. Publishing an item again replaces its
// copy, also when it was changed since. When this fails, the team gets nothing of it.
Result<Published> publish_item_to_space(storage::Storage&, EnterpriseMeshSyncProvider::Connect const&, SpaceItem const&,
    std::optional<std::string> const& shown = {});

// What was published from here and doesn't stand in the space any more leaves the control plane too.
Result<void> withdraw_deleted_items(
    storage::Storage&, EnterpriseMeshSyncProvider::Connect const&, std::string_view space_id);

} // namespace vembra::enterprise
