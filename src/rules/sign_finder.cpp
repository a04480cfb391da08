#include "rules/sign_finder.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <stdexcept>

namespace vembra::rules {

// ASCII letters share a class with their capitals; words in other alphabets come as they are, capitalised and in
// capitals.
static std::vector<std::string> forms_of(std::string_view word)
{
    std::vector<std::string> forms {std::string(word)};
    if (text::is_ascii(word))
        return forms;
    size_t const first = text::character_at(word, 0).length;
    add_new(forms, text::upper(word.substr(0, first)) + std::string(word.substr(first)));
    add_new(forms, text::upper(word));
    return forms;
}

std::vector<SignFinder::Found> SignFinder::find_all(std::string_view text) const
{
    std::vector<Found> result;
    for (Place place; next_ending(text, place); ++place.at) {
        for (uint32_t ending = m_steps[place.row].next; ending != 0; ending = m_ends[ending].next)
            result.push_back({place.at + 1 - m_ends[ending].length, place.at + 1, m_ends[ending].value});
    }
    return result;
}

// Nothing else is done in this loop, so that all it needs stays in registers.
bool SignFinder::next_ending(std::string_view text, Place& place) const
{
    Step const* const steps = m_steps.data();
    Row const* const pairs = m_pairs.data();
    size_t const width = m_width;
    Row row = place.row;
    size_t last = place.last;
    size_t at = place.at;
    for (; at < text.size(); ++at) {
        size_t const column = m_columns[uint8_t(text[at])];
        Step const step = steps[row + column];
        Row const other = pairs[last * width + column];
        row = step.row == row ? step.next : other;
        last = column;
        if (steps[row].next != 0)
            break;
    }
    place = {at, row, last};
    return at < text.size();
}

// The beginning of a word, and by which characters it goes on.
struct SignFinder::Node {
    uint8_t last = 0; // its last character's column
    uint8_t length = 0;
    uint32_t ends = 0;
    uint32_t shorter = 0; // the longest ending of it that begins a word, too
    std::vector<std::pair<uint8_t, uint32_t>> steps {};

    uint32_t behind(uint8_t column) const // 0 is none
    {
        auto const step = std::ranges::find(steps, column, &std::pair<uint8_t, uint32_t>::first);
        return step == steps.end() ? 0 : step->second;
    }
};

SignFinder::SignFinder(std::span<Sign const> signs)
{
    std::vector<std::pair<std::string, uint16_t>> words;
    for (Sign const& sign : signs) {
        for (std::string& form : forms_of(sign.text))
            words.emplace_back(std::move(form), sign.value);
    }
    m_columns.fill(1);
    for (char c = 'a'; c <= 'z'; ++c) // beside each other, as most texts need no others
        m_columns[uint8_t(c)] = uint8_t(m_width++);
    for (auto const& [word, value] : words) {
        for (char const c : word) {
            uint8_t& column = m_columns[uint8_t(text::ascii_lower(c))];
            if (column == 1)
                column = uint8_t(m_width++);
        }
    }
    for (char c = 'A'; c <= 'Z'; ++c)
        m_columns[uint8_t(c)] = m_columns[uint8_t(text::ascii_lower(c))];
    std::vector<Node> nodes(1);
    for (auto const& [word, value] : words) {
        uint32_t node = 0;
        for (char const c : word) {
            uint8_t const column = m_columns[uint8_t(c)];
            uint32_t next = nodes[node].behind(column);
            if (next == 0) {
                next = uint32_t(nodes.size());
                nodes[node].steps.emplace_back(column, next);
                nodes.push_back({.last = column, .length = uint8_t(nodes[node].length + 1)});
            }
            node = next;
        }
        m_ends.push_back({.next = nodes[node].ends, .length = uint16_t(word.size()), .value = value});
        nodes[node].ends = uint32_t(m_ends.size() - 1);
    }
    join(nodes);
}

// Where a word doesn't go on, another that began within it may.
void SignFinder::join(std::vector<Node>& nodes)
{
    m_pairs.resize(size_t(m_width) * m_width);
    for (uint32_t last = 0; last < m_width; ++last) {
        Node const& first = nodes[nodes[0].behind(uint8_t(last))];
        for (uint32_t column = 2; column < m_width; ++column) {
            uint32_t const longer = first.length > 0 ? first.behind(uint8_t(column)) : 0;
            m_pairs[last * m_width + column] = Row(longer > 0 ? longer : nodes[0].behind(uint8_t(column)));
        }
    }
    std::vector<uint32_t> order {0}; // the shortest first
    for (size_t i = 0; i < order.size(); ++i) {
        Node& node = nodes[order[i]];
        Node const& shorter = nodes[node.shorter];
        for (auto const& [column, next] : node.steps) {
            uint32_t const step = shorter.length > 1 ? shorter.behind(column) : 0;
            nodes[next].shorter = node.length == 0 ? 0 : step > 0 ? step : m_pairs[shorter.last * m_width + column];
            order.push_back(next);
        }
        if (node.length < 2) {
            node.steps.clear(); // m_pairs has them
            continue;
        }
        for (auto const& step : shorter.steps) {
            if (node.behind(step.first) == 0)
                node.steps.push_back(step);
        }
        uint32_t* end = &node.ends;
        while (*end != 0)
            end = &m_ends[*end].next;
        *end = shorter.ends;
    }
    place(nodes, order);
}

// Lays the rows into each other's gaps.
void SignFinder::place(std::vector<Node> const& nodes, std::span<uint32_t const> order)
{
    std::vector<Row> rows(nodes.size());
    uint32_t first_free = 0;
    uint32_t last = 0; // before it there is hardly any place for more than one step
    for (uint32_t const index : order) {
        Node const& node = nodes[index];
        auto const is_free = [&](uint32_t at) { return m_steps[at].row == NO_ROW; };
        uint32_t row = node.steps.empty() ? first_free : last;
        for (;; ++row) {
            m_steps.resize(std::max<size_t>(m_steps.size(), row + m_width));
            if (is_free(row) && std::ranges::all_of(node.steps, [&](auto step) { return is_free(row + step.first); }))
                break;
        }
        if (row >= NO_ROW)
            throw std::length_error("too many words to find");
        rows[index] = m_steps[row].row = Row(row);
        for (auto const& [column, next] : node.steps)
            m_steps[row + column].row = Row(row);
        last = std::max(last, row);
        while (first_free < m_steps.size() && !is_free(first_free))
            ++first_free;
    }
    for (size_t i = 0; i < nodes.size(); ++i) {
        m_steps[rows[i]].next = Row(nodes[i].ends);
        for (auto const& [column, next] : nodes[i].steps)
            m_steps[rows[i] + column].next = rows[next];
    }
    for (Row& next : m_pairs)
        next = rows[next];
}

} // namespace vembra::rules
