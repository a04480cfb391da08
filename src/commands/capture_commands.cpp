#include "commands/capture_commands.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/secret_bytes.h"
#include "base/text.h"
#include "collector/open_documents.h"
#include "commands/registry.h"
#include "connectors/connectors.h"
#include "daemon/capture/capture_source.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "ingestor/ocr.h"
#include "platform/processes.h"
#include "records/compliance_mode.h"
#include "resolver/git.h"
#include "rules/personal_data.h"
#include "rules/web_address.h"
#include "storage/activity/projects.h"
#include "storage/knowledge/decisions.h"
#include "storage/vaults/vault_profiles.h"

#include <filesystem>
#include <fmt/format.h>

namespace vembra::commands {

using daemon::CaptureKind;
using enterprise::router::VaultRouterConfig;
using records::field;
using records::RecordTable;

// What the page says of the window that something was taken from. What can be seen of that window goes before it.
struct ClaimedSource {
    std::string app_name;
    std::string window_title;
    std::optional<std::string> url;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_remote;
    std::optional<uint32_t> process_id;
};

template <typename Request> static std::vector<records::Field> source_fields()
{
    using R = Request;
    return {field(&R::app_name, "source_app_name"), field(&R::window_title, "source_window_title"),
        field(&R::url, "source_url").or_default(), field(&R::workspace_path, "workspace_path").or_default(),
        field(&R::git_remote, "git_remote").or_default(), field(&R::process_id, "source_process_id").or_default(),
        field(&R::target_vault_id, "target_vault_id")};
}
struct OcrSnipRequest : ClaimedSource {
    std::string target_vault_id;
    Bytes image_bytes;
    bool pin_image = false;

    static RecordTable const& record()
    {
        static RecordTable const table = [] {
            auto fields = source_fields<OcrSnipRequest>();
            fields.push_back(field(&OcrSnipRequest::image_bytes, "image_bytes"));
            fields.push_back(field(&OcrSnipRequest::pin_image, "pin_image").or_default());
            return RecordTable("OcrSnipRequest", "", std::move(fields));
        }();
        return table;
    }
};
struct SmartClipboardRequest : ClaimedSource {
    std::string target_vault_id;
    std::string text;

    static RecordTable const& record()
    {
        static RecordTable const table = [] {
            auto fields = source_fields<SmartClipboardRequest>();
            fields.push_back(field(&SmartClipboardRequest::text, "text"));
            return RecordTable("SmartClipboardRequest", "", std::move(fields));
        }();
        return table;
    }
};

// Where something that the user cut out or copied came from, and where it went.
struct CapturedSnipProvenance {
    std::string capture_id;
    std::string kind;
    std::string source_app_name;
    std::string source_window_title;
    std::optional<std::string> source_url_host;
    std::optional<uint32_t> source_process_id;
    std::string source_window_vault;
    std::string target_vault_id;
    bool dlp_blocked_cross_vault = false;
    std::string extracted_text;
    bool raw_image_retained = false;
    int64_t captured_at_ms = 0;

    static RecordTable const& record()
    {
        using P = CapturedSnipProvenance;
        static RecordTable const table("CapturedSnipProvenance", "",
            {field(&P::capture_id, "capture_id"), field(&P::kind, "kind"),
                field(&P::source_app_name, "source_app_name"), field(&P::source_window_title, "source_window_title"),
                field(&P::source_url_host, "source_url_host"), field(&P::source_process_id, "source_process_id"),
                field(&P::source_window_vault, "source_window_vault"), field(&P::target_vault_id, "target_vault_id"),
                field(&P::dlp_blocked_cross_vault, "dlp_blocked_cross_vault"),
                field(&P::extracted_text, "extracted_text"), field(&P::raw_image_retained, "raw_image_retained"),
                field(&P::captured_at_ms, "captured_at_ms")});
        return table;
    }
};
struct SnipCaptureResult {
    CapturedSnipProvenance provenance;
    std::string persisted_record_id;

    static RecordTable const& record()
    {
        static RecordTable const table("SnipCaptureResult", "",
            {field(&SnipCaptureResult::provenance, "provenance"),
                field(&SnipCaptureResult::persisted_record_id, "persisted_record_id")});
        return table;
    }
};

struct GitRepoContext {
    std::string repo_root;
    std::string project_name;
    std::optional<std::string> branch_name;
    std::optional<std::string> head_commit_short;
    std::optional<std::string> git_remote;
    std::optional<std::string> staged_commit_message;
    std::vector<std::string> staged_files;
    std::optional<std::string> last_commit_message;
    bool is_detached_head = false;

    static RecordTable const& record()
    {
        using C = GitRepoContext;
        static RecordTable const table("GitRepoContext", "",
            {field(&C::repo_root, "repo_root"), field(&C::project_name, "project_name"),
                field(&C::branch_name, "branch_name"), field(&C::head_commit_short, "head_commit_short"),
                field(&C::git_remote, "git_remote"), field(&C::staged_commit_message, "staged_commit_message"),
                field(&C::staged_files, "staged_files"), field(&C::last_commit_message, "last_commit_message"),
                field(&C::is_detached_head, "is_detached_head")});
        return table;
    }
};

namespace {
struct KindOfCapture {
    CaptureKind kind;
    std::string_view name;
    std::string_view id_prefix;
    std::string_view title_prefix;
    std::string_view tag;
    std::string_view failure;
};
constexpr KindOfCapture SNIP {
    CaptureKind::OcrSnip, "ocr_snip", "snip-", "OCR Snip: ", "ocr_snip", "Failed to persist OCR snip: "};
constexpr KindOfCapture CLIPBOARD {CaptureKind::SmartClipboard, "smart_clipboard", "clip-", "Clipboard: ", "clipboard",
    "Failed to persist clipboard capture: "};

// Whether the window was seen. What was seen of it replaces what is claimed.
bool verify(daemon::DaemonRuntimeState& daemon, ClaimedSource& source)
{
    auto const collector = collector::ActivityCollector::create();
    auto const seen = daemon::classify_foreground_exe(daemon, *collector);
    if (!seen)
        return false;
    source.app_name = seen->sample.app_name;
    source.window_title = seen->sample.title;
    source.process_id = seen->sample.pid;
    source.url = seen->page_address;
    if (seen->workspace_path) {
        source.workspace_path = seen->workspace_path;
        auto const repository = resolver::git::inspect_repository(daemon.resolver_caches(), *seen->workspace_path);
        if (repository && repository->remote_url)
            source.git_remote = repository->remote_url;
    }
    return true;
}

// A window that nobody saw may be one of the organisation: then nothing of it becomes personal.
bool is_under_strict_policy(VaultRouterConfig const& router)
{
    return !text::trim(router.tenant_id).empty()
        && (router.block_cross_vault_clipboard_and_ocr
            || is_one_of(router.compliance_mode, {"HipaaStrict", "Soc2Strict", "Soc2Audit", "GdprStrict"}));
}

Result<SnipCaptureResult> capture(daemon::DaemonRuntimeState& daemon, KindOfCapture const& kind, ClaimedSource source,
    std::string_view target_vault, std::function<Result<std::string>()> const& read_text)
{
    storage::Storage& storage = daemon.storage();
    auto const organisations = TRY(VaultRouterConfig::load_all(storage, daemon.clock()));
    VaultId const target(text::equals_ignoring_ascii_case(text::trim(target_vault), "personal") ? "" : target_vault);
    if (!verify(daemon, source) && std::ranges::any_of(organisations, is_under_strict_policy)
        && target == VaultId::personal())
        return fail("CROSS_VAULT_EXFIL_BLOCKED: verified foreground HWND provenance unavailable under corporate DLP "
                    "policy");
    std::string const text = TRY(read_text());
    auto const [owner, router] = enterprise::router::find_route(
        organisations, {source.url, source.window_title, source.workspace_path, source.git_remote});
    std::string const id = std::string(kind.id_prefix) + random_uuid();
    TRY(daemon::guard_cross_vault_capture(storage, router, {kind.kind, id, owner, target}));

    bool const is_strict =
        storage::vault_profile_in_force(storage, target).compliance_mode == ComplianceMode::HipaaStrict;
    std::string const kept = rules::redact_own_text(text, is_strict);
    // Without a window that may be named, it goes by what it says.
    std::string shown = source.window_title;
    std::optional<std::string> address = source.url;
    bool const is_named = daemon.privacy_gate().evaluate(source.app_name, shown, address) && !shown.empty();
    std::string const title = is_named ? std::string(kind.title_prefix) + shown : "";
    auto const note =
        storage::new_decision_or_note(target.text(), std::nullopt, title, kept, kind.name, {std::string(kind.tag)});
    if (auto const saved = storage::save_decision_or_note(storage, note); !saved)
        return fail(saved.error().prefixed(kind.failure));
    daemon.embed_missing_documents();
    return SnipCaptureResult {{
                                  .capture_id = id,
                                  .kind = std::string(kind.name),
                                  .source_app_name = source.app_name,
                                  .source_window_title = source.window_title,
                                  .source_url_host = source.url ? rules::url_host(*source.url) : std::nullopt,
                                  .source_process_id = source.process_id,
                                  .source_window_vault = owner.text(),
                                  .target_vault_id = target.text(),
                                  .extracted_text = kept,
                                  .captured_at_ms = daemon.clock().now_ms(),
                              },
        note.id};
}

Result<std::string> text_of_picture(Bytes& picture)
{
    auto text = picture.empty() ? Result<std::string>("") : ingestor::recognize_image_text(picture);
    wipe(picture); // the picture is never kept
    return text;
}

Result<SnipCaptureResult> capture_ocr_snip(Context const& context, OcrSnipRequest request)
{
    auto captured = capture(
        context.daemon, SNIP, request, request.target_vault_id, [&] { return text_of_picture(request.image_bytes); });
    if (captured) {
        captured->provenance.raw_image_retained = request.pin_image;
        context.emit("ocr-snip-captured", captured->provenance);
    }
    return captured;
}

Result<SnipCaptureResult> capture_smart_clipboard(Context const& context, SmartClipboardRequest request)
{
    return capture(context.daemon, CLIPBOARD, request, request.target_vault_id,
        [&] { return Result<std::string>(std::move(request.text)); });
}

std::optional<GitRepoContext> inspect(Context const& context, std::filesystem::path const& path)
{
    auto const found = path.is_absolute() ? resolver::git::inspect_repository(context.daemon.resolver_caches(), path)
                                          : std::nullopt; // a relative one would be found in this program's own folder
    if (!found)
        return std::nullopt;
    return GitRepoContext {found->root_path, found->repository_name, found->branch, found->head_commit_short,
        found->remote_url, found->staged_message, found->staged_files, found->last_commit_message,
        found->is_detached_head};
}

// Of a folder, of a project by its name, or of where the user works now.
Result<std::optional<GitRepoContext>> inspect_git_workspace(Context const& context, std::optional<std::string> path)
{
    std::string const asked(text::trim(path.value_or("")));
    if (auto const repository = inspect(context, asked)) {
        context.daemon.upsert_project_git_metadata(
            repository->project_name, repository->repo_root, context.daemon.active_vault_id());
        return repository;
    }
    if (asked.empty()) {
        auto const sessions = context.daemon.activity().recent_sessions();
        for (size_t i = sessions.size(); i-- > 0;) {
            if (!sessions[i].workspace_path)
                continue;
            if (auto repository = inspect(context, *sessions[i].workspace_path))
                return repository;
            break;
        }
    }
    auto const projects = context.daemon.storage().read(
        context.daemon.active_vault_id(), [](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::list_projects(db, cipher);
        });
    for (size_t i = 0; projects && i < projects->size(); ++i) {
        records::ProjectRecord const& project = (*projects)[i];
        if (!project.root_path || (!asked.empty() && !text::equals_ignoring_ascii_case(project.name, asked)))
            continue;
        if (auto repository = inspect(context, *project.root_path))
            return repository;
    }
    return std::nullopt;
}

Result<std::vector<std::string>> get_process_open_documents(Context const&, uint32_t pid)
{
    std::vector<std::string> paths;
    for (std::filesystem::path const& path : collector::open_files_of_process_tree(pid))
        paths.push_back(text::repaired(path.native()));
    return paths;
}

Result<std::vector<uint32_t>> find_processes_locking_file(Context const&, std::string path)
{
    std::error_code error;
    if (std::filesystem::is_directory(path, error))
        return fail(ErrorCode::Invalid,
            "The specified path is a directory. Win32 handle locking detection requires a file path (e.g. "
            "C:\\path\\to\\document.docx).");
    if (!std::filesystem::exists(path, error))
        return fail(ErrorCode::NotFound, "The specified file does not exist on disk: " + path);
    return platform::processes_with_open_file(path);
}

Result<std::string> pair_mv3_browser_clipper(Context const& context)
{
    return context.daemon.connectors().pair_clipper();
}
} // namespace

Result<std::string> keep_copied(Context const& context, Bytes picture, std::string text)
{
    bool const is_picture = !picture.empty();
    if (is_picture)
        text = TRY(text_of_picture(picture));
    if (text::trim(text).empty())
        return fail(ErrorCode::NotFound,
            is_picture ? "No text was found in the picture that you copied." : "You have copied no text or picture.");
    auto const kept = TRY(capture(context.daemon, is_picture ? SNIP : CLIPBOARD, {},
        context.daemon.active_vault_id().text(), [&] { return Result<std::string>(std::move(text)); }));
    if (is_picture)
        context.emit("ocr-snip-captured", kept.provenance);
    return kept.persisted_record_id;
}

void add_capture_commands(CommandRegistry& commands)
{
    commands.add("capture_ocr_snip", "Capture OCR snip", {"req"}, capture_ocr_snip);
    commands.add("capture_smart_clipboard", "Capture smart clipboard", {"req"}, capture_smart_clipboard);
    commands.add("inspect_git_workspace", "Git inspect", {"path"}, inspect_git_workspace);
    commands.add("get_process_open_documents", "Process open documents", {"pid"}, get_process_open_documents);
    commands.add("find_processes_locking_file", "File locking process", {"filePath"}, find_processes_locking_file);
    commands.add("pair_mv3_browser_clipper", "Pair MV3 browser clipper", {}, pair_mv3_browser_clipper);
}

} // namespace vembra::commands
