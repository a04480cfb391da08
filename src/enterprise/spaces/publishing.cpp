#include "enterprise/spaces/publishing.h"

#include "base/base64.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "enterprise/spaces/team_spaces.h"
#include "ingestor/passages.h"
#include "protocol/vbz.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/archive_keys.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using protocol::MeshIndexEntryDto;
using protocol::MeshSyncPushRequest;
using records::DecisionOrNote;
using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::field;
using records::RecordTable;
using records::VbzPayload;
using storage::ColumnCipher;
using storage::Connection;
using storage::Storage;

records::EnumTexts const& texts_of(SpaceItemKind)
{
    static records::EnumTexts const texts {.names = {"meeting", "decision", "document"}};
    return texts;
}

RecordTable const& PublishingPreview::record()
{
    using P = PublishingPreview;
    static RecordTable const table("PublishingPreview", "",
        {
            field(&P::space_name, "space_name"),
            field(&P::organisation, "organisation"),
            field(&P::title, "title"),
            field(&P::project_name, "project_name"),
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

// An item as the space gets it: without what would tell more of its owner than it says itself, such as where a file
// lies.
struct Copy {
    std::optional<DecisionOrNote> note;
    std::optional<DocumentArtifact> document;
    ingestor::Passages passages;
};

// A file that was left at the control plane, with the records in it.
struct PublishedFile {
    std::string name;
    std::string record_id;

    static RecordTable const& record()
    {
        using F = PublishedFile;
        static RecordTable const table(
            "PublishedFile", "", {field(&F::name, "name"), field(&F::record_id, "record_id")});
        return table;
    }
};

std::string published_setting(std::string_view space_id)
{
    return "published_to_space_" + std::string(space_id);
}

Result<std::vector<PublishedFile>> load_published(Storage& storage, std::string_view space_id)
{
    auto const stored = TRY(storage::get_setting(storage, published_setting(space_id)));
    return stored ? records::deserialize<std::vector<PublishedFile>>(*stored) : std::vector<PublishedFile>();
}

// The same item has the same name in a space each time, which tells nothing of it.
std::string id_in_space(SpaceItem const& item)
{
    constexpr size_t DIGITS = 32;
    return crypto::blake3_hex(bytes_of(item.space_id + "\n" + item.id)).substr(0, DIGITS);
}

class Publishing {
public:
    static Result<Publishing> begin(Storage&, SpaceItem const&);

    PublishingPreview preview(std::optional<ControlPlane> const&) const;
    Result<void> keep(); // in the space's vault
    Result<std::string> push(ControlPlane const&); // gives the segment's identifier
    // The control plane that keeps the space; nothing when none does.
    Result<std::optional<ControlPlane>> control_plane(EnterpriseMeshSyncProvider::Connect const&) const;
    Copy const& copy() const { return m_copy; }
    VaultId vault() const { return m_space.vault(); }
    LocalTeamSpaceRecord const& space() const { return m_space; }

private:
    Publishing(Storage& storage, SpaceItem item, LocalTeamSpaceRecord space)
        : m_storage(storage)
        , m_item(std::move(item))
        , m_space(std::move(space))
    {
    }
    Result<void> copy_decision();
    Result<void> copy_meeting();
    Result<void> copy_document();
    DecisionOrNote note(std::string_view title, std::string_view content, std::string_view category) const;
    std::string redacted(std::string_view text) const;
    Result<VbzPayload> payload() const;
    std::vector<MeshIndexEntryDto> index_entries(VbzPayload const&) const;
    Result<void> note_as_published(ControlPlane const&, std::string const& file_name);

    Storage& m_storage;
    SpaceItem m_item;
    LocalTeamSpaceRecord m_space;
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

std::string Publishing::redacted(std::string_view text) const
{
    return rules::redact_own_text(text, keeps_personal_data_strictly(m_space.compliance_mode));
}

DecisionOrNote Publishing::note(std::string_view title, std::string_view content, std::string_view category) const
{
    DecisionOrNote note;
    note.id = id_in_space(m_item);
    note.vault_id = vault().text();
    note.title = redacted(title);
    note.content = redacted(content);
    note.category = category;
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
    DecisionOrNote copy = note(decision->title, decision->content, decision->category);
    copy.project_name = decision->project_name;
    copy.tags_json = redacted(decision->tags_json);
    copy.created_at = decision->created_at;
    m_copy.note = std::move(copy);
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
    DecisionOrNote copy = note(detail->meeting.title, detail->meeting.blended_summary_md, "meeting");
    copy.project_name = detail->project_name;
    copy.created_at = detail->meeting.started_at_ms;
    m_copy.note = std::move(copy);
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
    copy.artifact_id = document->artifact_id;
    copy.vault_id = vault().text();
    copy.source_kind = document->source_kind;
    copy.title = redacted(document->title);
    // Nothing goes along that the preview doesn't show: a file's name may say more than its title, and so may what
    // follows a page's path.
    std::string const& place = document->file_path_or_url;
    copy.file_path_or_url = place.starts_with("https://")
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
            .strict = keeps_personal_data_strictly(m_space.compliance_mode),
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

PublishingPreview Publishing::preview(std::optional<ControlPlane> const& control_plane) const
{
    PublishingPreview preview {.space_name = m_space.display_name, .organisation = m_space.tenant_id};
    if (control_plane)
        preview.control_plane_url = control_plane->url();
    if (m_copy.note) {
        preview.title = m_copy.note->title;
        preview.project_name = m_copy.note->project_name;
        preview.passages = {m_copy.note->content};
    } else {
        preview.title = m_copy.document->title;
        preview.project_name = m_copy.document->project_name;
        for (DocumentChunkV2 const& passage : m_copy.passages.chunks)
            preview.passages.push_back(passage.raw_text);
    }
    preview.digest = crypto::blake3_hex(bytes_of(records::serialize(preview)));
    return preview;
}

Result<void> Publishing::keep()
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

// As it is stored, with the stamps of its rows.
Result<VbzPayload> Publishing::payload() const
{
    VbzPayload payload;
    TRY(m_storage.read(vault(), [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        if (m_copy.note) {
            payload.decisions_and_notes = TRY(storage::load_by_ids<DecisionOrNote>(db, cipher, {m_copy.note->id}));
            return {};
        }
        payload.document_artifacts =
            TRY(storage::load_by_ids<DocumentArtifact>(db, cipher, {m_copy.document->artifact_id}));
        payload.document_chunks =
            TRY(storage::load_chunk_window(db, cipher, m_copy.document->artifact_id, 0, INT64_MAX));
        return {};
    }));
    storage::sync::HlcRange range;
    auto const widen = [&](auto const& all) {
        for (auto const& one : all)
            range.widen(storage::cursor_of(one).stamp);
    };
    widen(payload.decisions_and_notes);
    widen(payload.document_artifacts);
    widen(payload.document_chunks);
    if (!range.last)
        return fail(ErrorCode::NotFound, "What was to be published has been deleted meanwhile");
    records::SessionDictionary dictionary;
    payload.sessions = records::encode_columnar_sessions({}, dictionary);
    payload.dictionary = dictionary.texts();
    payload.vault_id = vault().text();
    payload.origin_device_id = m_storage.hlc().device_id();
    payload.start_hlc = *range.first;
    payload.end_hlc = *range.last;
    payload.created_at_ms = m_storage.clock().now_ms();
    return payload;
}

std::vector<MeshIndexEntryDto> Publishing::index_entries(VbzPayload const& payload) const
{
    std::vector<MeshIndexEntryDto> entries;
    for (DecisionOrNote const& note : payload.decisions_and_notes)
        entries.push_back({.external_id = note.id,
            .source_kind = note.category,
            .title = note.title,
            .snippet = note.content,
            .project_name = note.project_name,
            .hlc_timestamp = note.updated_at_hlc.value_or(payload.end_hlc),
            .updated_at_ms = note.updated_at});
    for (size_t i = 0; i < m_copy.passages.chunks.size(); ++i)
        entries.push_back({.external_id = m_copy.passages.chunks[i].chunk_id,
            .source_kind = std::string(name_of(m_copy.document->source_kind)),
            .title = m_copy.document->title,
            .locator_label = m_copy.passages.legacy_chunks[i].locator_label,
            .snippet = m_copy.passages.chunks[i].raw_text,
            .project_name = m_copy.document->project_name,
            .hlc_timestamp = payload.end_hlc,
            .updated_at_ms = m_copy.document->first_seen_ms});
    return entries;
}

Result<std::string> Publishing::push(ControlPlane const& control_plane)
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
        .index_entries = index_entries(payload),
    };
    auto const answer = TRY(control_plane.ask<protocol::MeshSyncPushResponse>(
        operation::PUSH, {.body = records::serialize(push), .device = push.origin_device_id}));
    TRY(note_as_published(control_plane, push.file_name));
    return answer.segment_id;
}

// A copy from before is replaced.
Result<void> Publishing::note_as_published(ControlPlane const& control_plane, std::string const& file_name)
{
    std::string const record_id = m_copy.note ? m_copy.note->id : m_copy.document->artifact_id;
    std::vector<PublishedFile> files = TRY(load_published(m_storage, m_space.space_id));
    std::erase_if(files, [&](PublishedFile const& file) {
        return file.name == file_name
            || (file.record_id == record_id && delete_segment(control_plane, m_space.space_id, file.name));
    });
    files.push_back({file_name, record_id});
    return storage::set_setting(m_storage, published_setting(m_space.space_id), records::serialize(files));
}

} // namespace

Result<PublishingPreview> preview_publishing(
    Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect, SpaceItem const& item)
{
    Publishing const publishing = TRY(Publishing::begin(storage, item));
    return publishing.preview(TRY(publishing.control_plane(connect)));
}

Result<Published> publish_item_to_space(Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect,
    SpaceItem const& item, std::optional<std::string> const& shown)
{
    Publishing publishing = TRY(Publishing::begin(storage, item));
    auto const control_plane = TRY(publishing.control_plane(connect));
    if (shown && *shown != publishing.preview(control_plane).digest)
        return fail(ErrorCode::Invalid, "This has changed since it was shown. Look at it once more.");
    storage::note_audit_event(storage, VaultId::personal(), "PUBLISHED_TO_SPACE",
        fmt::format("Published {} '{}' to team space '{}'", records::enum_column(texts_of(item.kind), int(item.kind)),
            item.id, publishing.space().display_name));
    TRY(publishing.keep());
    Published published {.receipt = {.space_id = publishing.space().space_id,
                             .vault_id = publishing.vault().text(),
                             .item_kind = item.kind,
                             .item_id = item.id},
        .note = publishing.copy().note};
    if (control_plane) {
        published.receipt.segment_id = TRY(publishing.push(*control_plane));
        published.receipt.synced_to_control_plane = true;
    }
    return published;
}

Result<void> withdraw_deleted_items(
    Storage& storage, EnterpriseMeshSyncProvider::Connect const& connect, std::string_view space_id)
{
    std::vector<PublishedFile> files = TRY(load_published(storage, space_id));
    std::vector<PublishedFile> deleted;
    TRY(storage.read(VaultId("space:" + std::string(space_id)), [&](Connection& db) -> Result<void> {
        for (PublishedFile const& file : files) {
            if (!TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM decisions_and_notes WHERE id = ?1) "
                                  "OR EXISTS(SELECT 1 FROM document_artifacts WHERE artifact_id = ?1)",
                    file.record_id)))
                deleted.push_back(file);
        }
        return {};
    }));
    if (deleted.empty())
        return {};
    ControlPlane const control_plane = TRY(connect());
    for (PublishedFile const& file : deleted) {
        TRY(delete_segment(control_plane, space_id, file.name));
        std::erase_if(files, [&](PublishedFile const& one) { return one.name == file.name; });
    }
    return storage::set_setting(storage, published_setting(space_id), records::serialize(files));
}

} // namespace vembra::enterprise
