#pragma once

#include "storage/storage.h"

#include <map>
#include <set>

// Whether nothing was forgotten: one record of each kind, all about one word. The text of each has the word and its
// table's name in it ("quaggameetings"), so that whoever finds it somewhere knows what it was.
namespace vembra::test {

struct Subject {
    std::string id; // ends all identifiers: "s_new"
    std::string word;
    std::string project;
    int64_t time_ms = 0;
};
void store_one_of_each(storage::Storage&, VaultId const&, Subject const&);

// What a memory holds, by its tables: whatever belongs to a vault and doesn't only tell how far something has got. A
// new table is among them, and fails the tests until it is stored above or named there.
std::set<std::string> texts_of_each(storage::Storage&, std::string_view word);

std::set<std::string> texts_in(std::string_view text, std::string_view word);
// With those that are sealed. `seals` gets what stands for these on the disk, and for which.
std::set<std::string> texts_in_vault(
    storage::Storage&, VaultId const&, std::string_view word, std::map<std::string, std::string>* seals = nullptr);

} // namespace vembra::test
