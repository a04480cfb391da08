#pragma once

namespace vembra::storage {

class Connection;

// relevance(index, counts, most) in SQL: how well a row fits, by the formula of the engine's own bm25(), where more is
// better. `counts` tells in how many rows each phrase of the expression stands, as 64-bit numbers one behind the other;
// without it, or where a number is 0, the function counts itself. Rows that can't be among the best `most` get 0: most
// rows have only the commonest word, and then needn't be looked at any closer.
// What keeps it from being added, like a damaged file, is told by the statements that come later.
void add_relevance_function(Connection&);

} // namespace vembra::storage
