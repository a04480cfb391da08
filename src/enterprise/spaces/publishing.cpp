#include "enterprise/spaces/publishing.h"

#include "base/base64.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "enterprise/spaces/team_spaces.h"
#include "ingestor/document_file.h"
#include "ingestor/passages.h"
#include "protocol/vbz.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>
#include <mutex>
#include <set>

namespace vembra::enterprise {

using protocol::MeshIndexEntryDto;
using protocol::MeshSyncPushRequest;
using records::DecisionOrNote;
using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::field;
using records::RecordTable;
using records::SyncTombstoneRecord;
using records::VbzPayload;
using storage::ColumnCipher;
using storage::Connection;
using storage::Storage;

records::EnumTexts const& texts_of(SpaceItemKind)
{
    static records::EnumTexts const texts {.names = {"meeting", "decision", "document"}};
    return texts;
}

RecordTable const& PublishingPreview::Passage::record()
{
    static RecordTable const table(
        "PublishingPassage", "", {field(&Passage::label, "label"), field(&Passage::text, "text")});
    return table;
}

RecordTable const& PublishingPreview::record()
{
    using P = PublishingPreview;
    static RecordTable const table("PublishingPreview", "",
        {
            field(&P::space_name, "space_name"),
            field(&P::organisation, "organisation"),
            field(&P::title, "title"),
            field(&P::noted_at_ms, "noted_at_ms"),
            field(&P::tags, "tags"),
            field(&P::project_name, "project_name"),
            field(&P::address, "address"),
            field(&P::passages, "passages"),
            field(&P::control_plane_url, "control_plane_url"),
            field(&P::digest, "digest"),
        });
    return table;
}

RecordTable const& PublishToSpaceReceipt::record()
{
    using R = PublishToSpaceReceipt;
    static RecordTable const table("PublishToSpaceReceipt", "",
        {
            field(&R::space_id, "space_id"),
            field(&R::vault_id, "vault_id"),
            field(&R::item_kind, "item_kind"),
            field(&R::item_id, "item_id"),
            field(&R::synced_to_control_plane, "synced_to_control_plane"),
            field(&R::segment_id, "segment_id"),
        });
    return table;
}

namespace {

// Publishing and taking back go by the same list of files.
std::mutex s_one_at_a_time;

// An item as the space gets it: without what would tell more of its owner than it says itself, such as where a file
// lies.
struct Copy {
    std::optional<DecisionOrNote> note;
    std::optional<DocumentArtifact> document;
    ingestor::Passages passages;
};

// A file that was left at the control plane, with the record in it.
struct PublishedFile {
    std::string name;
    std::string record_id; // empty until the record stands in the space, and when a later file has it

    static RecordTable const& record()
    {
        using F = PublishedFile;
        static RecordTable const table(
            "PublishedFile", "", {field(&F::name, "name"), field(&F::record_id, "record_id")});
        return table;
    }
};
using PublishedFiles = std::vector<PublishedFile>;

bool is_page(std::string_view place)
{
    return place.starts_with("https://");
}

std::string published_setting(std::string_view space_id)
{
    return "published_to_space_" + std::string(space_id);
}

Result<PublishedFiles> load_published(Connection& system, std::string_view space_id)
{
    auto const stored = TRY(storage::get_setting(system, published_setting(space_id)));
    return stored ? records::deserialize<PublishedFiles>(*stored) : PublishedFiles();
}

template <typename Change>
Result<void> change_published(Storage& storage, std::string_view space_id, Change const& change)
{
    return storage.write_system([&](Connection& system) -> Result<void> {
        PublishedFiles files = TRY(load_published(system, space_id));
        change(files);
        return storage::set_setting(system, published_setting(space_id), records::serialize(files));
    });
}

Result<bool> stands_in_space(Connection& db, std::string_view record_id)
{
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM decisions_and_notes WHERE id = ?1) "
                        "OR EXISTS(SELECT 1 FROM document_artifacts WHERE artifact_id = ?1)",
        record_id);
}

Result<void> withdraw(Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect, std::string_view space_id)
{
    PublishedFiles files =
        TRY(storage.read_system([&](Connection& system) { return load_published(system, space_id); }));
    TRY(storage.read(VaultId("space:" + std::string(space_id)), [&](Connection& db) -> Result<void> {
        for (PublishedFile& file : files) {
            if (TRY(stands_in_space(db, file.record_id)))
                file.name.clear();
        }
        return {};
    }));
    std::erase_if(files, [](PublishedFile const& file) { return file.name.empty(); });
    if (files.empty())
        return {};
    ControlPlane const control_plane = TRY(connect());
    for (PublishedFile const& gone : files) {
        TRY(delete_segment(control_plane, space_id, gone.name));
        TRY(change_published(storage, space_id, [&](PublishedFiles& known) {
            std::erase_if(known, [&](PublishedFile const& file) { return file.name == gone.name; });
        }));
    }
    return {};
}

class Publishing {
public:
    static Result<Publishing> begin(Storage&, SpaceItem const&);

    PublishingPreview preview() const;
    // The control plane that keeps the space; nothing when none can be asked.
    Result<std::optional<ControlPlane>> control_plane(EnterpriseMeshSyncProvider::Connect const&) const;
    Result<void> keep() const; // in the space's vault, from where the rounds bring it to the others
    // The same, and at once, with what the organisation's search needs. Gives the segment's identifier.
    Result<std::string> give(ControlPlane const&) const;
    Copy const& copy() const { return m_copy; }
    VaultId vault() const { return m_space.vault(); }
    LocalTeamSpaceRecord const& space() const { return m_space; }

private:
    Publishing(Storage& storage, SpaceItem item, LocalTeamSpaceRecord space)
        : m_storage(storage)
        , m_item(std::move(item))
        , m_space(std::move(space))
        , m_strict(keeps_personal_data_strictly(storage::vault_profile_in_force(storage, vault()).compliance_mode))
    {
    }
    Result<void> copy_decision();
    Result<void> copy_meeting();
    Result<void> copy_document();
    Result<std::string> id_in_space(std::string_view source) const;
    Result<DecisionOrNote> note(std::string_view title, std::string_view content, std::string_view category,
        std::vector<std::string> tags = {}) const;
    std::string redacted(std::string_view text) const { return rules::redact_own_text(text, m_strict); }
    std::string const& record_id() const { return m_copy.note ? m_copy.note->id : m_copy.document->artifact_id; }
    Result<std::vector<SyncTombstoneRecord>> replaced_passages(std::string const& stamp) const;
    Result<VbzPayload> payload() const;
    std::vector<MeshIndexEntryDto> index_entries(std::string const& stamp) const;
    Result<void> take_back(ControlPlane const&) const;

    Storage& m_storage;
    SpaceItem m_item;
    LocalTeamSpaceRecord m_space;
    bool m_strict; // with personal data
    Copy m_copy;
};

Result<Publishing> Publishing::begin(Storage& storage, SpaceItem const& item)
{
    auto space = TRY(get_team_space(storage, item.space_id));
    if (!space)
        return fail(ErrorCode::NotFound, fmt::format("Team Space '{}' is not provisioned locally", item.space_id));
    if (space->role == SpaceRole::Viewer)
        return fail(
            ErrorCode::Invalid, fmt::format("Access denied: role 'viewer' in Space '{}' is read-only", item.space_id));
    auto const organisation = TRY(storage.read_system(
        [&](Connection& system) { return storage::load_enterprise_state_of(system, space->vault()); }));
    if (organisation.zero_disk())
        return fail(ErrorCode::Invalid, "ZeroDiskByod policy active: local corporate SQLite staging is disabled");
    Publishing publishing(storage, item, std::move(*space));
    switch (item.kind) {
    case SpaceItemKind::Decision:
        TRY(publishing.copy_decision());
        break;
    case SpaceItemKind::Meeting:
        TRY(publishing.copy_meeting());
        break;
    case SpaceItemKind::Document:
        TRY(publishing.copy_document());
        break;
    }
    return publishing;
}

// What comes from one place has the same name in a space each time, on all of the user's computers, and nobody else can
// tell by the name what it is.
Result<std::string> Publishing::id_in_space(std::string_view source) const
{
    constexpr size_t DIGITS = 32;
    std::vector<std::string> names;
    for (SecretBytes const& key : TRY(storage::archive_keys(m_storage, VaultId::personal()))) {
        SecretBytes const naming = crypto::derive_key(crypto::labels::NAME_IN_SPACE, key.view());
        names.push_back(hex_encode(
            crypto::Blake3::keyed(naming.view()).update(fmt::format("{}\n{}", m_space.space_id, source)).finish())
                            .substr(0, DIGITS));
    }
    // It may have got its name before this computer took over another one's key.
    return m_storage.read(vault(), [&](Connection& db) -> Result<std::string> {
        for (std::string const& name : names) {
            if (TRY(stands_in_space(db, name)))
                return name;
        }
        return names.front();
    });
}

Result<DecisionOrNote> Publishing::note(
    std::string_view title, std::string_view content, std::string_view category, std::vector<std::string> tags) const
{
    for (std::string& tag : tags)
        tag = redacted(tag);
    DecisionOrNote note =
        storage::new_decision_or_note(vault().text(), std::nullopt, redacted(title), redacted(content), category, tags);
    note.id = TRY(id_in_space(m_item.id));
    note.updated_at = m_storage.clock().now_ms();
    return note;
}

Result<void> Publishing::copy_decision()
{
    auto const decision = TRY(m_storage.read(VaultId::personal(), [&](Connection& db, ColumnCipher const& cipher) {
        return storage::load_first<DecisionOrNote>(db, &cipher, "WHERE vault_id = 'personal' AND id = ?1", m_item.id);
    }));
    if (!decision)
        return fail(ErrorCode::NotFound, fmt::format("Decision '{}' not found in personal vault", m_item.id));
    auto tags = records::deserialize<std::vector<std::string>>(decision->tags_json);
    m_copy.note = TRY(note(decision->title, decision->content, decision->category == "decision" ? "decision" : "note",
        std::move(tags).value_or(std::vector<std::string>())));
    m_copy.note->project_name = decision->project_name;
    m_copy.note->created_at = decision->created_at;
    return {};
}

// What was said stays with those who were there.
Result<void> Publishing::copy_meeting()
{
    auto const detail = TRY(storage::read_meeting_detail(m_storage, VaultId::personal(), m_item.id));
    if (!detail)
        return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", m_item.id));
    if (text::trim(detail->meeting.blended_summary_md).empty())
        return fail(ErrorCode::Invalid, fmt::format("Meeting '{}' has no notes yet", m_item.id));
    m_copy.note = TRY(note(detail->meeting.title, detail->meeting.blended_summary_md, "meeting"));
    m_copy.note->project_name = detail->project_name;
    m_copy.note->created_at = detail->meeting.started_at_ms;
    return {};
}

Result<void> Publishing::copy_document()
{
    auto document = TRY(storage::find_artifact_in_vaults(m_storage, m_item.id));
    if (!document)
        return fail(ErrorCode::NotFound,
            fmt::format(
                "Document '{}' not found in personal vault and cannot be published from personal vault", m_item.id));
    if (!VaultId(document->vault_id).is_personal())
        return fail(ErrorCode::Invalid,
            fmt::format("Document '{}' belongs to vault '{}' and cannot be published from personal vault", m_item.id,
                document->vault_id));
    auto const passages = TRY(m_storage.read(VaultId::personal(), [&](Connection& db, ColumnCipher const& cipher) {
        return storage::load_chunk_window(db, cipher, m_item.id, 0, INT64_MAX);
    }));
    ingestor::Sections sections;
    for (DocumentChunkV2 const& passage : passages)
        sections.push_back({.heading = passage.section_heading,
            .text = passage.raw_text,
            .page = passage.page_number,
            .index = passage.chunk_index});

    DocumentArtifact copy;
    // Files are known by what they say: one that was edited is another document in the personal vault, at the same
    // place. Of a page there may be several clips.
    std::string const& place = document->file_path_or_url;
    bool const is_file = m_item.id == ingestor::document_id(document->content_blake3);
    copy.artifact_id = TRY(id_in_space(is_file ? place : m_item.id));
    copy.vault_id = vault().text();
    copy.source_kind = document->source_kind;
    copy.title = redacted(document->title);
    // A file's name may say more than its title, and so may what follows a page's path.
    copy.file_path_or_url = is_page(place)
        ? redacted(place.substr(0, place.find_first_of("?#")))
        : fmt::format("enterprise://space/{}/{}", m_space.space_id, copy.artifact_id);
    copy.project_name = document->project_name;
    copy.first_seen_ms = copy.last_accessed_ms = m_storage.clock().now_ms();
    copy.origin_device_id = m_storage.hlc().device_id();
    m_copy.passages = ingestor::make_passages(sections,
        {.artifact_id = copy.artifact_id,
            .vault = vault(),
            .title = copy.title,
            .project_name = copy.project_name,
            .source = copy.title,
            .now_ms = copy.first_seen_ms,
            .strict = m_strict,
            .is_own = true});
    copy.chunk_count = uint32_t(m_copy.passages.chunks.size());
    // Of what is given, not of the file: a short secret that was taken out could be guessed by the file's digest.
    crypto::Blake3 digest;
    for (DocumentChunkV2 const& passage : m_copy.passages.chunks) {
        digest.update(passage.raw_text);
        copy.byte_len += passage.raw_text.size();
    }
    copy.content_blake3 = hex_encode(digest.finish());
    m_copy.document = std::move(copy);
    return {};
}

PublishingPreview Publishing::preview() const
{
    PublishingPreview preview {.space_name = m_space.display_name,
        .organisation = m_space.tenant_id,
        .control_plane_url = m_space.control_plane_url};
    if (m_copy.note) {
        preview.title = m_copy.note->title;
        preview.noted_at_ms = m_copy.note->created_at;
        preview.tags = records::deserialize<std::vector<std::string>>(m_copy.note->tags_json).value();
        preview.project_name = m_copy.note->project_name;
        preview.passages = {{.text = m_copy.note->content}};
    } else {
        preview.title = m_copy.document->title;
        preview.project_name = m_copy.document->project_name;
        if (is_page(m_copy.document->file_path_or_url))
            preview.address = m_copy.document->file_path_or_url;
        for (records::LegacyDocumentChunk const& passage : m_copy.passages.legacy_chunks)
            preview.passages.push_back({passage.locator_label, passage.text_content});
    }
    preview.digest = crypto::blake3_hex(bytes_of(records::serialize(preview)));
    return preview;
}

Result<void> Publishing::keep() const
{
    if (m_copy.note)
        return storage::save_decision_or_note(m_storage, *m_copy.note);
    return storage::save_document(m_storage, *m_copy.document, m_copy.passages.chunks, m_copy.passages.legacy_chunks);
}

Result<std::optional<ControlPlane>> Publishing::control_plane(EnterpriseMeshSyncProvider::Connect const& connect) const
{
    if (!m_space.control_plane_url)
        return std::optional<ControlPlane>();
    auto plane = connect();
    if (!plane && plane.error().code != ErrorCode::NotFound && plane.error().code != ErrorCode::Invalid)
        return fail(plane.error());
    return plane && plane->url() == *m_space.control_plane_url ? std::optional(std::move(*plane)) : std::nullopt;
}

// Of the text that the document had when it was published before.
Result<std::vector<SyncTombstoneRecord>> Publishing::replaced_passages(std::string const& stamp) const
{
    std::set<std::string_view> kept;
    for (DocumentChunkV2 const& passage : m_copy.passages.chunks)
        kept.insert(passage.chunk_id);
    std::string const kind(name_of(storage::RecordKind::Passage));
    std::vector<SyncTombstoneRecord> replaced;
    TRY(m_storage.read(vault(), [&](Connection& db) {
        return db.each(
            "SELECT chunk_id FROM document_chunks_v2 WHERE artifact_id = ?1",
            [&](storage::Row const& row) {
                std::string const id(row.text(0));
                if (!kept.contains(id))
                    replaced.push_back({id + ":" + kind, vault().text(), m_storage.hlc().device_id(), stamp, kind, id,
                        m_storage.clock().now_ms()});
            },
            record_id());
    }));
    return replaced;
}

Result<VbzPayload> Publishing::payload() const
{
    std::string const stamp = m_storage.hlc().now();
    VbzPayload payload {.vault_id = vault().text(),
        .origin_device_id = m_storage.hlc().device_id(),
        .start_hlc = stamp,
        .end_hlc = stamp,
        .created_at_ms = m_storage.clock().now_ms()};
    if (m_copy.note) {
        payload.decisions_and_notes = {*m_copy.note};
        payload.decisions_and_notes.front().updated_at_hlc = stamp;
    } else {
        payload.document_artifacts = {*m_copy.document};
        payload.document_artifacts.front().hlc_timestamp = stamp;
        payload.document_chunks = m_copy.passages.chunks;
        for (DocumentChunkV2& passage : payload.document_chunks)
            passage.hlc_timestamp = stamp;
        payload.tombstones = TRY(replaced_passages(stamp));
    }
    records::SessionDictionary dictionary;
    payload.sessions = records::encode_columnar_sessions({}, dictionary);
    payload.dictionary = dictionary.texts();
    return payload;
}

std::vector<MeshIndexEntryDto> Publishing::index_entries(std::string const& stamp) const
{
    if (DecisionOrNote const* const note = m_copy.note ? &*m_copy.note : nullptr)
        return {{.external_id = note->id,
            .source_kind = note->category,
            .title = note->title,
            .snippet = note->content,
            .project_name = note->project_name,
            .hlc_timestamp = stamp,
            .updated_at_ms = note->updated_at}};
    std::vector<MeshIndexEntryDto> entries;
    for (records::LegacyDocumentChunk const& passage : m_copy.passages.legacy_chunks)
        entries.push_back({.external_id = passage.chunk_id,
            .source_kind = std::string(name_of(m_copy.document->source_kind)),
            .title = m_copy.document->title,
            .locator_label = passage.locator_label,
            .snippet = passage.text_content,
            .project_name = m_copy.document->project_name,
            .hlc_timestamp = stamp,
            .updated_at_ms = m_copy.document->first_seen_ms});
    return entries;
}

Result<std::string> Publishing::give(ControlPlane const& control_plane) const
{
    constexpr int ZSTD_LEVEL = 7;
    VbzPayload const payload = TRY(this->payload());
    auto const keys = TRY(storage::archive_keys(m_storage, vault()));
    auto const bundle = TRY(protocol::vbz::encode_bundle(payload, keys.front(), ZSTD_LEVEL));
    MeshSyncPushRequest const push {
        .space_id = m_space.space_id,
        .origin_device_id = payload.origin_device_id,
        .file_name = fmt::format("seg_{}.vbz", text::replace_all(payload.end_hlc, ":", "_")),
        .start_hlc = payload.start_hlc,
        .end_hlc = payload.end_hlc,
        .vbz_base64 = base64_encode(bundle.archive),
        .index_entries = index_entries(payload.end_hlc),
    };
    // Noted before it leaves: should anything fail from here on, it is taken back.
    TRY(change_published(m_storage, m_space.space_id, [&](PublishedFiles& files) {
        files.push_back({push.file_name, ""});
    }));
    auto const answer = control_plane.ask<protocol::MeshSyncPushResponse>(
        operation::PUSH, {.body = records::serialize(push), .device = push.origin_device_id});
    // It isn't in the space before it has arrived: the next round would bring it to the team all the same.
    auto const kept = answer ? keep() : Result<void>(fail(answer.error()));
    if (!kept) {
        auto const taken = take_back(control_plane);
        if (taken)
            return fail(kept.error());
        log::warn("team_spaces", "What wasn't published may lie at the control plane until the next round: {}",
            taken.error().message);
        return fail(kept.error().code,
            kept.error().message + ". Should it have arrived all the same, it is taken back with the next round.");
    }
    auto const noted = change_published(m_storage, m_space.space_id, [&](PublishedFiles& files) {
        for (PublishedFile& file : files) {
            if (file.name == push.file_name)
                file.record_id = record_id();
            else if (file.record_id == record_id())
                file.record_id.clear();
        }
    });
    auto const replaced = noted ? withdraw(
                              m_storage, [&] { return Result<ControlPlane>(control_plane); }, m_space.space_id)
                                : noted;
    if (!replaced)
        log::warn(
            "team_spaces", "An earlier copy can still be found at the control plane: {}", replaced.error().message);
    return answer->segment_id;
}

Result<void> Publishing::take_back(ControlPlane const& control_plane) const
{
    auto taken = withdraw(
        m_storage, [&] { return Result<ControlPlane>(control_plane); }, m_space.space_id);
    if (taken)
        return taken;
    // Nobody can say whether it has arrived. Whoever gets it until then loses it again with the next round.
    TRY(m_storage.write(vault(), [&](Connection& db) -> Result<void> {
        if (TRY(stands_in_space(db, record_id()))) // as it was published before
            return {};
        auto const kind = m_copy.note ? storage::RecordKind::Decision : storage::RecordKind::Document;
        return storage::write_tombstone(db, vault(), name_of(kind), record_id(),
            TRY(storage::deletion_now(m_storage, db, "It could not be published")));
    }));
    return taken;
}

} // namespace

Result<PublishingPreview> preview_publishing(Storage& storage, SpaceItem const& item)
{
    return TRY(Publishing::begin(storage, item)).preview();
}

Result<Published> publish_item_to_space(Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect,
    SpaceItem const& item, std::optional<std::string> const& shown)
{
    std::scoped_lock const lock(s_one_at_a_time);
    Publishing const publishing = TRY(Publishing::begin(storage, item));
    if (shown && *shown != publishing.preview().digest)
        return fail(ErrorCode::Invalid, "This has changed since it was shown. Look at it once more.");
    auto const control_plane = TRY(publishing.control_plane(connect));
    Published published {.receipt = {.space_id = publishing.space().space_id,
                             .vault_id = publishing.vault().text(),
                             .item_kind = item.kind,
                             .item_id = item.id},
        .note = publishing.copy().note};
    Result<void> done;
    if (control_plane) {
        auto segment = publishing.give(*control_plane);
        published.receipt.synced_to_control_plane = segment.has_value();
        if (segment)
            published.receipt.segment_id = std::move(*segment);
        else
            done = fail(segment.error());
    } else {
        done = publishing.keep();
    }
    storage::note_audit_event(storage, VaultId::personal(), "PUBLISHED_TO_SPACE",
        fmt::format("{} {} '{}' to team space '{}'", done ? "Published" : "Failed to publish",
            records::enum_column(texts_of(item.kind), int(item.kind)), item.id, publishing.space().display_name));
    if (!done)
        return fail(done.error());
    return published;
}

Result<void> withdraw_deleted_items(
    Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect, std::string_view space_id)
{
    std::scoped_lock const lock(s_one_at_a_time);
    return withdraw(storage, connect, space_id);
}

} // namespace vembra::enterprise
