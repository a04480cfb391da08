#include "storage/search/nearest_word.h"

#include "base/text.h"
#include "storage/databases/connection.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

namespace vembra::storage {

namespace {
constexpr size_t SHORTEST_WITH_TWO_SLIPS = 8;
constexpr int64_t FEWEST_PASSAGES = 2; // that hold a correction, or it may be a slip itself
constexpr char32_t LAST_CHARACTER = 0x10FFFF;

std::vector<char32_t> characters_of(std::string_view word)
{
    std::vector<char32_t> result;
    for (text::Character const& character : text::characters(word))
        result.push_back(character.value);
    return result;
}

// How many slips lie between the beginnings of a word, from none of it to all, and ever longer beginnings of another
// one. text::within_edit_distance() counts in the same way.
class Distances {
public:
    explicit Distances(std::string_view word)
        : m_word(characters_of(word))
        , m_last(m_word.size() + 1)
        , m_before(m_word.size() + 1)
    {
        std::iota(m_last.begin(), m_last.end(), 0);
    }

    void add(char32_t character)
    {
        m_before = std::exchange(m_last, with(character));
        m_character = character;
        ++m_length;
    }
    // No longer one comes any nearer than this.
    size_t least_with(char32_t character) const { return std::ranges::min(with(character)); }

    // The next character that leaves it within so many slips, if it must be one of the word's.
    std::optional<char32_t> next_within(size_t slips, char32_t after) const
    {
        std::optional<char32_t> next;
        for (char32_t const character : m_word) {
            if (character > after && (!next || character < *next) && least_with(character) <= slips)
                next = character;
        }
        return next;
    }

private:
    std::vector<size_t> with(char32_t character) const
    {
        std::vector<size_t> distances(m_word.size() + 1);
        distances[0] = m_length + 1;
        for (size_t i = 1; i <= m_word.size(); ++i) {
            distances[i] =
                std::min({m_last[i] + 1, distances[i - 1] + 1, m_last[i - 1] + (m_word[i - 1] == character ? 0 : 1)});
            if (m_length > 0 && i > 1 && m_word[i - 1] == m_character && m_word[i - 2] == character)
                distances[i] = std::min(distances[i], m_before[i - 2] + 1);
        }
        return distances;
    }

    std::vector<char32_t> const m_word;
    std::vector<size_t> m_last;
    std::vector<size_t> m_before;
    char32_t m_character = 0;
    size_t m_length = 0;
};

// Where the search goes on behind a word that it met, past all those that begin hopelessly.
std::string next_to_read(std::string_view written, std::string_view met, size_t slips)
{
    Distances distances(written);
    for (auto const& [character, at, length] : text::characters(met)) {
        if (distances.least_with(character) > slips) {
            std::string next(met.substr(0, at));
            text::append(next, distances.next_within(slips, character).value_or(LAST_CHARACTER));
            return next;
        }
        distances.add(character);
    }
    return std::string(met) + '\x01';
}
} // namespace

// There may be very many words, and counting the passages with one takes long. So only those that are near are counted.
Result<std::string> nearest_word(Connection& db, std::string_view written)
{
    TRY(db.execute("CREATE VIRTUAL TABLE IF NOT EXISTS temp.document_word_places "
                   "USING fts5vocab(main, document_chunks_fts_v2, instance)"));
    std::string from(text::first_chars(written, 1));
    std::string end = from;
    text::append(end, LAST_CHARACTER);
    std::string nearest;
    size_t bound = text::char_len(written) < SHORTEST_WITH_TWO_SLIPS ? 1 : 2;
    int64_t most = FEWEST_PASSAGES - 1;
    while (auto const word = TRY(db.first<std::string>(
               "SELECT term FROM document_word_places WHERE term >= ?1 AND term < ?2 LIMIT 1", from, end))) {
        if (text::within_edit_distance(written, *word, bound)) {
            size_t distance = bound;
            while (distance > 0 && text::within_edit_distance(written, *word, distance - 1))
                --distance;
            auto const passages = TRY(db.one<int64_t>("SELECT doc FROM document_words WHERE term = ?1", *word));
            if (passages >= FEWEST_PASSAGES && (distance < bound || passages > most)) {
                bound = distance;
                most = passages;
                nearest = *word;
            }
        }
        from = next_to_read(written, *word, bound);
    }
    return nearest;
}

} // namespace vembra::storage
