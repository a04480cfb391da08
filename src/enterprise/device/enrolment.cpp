#include "enterprise/device/enrolment.h"

#include "base/path_text.h"
#include "base/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/trusted_file.h"
#include "records/record.h"

#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::enterprise {

namespace {
struct ManagementFile {
    std::string control_plane_url;
    std::string org_enroll_token;
    std::optional<std::string> mdm_device_id;
    std::optional<bool> mdm_managed;

    static records::RecordTable const& record()
    {
        using M = ManagementFile;
        using records::field;
        static records::RecordTable const table("ManagementFile", "",
            {field(&M::control_plane_url, "control_plane_url").or_default(),
                field(&M::org_enroll_token, "org_enroll_token").or_default(), field(&M::mdm_device_id, "mdm_device_id"),
                field(&M::mdm_managed, "mdm_managed")});
        return table;
    }
};

std::string trimmed(std::string_view text)
{
    return std::string(text::trim(text));
}

Result<std::optional<ManagementFile>> read_management_file(fs::path const& path)
{
    std::optional<Bytes> const content = TRY(platform::read_file(path));
    if (!content)
        return std::nullopt;
    if (!platform::only_administrator_changes(path))
        return fail(ErrorCode::Invalid,
            fmt::format("{} is ignored, because others than the administrator can change it", text_of_path(path)));
    auto file = records::deserialize<ManagementFile>(text_of(*content));
    if (!file)
        return fail(file.error().prefixed(fmt::format("{} can't be read: ", text_of_path(path))));
    return std::optional(std::move(*file));
}
} // namespace

Result<std::optional<MdmEnrollmentConfig>> find_enrollment(fs::path const& management_file)
{
    std::string_view const url = platform::environment("VEMBRA_MDM_CONTROL_PLANE_URL");
    std::string_view const token = platform::environment("VEMBRA_MDM_ORG_ENROLL_TOKEN");
    if (!url.empty() && !token.empty()) {
        std::string_view const id = platform::environment("VEMBRA_MDM_DEVICE_ID");
        return MdmEnrollmentConfig {.control_plane_url = std::string(url),
            .org_enroll_token = std::string(token),
            .mdm_device_id = id.empty() ? std::nullopt : std::optional<std::string>(id),
            .device_managed = is_managed_device(management_file)};
    }
    auto const file = TRY(read_management_file(management_file));
    if (!file || text::trim(file->control_plane_url).empty() || text::trim(file->org_enroll_token).empty())
        return std::nullopt;
    return MdmEnrollmentConfig {.control_plane_url = trimmed(file->control_plane_url),
        .org_enroll_token = trimmed(file->org_enroll_token),
        .mdm_device_id = file->mdm_device_id,
        .device_managed = file->mdm_managed.value_or(true),
        .from_administrator = true};
}

bool is_managed_device(fs::path const& management_file)
{
    auto const file = read_management_file(management_file);
    return file && *file && (*file)->mdm_managed.value_or(true);
}

} // namespace vembra::enterprise
