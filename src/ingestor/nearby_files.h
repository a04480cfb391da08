#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace vembra::ingestor {

// Whether a file is known to be gone. It isn't when the disk on which it lay may just not be there.
bool is_gone(std::filesystem::path const&);

// Finds files that were renamed or moved by what they say: first in the folder where they lay and below it, then
// further and further around. It looks at each folder once, and at not too many. A copy that nobody has added doesn't
// count: its text was taken out of the file that was.
class NearbyFiles {
public:
    struct Earlier { // where a document lay, and when it was last seen there
        std::filesystem::path path;
        uint64_t size = 0;
        std::string_view blake3;
        int64_t last_seen_ms = 0;
    };
    std::optional<std::filesystem::path> find(Earlier const&);

private:
    struct File {
        std::filesystem::path path;
        std::string blake3; // once somebody has asked for a file of its size
    };
    std::optional<std::filesystem::path> find_known(Earlier const&);
    void look_into(std::filesystem::path const& folder);

    std::multimap<uint64_t, File> m_files; // by their size
    std::deque<std::filesystem::path> m_unseen; // folders, the nearest first
    std::set<std::filesystem::path> m_known;
    size_t m_seen = 0;
};

} // namespace vembra::ingestor
