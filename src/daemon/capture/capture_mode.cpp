#include "daemon/capture/capture_mode.h"

#include "base/text.h"
#include "records/record.h"
#include "storage/program/settings.h"

namespace vembra::daemon {

static constexpr std::string_view SETTING = "content_capture_mode";

records::EnumTexts const& texts_of(ContentCaptureMode)
{
    static constexpr int METADATA = int(ContentCaptureMode::MetadataOnly);
    static constexpr int FILES = int(ContentCaptureMode::LocalFilesAndDocs);
    static constexpr int ALL = int(ContentCaptureMode::FullDeepMemory);
    static records::EnumTexts const texts {
        .names = {"metadataOnly", "localFilesAndDocs", "fullDeepMemory"},
        .spellings = {{"metadata", METADATA}, {"metadataOnly", METADATA}, {"metadata_only", METADATA}, {"local", FILES},
            {"localFilesAndDocs", FILES}, {"local_files_and_docs", FILES}, {"deep", ALL}, {"fullDeepMemory", ALL},
            {"full_deep_memory", ALL}},
    };
    return texts;
}

ContentCaptureMode least_mode_for(WayIn way)
{
    return way == WayIn::WindowText ? ContentCaptureMode::FullDeepMemory : ContentCaptureMode::LocalFilesAndDocs;
}

Result<ContentCaptureMode> read_content_capture_mode(storage::Storage& storage)
{
    std::string const stored = TRY(storage::get_setting(storage, SETTING)).value_or("");
    for (auto const& [spelling, mode] : texts_of(ContentCaptureMode()).spellings) {
        if (text::equals_ignoring_ascii_case(text::trim(stored), spelling))
            return ContentCaptureMode(mode);
    }
    return ContentCaptureMode::FullDeepMemory;
}

Result<void> write_content_capture_mode(storage::Storage& storage, ContentCaptureMode mode)
{
    return storage::set_setting(storage, SETTING, texts_of(mode).names[size_t(mode)]);
}

Result<bool> is_capture_mode_chosen(storage::Storage& storage)
{
    // Earlier versions explained themselves once and kept everything unless they were told otherwise.
    return TRY(storage::get_setting(storage, SETTING)) || TRY(storage::get_setting(storage, "first_start_shown"));
}

ContentCaptureMode CaptureModeInForce::get()
{
    auto const stored = read_content_capture_mode(m_storage);
    std::lock_guard const lock(m_mutex);
    if (stored)
        m_last = *stored;
    return m_last;
}

} // namespace vembra::daemon
