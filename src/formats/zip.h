#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats {

// The largest part that office documents may hold: 300,000 rows of a wide table.
constexpr uint64_t MAX_OFFICE_PART_BYTES = 134'217'728;

// The uncompressed bytes that all reads from one archive may give together.
struct ZipReadBudget {
    uint64_t limit = 67'108'864;
    uint64_t used = 0;
};

// A ZIP archive in memory, read with guards, so that a small file can't unpack into all of the machine's memory. Only
// what is really unpacked counts: a presentation full of films is read like any other, and so is a form whose hundreds
// of empty rows shrink to nothing. The bytes must outlive it.
class ZipArchive {
public:
    static Result<ZipArchive> open(ByteView);
    ~ZipArchive();
    ZipArchive(ZipArchive&&) noexcept;

    bool has(std::string_view name) const;
    std::vector<std::string> names() const; // in the archive's order
    std::vector<std::string> names_like(std::string_view prefix, std::string_view suffix) const; // sorted

    Result<Bytes> read_zip_entry(std::string_view name, uint64_t max_bytes = MAX_OFFICE_PART_BYTES);
    Result<Bytes> read_beginning_of_zip_entry(std::string_view name, uint64_t max_bytes); // of one of any length
    Result<Bytes> read_zip_entry_within_budget(std::string_view name, ZipReadBudget&);

private:
    struct State;
    struct Found;
    explicit ZipArchive(std::unique_ptr<State>);
    Result<Found> find(std::string_view name) const;
    Result<Bytes> read(std::string_view name, Found const&, uint64_t max_bytes);

    std::unique_ptr<State> m_state;
};

// The entry that a relative reference inside an entry means: "../images/a.png" in "text/c.html" is "images/a.png".
std::string resolve_zip_entry_path(std::string_view base, std::string_view reference);

} // namespace vembra::formats
