#include "ingestor/extractors/writing/markdown.h"

#include "base/text.h"
#include "ingestor/section_writer.h"

#include <algorithm>

namespace vembra::ingestor::extractors::markdown {

namespace {

struct Heading {
    size_t level;
    std::string_view title;
};

size_t run_length(std::string_view line, char c)
{
    return std::min(line.find_first_not_of(c), line.size());
}
bool is_table_line(std::string_view trimmed)
{
    return trimmed.starts_with('|') && trimmed.size() >= 3;
}

// "=====" or "-----" under a line makes it a heading.
size_t underline_level(std::string_view trimmed)
{
    if (trimmed.size() >= 3 && run_length(trimmed, '=') == trimmed.size())
        return 1;
    if (trimmed.size() >= 3 && run_length(trimmed, '-') == trimmed.size())
        return 2;
    return 0;
}

// The length of the fence that a line opens, or 0. "```code```" is a line of code, not the beginning of a block.
size_t fence_length(std::string_view trimmed)
{
    if (!trimmed.starts_with("```") && !trimmed.starts_with("~~~"))
        return 0;
    size_t const run = run_length(trimmed, trimmed.front());
    return trimmed.front() == '`' && text::contains(trimmed.substr(run), '`') ? 0 : run;
}

// Tells which lines are fenced code.
class Fence {
public:
    bool is_open() const { return m_length > 0; }
    // Whether this line belongs to it. Those that open and close it do.
    bool takes(std::string_view trimmed)
    {
        if (!is_open()) {
            m_length = fence_length(trimmed);
            m_mark = is_open() ? trimmed.front() : '\0';
            return is_open();
        }
        size_t const run = run_length(trimmed, m_mark);
        if (run >= m_length && run == trimmed.size())
            m_length = 0;
        return true;
    }

private:
    char m_mark = 0;
    size_t m_length = 0;
};

std::optional<Heading> hash_heading(std::string_view trimmed)
{
    size_t const level = run_length(trimmed, '#');
    std::string_view title = trimmed.substr(level);
    if (level < 1 || level > 6 || (!title.empty() && title.front() != ' ' && title.front() != '\t'))
        return std::nullopt;
    title = text::trim(title);
    title = text::trim(title.substr(0, title.find_last_not_of('#') + 1));
    return title.empty() || title.size() > MAX_HEADING_BYTES ? std::nullopt : std::optional(Heading {level, title});
}

class Sectioniser {
public:
    explicit Sectioniser(std::string_view text)
        : m_text(text)
    {
        for (std::string_view const line : text::each_line(text))
            m_starts.push_back(uint32_t(line.data() - text.data()));
        m_count = m_starts.size();
        m_starts.push_back(uint32_t(text.size()));
    }

    Sections run()
    {
        read_front_matter();
        while (m_at < m_count)
            read_line();
        std::ranges::move(m_writer.finish(), std::back_inserter(m_sections));
        return std::move(m_sections);
    }

private:
    std::string_view trimmed(size_t at) const { return at < m_count ? text::trim(lines(at, at + 1)) : ""; }

    void read_front_matter()
    {
        std::string_view const delimiter = trimmed(0);
        if (delimiter != "---" && delimiter != "+++")
            return;
        for (size_t end = 1; end < m_count; ++end) {
            if (trimmed(end) != delimiter)
                continue;
            if (end > 1)
                m_sections.push_back({"Frontmatter", std::string(lines(1, end))});
            m_at = end + 1;
            return;
        }
    }

    // reStructuredText marks titles with tildes below them; taken for a fence, they would swallow the rest of the text.
    bool underlines_line_above(std::string_view line) const
    {
        return m_at > 0 && run_length(line, '~') == line.size() && !trimmed(m_at - 1).empty()
            && text::char_len(trimmed(m_at - 1)) <= line.size();
    }

    void read_line()
    {
        std::string_view const line = trimmed(m_at);
        if ((m_fence.is_open() || !underlines_line_above(line)) && m_fence.takes(line)) {
            m_writer.add_line(lines(m_at, m_at + 1));
            ++m_at;
        } else if (size_t const level = underline_level(trimmed(m_at + 1));
                   level > 0 && !line.empty() && !line.starts_with('#') && line.size() <= MAX_HEADING_BYTES) {
            m_writer.add_heading(level, line, line);
            m_at += 2;
        } else if (auto const heading = hash_heading(line)) {
            m_writer.add_heading(heading->level, heading->title, line);
            ++m_at;
        } else if (is_table_line(line)) {
            size_t end = m_at;
            while (is_table_line(trimmed(end)))
                ++end;
            m_writer.add_block(lines(m_at, end));
            m_at = end;
        } else {
            m_writer.add_block(lines(m_at, m_at + 1));
            ++m_at;
        }
    }

    std::string_view lines(size_t from, size_t end) const
    {
        return text::trim_end_chars(m_text.substr(m_starts[from], m_starts[end] - m_starts[from]), "\r\n");
    }

    std::string_view m_text;
    std::vector<uint32_t> m_starts; // of the lines, and the end
    size_t m_count = 0;
    size_t m_at = 0;
    SectionWriter m_writer;
    Fence m_fence;
    Sections m_sections; // the front matter
};

// "title:" between the two "---" lines at the start of the file.
std::optional<std::string> title_in_front_matter(std::string_view text)
{
    text = text::trim_start(text);
    size_t const end = std::min(text.find('\n'), text.size());
    if (text::trim(text.substr(0, end)) != "---")
        return std::nullopt;
    for (std::string_view const line : text::each_line(text.substr(end))) {
        std::string_view const trimmed = text::trim(line);
        if (trimmed == "---" || trimmed == "...")
            break;
        if (!trimmed.starts_with("title:"))
            continue;
        std::string_view const value =
            text::trim(text::trim_chars(text::trim_chars(text::trim(trimmed.substr(6)), "\""), "'"));
        if (text::char_len(value) > 2)
            return std::string(value);
    }
    return std::nullopt;
}

std::optional<std::string> title_in_heading(std::string_view text)
{
    Fence fence;
    std::string_view above;
    for (std::string_view const line : text::each_line(text)) {
        std::string_view const trimmed = text::trim(line);
        std::string_view const title = trimmed.starts_with("# ") ? trimmed.substr(2)
            : underline_level(trimmed) == 1                      ? above
                                                                 : "";
        above = trimmed;
        if (fence.takes(trimmed) || title.empty())
            continue;
        std::string_view const value = text::trim(text::trim_chars(text::trim_chars(text::trim(title), "*"), "`"));
        if (text::char_len(value) >= 3 && !value.starts_with('[') && !value.starts_with("!["))
            return std::string(value);
    }
    return std::nullopt;
}

} // namespace

Sections extract_markdown(std::string_view text)
{
    return Sectioniser(text).run();
}

std::vector<std::string> titles_in(std::string_view text)
{
    std::vector<std::string> titles;
    for (auto const& title : {title_in_front_matter(text), title_in_heading(text)}) {
        if (title)
            titles.push_back(*title);
    }
    return titles;
}

} // namespace vembra::ingestor::extractors::markdown
