#include "formats/zip.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <zip.h>

namespace vembra::formats {

namespace {

constexpr uint64_t MAX_ENTRIES = 65'536;
constexpr uint64_t MAX_RESERVED = 1'048'576;
constexpr uint64_t MAX_READ_WITHIN_BUDGET = 33'554'432;
constexpr uint64_t MAX_UNPACKED_TOTAL = 268'435'456; // by one reader of an archive

struct Discard {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* file) const { zip_fclose(file); }
};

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

struct ZipArchive::Found {
    uint64_t index;
    uint64_t declared_size;
};

Result<ZipArchive::Found> ZipArchive::find(std::string_view name) const
{
    if (uint64_t const count = m_state->entry_count(); count > MAX_ENTRIES)
        return too_large(fmt::format("ZIP archive entry count ({}) exceeds limit ({})", count, MAX_ENTRIES));
    zip_stat_t entry;
    if (zip_stat(m_state->archive.get(), std::string(name).c_str(), 0, &entry) != 0)
        return fail(ErrorCode::NotFound, fmt::format("Missing '{}' inside ZIP archive: {}", name, m_state->message()));
    return Found {entry.index, entry.size};
}

Result<Bytes> ZipArchive::read_zip_entry(std::string_view name, uint64_t max_bytes)
{
    Found const entry = TRY(find(name));
    if (entry.declared_size > max_bytes)
        return too_large(fmt::format(
            "ZIP entry '{}' declared size ({} bytes) exceeds limit ({} bytes)", name, entry.declared_size, max_bytes));
    // One byte more than allowed tells an entry that breaks the limit, whatever its header says.
    Bytes bytes = TRY(read(name, entry, max_bytes + 1));
    if (bytes.size() > max_bytes)
        return too_large(fmt::format("ZIP entry '{}' actual uncompressed size exceeded {} bytes", name, max_bytes));
    return bytes;
}

Result<Bytes> ZipArchive::read_beginning_of_zip_entry(std::string_view name, uint64_t max_bytes)
{
    return read(name, TRY(find(name)), max_bytes);
}

Result<Bytes> ZipArchive::read(std::string_view name, Found const& entry, uint64_t max_bytes)
{
    if (m_state->unpacked > MAX_UNPACKED_TOTAL)
        return too_large(fmt::format("ZIP cumulative uncompressed budget exhausted before reading '{}'", name));
    auto const failed = [&](std::string const& cause) {
        return fail(ErrorCode::Unreadable, fmt::format("Failed to read ZIP entry '{}': {}", name, cause));
    };
    std::unique_ptr<zip_file_t, Discard> file(zip_fopen_index(m_state->archive.get(), entry.index, 0));
    if (!file)
        return failed(m_state->message());
    Bytes bytes(std::min({entry.declared_size + 1, MAX_RESERVED, max_bytes}));
    uint64_t length = 0;
    while (length < max_bytes) {
        if (length == bytes.size())
            bytes.resize(std::min(bytes.size() * 2, max_bytes));
        int64_t const count = zip_fread(file.get(), bytes.data() + length, bytes.size() - length);
        if (count < 0)
            return failed(zip_file_strerror(file.get()));
        if (count == 0)
            break;
        length += uint64_t(count);
        m_state->unpacked += uint64_t(count);
    }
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
