#include "storage/search/relevance.h"

#include "storage/databases/connection.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <queue>
#include <sqlite3.h>
#include <vector>

namespace vembra::storage {

namespace {
constexpr double K1 = 1.2;
constexpr double B = 0.75;

// What one search knows of its phrases, and what it has found so far.
struct Ranking {
    std::vector<double> weights;
    std::vector<int> times; // that each phrase stands in the row at hand
    double average_length = 1;
    size_t most = 1;
    std::priority_queue<double, std::vector<double>, std::greater<>> best; // the least of them on top

    double score(double length) const
    {
        double score = 0;
        for (size_t i = 0; i < weights.size(); ++i)
            score += weights[i] * ((times[i] * (K1 + 1)) / (times[i] + K1 * (1 - B + B * length / average_length)));
        return score;
    }
};

int count_row(Fts5ExtensionApi const*, Fts5Context*, void* count)
{
    ++*static_cast<sqlite3_int64*>(count);
    return SQLITE_OK;
}

int begin(Fts5ExtensionApi const& api, Fts5Context* search, sqlite3_value** arguments, Ranking& ranking)
{
    sqlite3_int64 rows = 0;
    sqlite3_int64 words = 0;
    int result = api.xRowCount(search, &rows);
    if (result == SQLITE_OK)
        result = api.xColumnTotalSize(search, -1, &words);
    ranking.average_length = double(words) / double(std::max<sqlite3_int64>(rows, 1));
    ranking.most = size_t(std::max(sqlite3_value_int(arguments[1]), 1));
    auto const phrases = size_t(api.xPhraseCount(search));
    std::vector<sqlite3_int64> counts(phrases);
    if (size_t const size = phrases * sizeof(sqlite3_int64);
        size_t(sqlite3_value_bytes(arguments[0])) == size && size > 0)
        std::memcpy(counts.data(), sqlite3_value_blob(arguments[0]), size);
    ranking.times.resize(phrases);
    for (size_t i = 0; i < phrases && result == SQLITE_OK; ++i) {
        if (counts[i] == 0)
            result = api.xQueryPhrase(search, int(i), &counts[i], count_row);
        double const weight = std::log((double(rows - counts[i]) + 0.5) / (double(counts[i]) + 0.5));
        ranking.weights.push_back(weight > 0 ? weight : 1e-6);
    }
    return result;
}

int rank_row(Fts5ExtensionApi const& api, Fts5Context* search, Ranking& ranking, double& score)
{
    int least_length = 0; // the row goes on at least to the last place of a phrase
    for (size_t i = 0; i < ranking.times.size(); ++i) {
        Fts5PhraseIter place {};
        int column = 0;
        int word = 0;
        ranking.times[i] = 0;
        if (int const result = api.xPhraseFirst(search, int(i), &place, &column, &word); result != SQLITE_OK)
            return result;
        for (; column >= 0; api.xPhraseNext(search, &place, &column, &word)) {
            ++ranking.times[i];
            least_length = std::max(least_length, word + 1);
        }
    }
    bool const is_full = ranking.best.size() == ranking.most;
    if (is_full && ranking.score(least_length) < ranking.best.top())
        return SQLITE_OK; // reading its length costs more than all else
    int length = 0;
    if (int const result = api.xColumnSize(search, -1, &length); result != SQLITE_OK)
        return result;
    score = ranking.score(length);
    if (is_full && score <= ranking.best.top())
        return SQLITE_OK;
    if (is_full)
        ranking.best.pop();
    ranking.best.push(score);
    return SQLITE_OK;
}

void relevance(
    Fts5ExtensionApi const* api, Fts5Context* search, sqlite3_context* context, int, sqlite3_value** arguments)
{
    int result = SQLITE_OK;
    auto* ranking = static_cast<Ranking*>(api->xGetAuxdata(search, 0));
    if (!ranking) {
        auto begun = std::make_unique<Ranking>();
        result = begin(*api, search, arguments, *begun);
        ranking = begun.get();
        if (result == SQLITE_OK)
            result = api->xSetAuxdata(search, begun.release(), [](void* data) { delete static_cast<Ranking*>(data); });
    }
    double score = 0;
    if (result == SQLITE_OK)
        result = rank_row(*api, search, *ranking, score);
    if (result == SQLITE_OK)
        sqlite3_result_double(context, score);
    else
        sqlite3_result_error_code(context, result);
}
} // namespace

void add_relevance_function(Connection& db)
{
    fts5_api* api = nullptr;
    sqlite3_stmt* statement = nullptr;
    int result = sqlite3_prepare_v2(db.handle(), "SELECT fts5(?1)", -1, &statement, nullptr);
    if (result == SQLITE_OK)
        result = sqlite3_bind_pointer(statement, 1, static_cast<void*>(&api), "fts5_api_ptr", nullptr);
    if (result == SQLITE_OK)
        (void)sqlite3_step(statement);
    sqlite3_finalize(statement);
    if (api)
        api->xCreateFunction(api, "relevance", nullptr, relevance, nullptr);
}

} // namespace vembra::storage
