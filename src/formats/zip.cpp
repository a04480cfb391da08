#include "formats/zip.h"

#include "base/text.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>
#include <zip.h>

namespace vembra::formats {

namespace {

constexpr uint64_t MAX_ENTRIES = 512;
constexpr uint64_t MAX_COMPRESSION_RATIO = 100;
constexpr uint64_t RATIO_CHECKED_ABOVE = 16'384;
constexpr uint64_t MAX_DECLARED_TOTAL = 67'108'864;
constexpr uint64_t MAX_RESERVED = 1'048'576;
constexpr uint64_t MAX_READ_WITHIN_BUDGET = 33'554'432;
// Headers may lie about each entry's size; this much unpacking ends the patience with an archive that declared less.
constexpr uint64_t MAX_UNPACKED_TOTAL = 4 * MAX_DECLARED_TOTAL;

struct Discard {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* file) const { zip_fclose(file); }
};

uint64_t ratio(uint64_t size, uint64_t compressed)
{
    return size / std::max<uint64_t>(compressed, 1);
}
bool is_incredible(uint64_t size, uint64_t compressed)
{
    return size > RATIO_CHECKED_ABOVE && ratio(size, compressed) > MAX_COMPRESSION_RATIO;
}

Failure too_large(std::string message)
{
    return fail(ErrorCode::TooLarge, std::move(message));
}

} // namespace

struct ZipArchive::State {
    std::unique_ptr<zip_t, Discard> archive;
    uint64_t unpacked = 0;

    uint64_t entry_count() const { return uint64_t(std::max<int64_t>(zip_get_num_entries(archive.get(), 0), 0)); }
    std::string message() const { return zip_strerror(archive.get()); }
    Result<void> check_entry_count() const
    {
        if (entry_count() > MAX_ENTRIES)
            return too_large(
                fmt::format("ZIP archive entry count ({}) exceeds limit ({})", entry_count(), MAX_ENTRIES));
        return {};
    }
};

ZipArchive::ZipArchive(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}
ZipArchive::~ZipArchive() = default;
ZipArchive::ZipArchive(ZipArchive&&) noexcept = default;

Result<ZipArchive> ZipArchive::open(ByteView bytes)
{
    zip_error_t error;
    zip_error_init(&error);
    zip_source_t* source = zip_source_buffer_create(bytes.data(), bytes.size(), 0, &error);
    zip_t* archive = source ? zip_open_from_source(source, ZIP_RDONLY, &error) : nullptr;
    if (!archive) {
        std::string message = zip_error_strerror(&error);
        zip_error_fini(&error);
        zip_source_free(source);
        return fail(ErrorCode::Invalid, std::move(message));
    }
    auto state = std::make_unique<State>();
    state->archive.reset(archive);
    return ZipArchive(std::move(state));
}

size_t ZipArchive::entry_count() const
{
    return m_state->entry_count();
}

bool ZipArchive::has(std::string_view name) const
{
    return zip_name_locate(m_state->archive.get(), std::string(name).c_str(), 0) >= 0;
}

std::vector<std::string> ZipArchive::names() const
{
    std::vector<std::string> result;
    for (uint64_t i = 0; i < m_state->entry_count(); ++i) {
        if (char const* name = zip_get_name(m_state->archive.get(), i, 0))
            result.emplace_back(name);
    }
    return result;
}

std::vector<std::string> ZipArchive::names_like(std::string_view prefix, std::string_view suffix) const
{
    std::vector<std::string> result = names();
    std::erase_if(result, [&](std::string const& name) {
        return name.size() < prefix.size() + suffix.size() || !name.starts_with(prefix) || !name.ends_with(suffix);
    });
    std::sort(result.begin(), result.end());
    return result;
}

Result<void> ZipArchive::check_zip_entry_budget() const
{
    TRY(m_state->check_entry_count());
    uint64_t total = 0;
    for (uint64_t i = 0; i < m_state->entry_count(); ++i) {
        zip_stat_t entry;
        if (zip_stat_index(m_state->archive.get(), i, 0, &entry) != 0)
            return fail(ErrorCode::Invalid, "Failed to inspect ZIP entry metadata: " + m_state->message());
        if (is_incredible(entry.size, entry.comp_size))
            return too_large(fmt::format("ZIP entry '{}' compression ratio ({}:1) exceeds safety limit ({}:1)",
                entry.name, ratio(entry.size, entry.comp_size), MAX_COMPRESSION_RATIO));
        if (entry.size > MAX_DECLARED_TOTAL - total)
            return too_large(
                fmt::format("ZIP archive declared uncompressed size exceeds {} bytes", MAX_DECLARED_TOTAL));
        total += entry.size;
    }
    return {};
}

Result<Bytes> ZipArchive::read_zip_entry(std::string_view name, uint64_t max_bytes)
{
    TRY(m_state->check_entry_count());
    zip_stat_t entry;
    if (zip_stat(m_state->archive.get(), std::string(name).c_str(), 0, &entry) != 0)
        return fail(ErrorCode::NotFound, fmt::format("Missing '{}' inside ZIP archive: {}", name, m_state->message()));
    if (entry.size > max_bytes)
        return too_large(fmt::format(
            "ZIP entry '{}' declared size ({} bytes) exceeds limit ({} bytes)", name, entry.size, max_bytes));
    if (is_incredible(entry.size, entry.comp_size))
        return too_large(
            fmt::format("ZIP entry '{}' compression ratio exceeds {}:1 limit", name, MAX_COMPRESSION_RATIO));
    if (m_state->unpacked > MAX_UNPACKED_TOTAL)
        return too_large(fmt::format("ZIP cumulative uncompressed budget exhausted before reading '{}'", name));

    auto const failed = [&](std::string const& cause) {
        return fail(ErrorCode::Unreadable, fmt::format("Failed to read ZIP entry '{}': {}", name, cause));
    };
    std::unique_ptr<zip_file_t, Discard> file(zip_fopen_index(m_state->archive.get(), entry.index, 0));
    if (!file)
        return failed(m_state->message());
    Bytes bytes(std::min(entry.size, MAX_RESERVED) + 1);
    uint64_t length = 0;
    // One byte more than allowed tells an entry that breaks the limit, whatever its header says.
    while (length <= max_bytes) {
        if (length == bytes.size())
            bytes.resize(std::min(bytes.size() * 2, max_bytes + 1));
        int64_t const count = zip_fread(file.get(), bytes.data() + length, bytes.size() - length);
        if (count < 0)
            return failed(zip_file_strerror(file.get()));
        if (count == 0)
            break;
        length += uint64_t(count);
        m_state->unpacked += uint64_t(count);
    }
    if (length > max_bytes)
        return too_large(fmt::format("ZIP entry '{}' actual uncompressed size exceeded {} bytes", name, max_bytes));
    if (is_incredible(length, entry.comp_size))
        return too_large(fmt::format("ZIP entry '{}' actual compression ratio ({}:1) exceeds safety limit", name,
            ratio(length, entry.comp_size)));
    bytes.resize(length);
    return bytes;
}

Result<Bytes> ZipArchive::read_zip_entry_within_budget(std::string_view name, ZipReadBudget& budget)
{
    if (budget.used >= budget.limit)
        return too_large(fmt::format("ZIP cumulative uncompressed budget exhausted before reading '{}'", name));
    Bytes bytes = TRY(read_zip_entry(name, std::min(budget.limit - budget.used, MAX_READ_WITHIN_BUDGET)));
    budget.used += bytes.size();
    return bytes;
}

std::string resolve_zip_entry_path(std::string_view base, std::string_view reference)
{
    reference = reference.substr(0, reference.find('#'));
    size_t const slash = base.rfind('/');
    if (slash == base.npos || reference.starts_with('/'))
        return std::string(reference.substr(std::min(reference.find_first_not_of('/'), reference.size())));
    std::vector<std::string_view> pieces = text::split(base.substr(0, slash), "/");
    std::erase(pieces, "");
    for (std::string_view piece : text::split(reference, "/")) {
        if (piece == "..") {
            if (!pieces.empty())
                pieces.pop_back();
        } else if (!piece.empty() && piece != ".") {
            pieces.push_back(piece);
        }
    }
    return text::join(pieces, "/");
}

} // namespace vembra::formats
