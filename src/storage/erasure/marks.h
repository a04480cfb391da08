#pragma once

#include <string>
#include <string_view>

struct sqlite3;

// A tombstone outlives what was deleted, here and on the user's other computers. The identifiers of the graph are made
// of the names of people and projects, and so is that of a project's overview. In their place it has a digest, which
// everybody compares with those of his own records. That takes no key: a computer that joins later, or has got another
// key by then, must come to the same.
namespace vembra::storage {

std::string mark_of(std::string_view id);
bool is_mark(std::string_view id);

// What a tombstone calls a record; `kind` in any spelling that devices have used. In SQL it is id_in_tombstone(kind,
// id).
std::string id_in_tombstone(std::string_view kind, std::string_view id);
void add_id_in_tombstone(sqlite3*);

} // namespace vembra::storage
