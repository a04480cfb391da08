#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats {

// The largest part that office documents may hold.
constexpr uint64_t MAX_OFFICE_PART_BYTES = 33'554'432;

// The uncompressed bytes that all reads from one archive may give together.
struct ZipReadBudget {
    uint64_t limit = 67'108'864;
    uint64_t used = 0;
};

// A ZIP archive in memory, read with guards, so that a small file can't unpack into all of the machine's memory. The
// bytes must outlive it.
class ZipArchive {
public:
    struct Entry {
        std::string name;
        uint64_t size = 0; // as declared
        uint64_t compressed_size = 0;
    };

    static Result<ZipArchive> open(ByteView);
    ~ZipArchive();
    ZipArchive(ZipArchive&&) noexcept;

    size_t entry_count() const;
    bool has(std::string_view name) const;
    std::vector<std::string> names() const; // in the archive's order
    std::vector<std::string> names_like(std::string_view prefix, std::string_view suffix) const; // sorted

    // Refuses an archive that declares too many entries, too much data or incredible compression.
    Result<void> check_zip_entry_budget() const;
    Result<Bytes> read_zip_entry(std::string_view name, uint64_t max_bytes = MAX_OFFICE_PART_BYTES);
    Result<Bytes> read_zip_entry_within_budget(std::string_view name, ZipReadBudget&);

private:
    struct State;
    explicit ZipArchive(std::unique_ptr<State>);
    std::unique_ptr<State> m_state;
};

// The entry that a relative reference inside an entry means: "../images/a.png" in "text/c.html" is "images/a.png".
std::string resolve_zip_entry_path(std::string_view base, std::string_view reference);

} // namespace vembra::formats
