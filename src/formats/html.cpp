#include "formats/html.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "formats/page_styles.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace vembra::formats {

namespace {

constexpr size_t MIN_MAIN_CONTENT_BYTES = 240;
constexpr size_t MIN_PAGE_BYTES = 120;
constexpr std::string_view SPACE = " \t\r\n\f";
constexpr std::string_view SPACE_OR_END = " \t\r\n\f/>";
constexpr size_t MAX_NESTED_TABLES = 64; // text of deeper ones belongs to the innermost of these

size_t heading_level(std::string_view name)
{
    return name.size() == 2 && name[0] == 'h' && name[1] >= '1' && name[1] <= '6' ? size_t(name[1] - '0') : 0;
}

// Further elements that begin a line of their own; without it, the words around their tags would run together.
constexpr std::string_view BLOCKS[] = {"address", "article", "blockquote", "caption", "dd", "details", "dl", "dt",
    "fieldset", "figcaption", "figure", "form", "hr", "legend", "main", "ol", "option", "pre", "section", "summary",
    "select", "textarea", "ul"};

constexpr std::string_view EMPTY[] = {"area", "base", "br", "col", "embed", "hr", "img", "input", "link", "meta",
    "source", "track", "wbr"}; // elements that hold nothing

constexpr size_t MAX_SPAN = 1'000;
constexpr size_t MAX_SPANNED_CELLS = 100'000; // in a whole page

// How many columns or rows a cell fills, by its "colspan" or "rowspan".
size_t read_span(std::string_view tag, std::string_view attribute)
{
    size_t const at = text::find_ignoring_ascii_case(tag, attribute);
    if (at == tag.npos)
        return 1;
    std::string_view const value = text::trim_start_chars(tag.substr(at + attribute.size()), " =\"'");
    auto const span = text::number<size_t>(value.substr(0, value.find_first_not_of("0123456789")));
    return std::clamp<size_t>(span.value_or(1), 1, MAX_SPAN);
}

struct Tag {
    std::string name;
    bool is_closing = false;
    bool closes_itself = false;
};

Tag read_tag(std::string_view inside)
{
    inside = text::trim(inside);
    Tag tag {.is_closing = inside.starts_with('/'), .closes_itself = inside.ends_with('/')};
    inside = text::trim_start(text::trim_chars(inside, "/"));
    tag.name = text::ascii_lower(inside.substr(0, std::min(inside.find_first_of(SPACE), inside.size())));
    return tag;
}

bool hides_what_it_names(std::string_view attribute, std::string_view value)
{
    // In a style sheet this is often the way to close the gaps between elements that have a size of their own.
    static Pattern const TINY(R"((?i)\bfont-size\s*:\s*(?:0(?:px|pt|em|rem|%)?|1(?:px|pt))\s*(?:[;!]|$))");
    if (text::equals_ignoring_ascii_case(attribute, "hidden"))
        return !text::equals_ignoring_ascii_case(value, "until-found");
    return text::equals_ignoring_ascii_case(attribute, "style") && (declarations_hide(value) || TINY.found_in(value));
}

// Whether its author lets nobody see the element that begins with this tag. Only assistants would read it.
bool is_hidden(std::string_view tag, std::string_view inside, PageStyles const& styles)
{
    if (tag == "template") // scripts make something of it
        return !text::contains_ignoring_ascii_case(inside, "shadowroot");
    if (!styles.hide_something() && !text::contains_ignoring_ascii_case(inside, "hidden")
        && !text::contains_ignoring_ascii_case(inside, "style"))
        return false;
    std::string_view classes;
    std::string_view id;
    auto const take = [&](size_t end) {
        std::string_view const taken = inside.substr(0, std::min(end, inside.size()));
        inside.remove_prefix(taken.size());
        return taken;
    };
    take(inside.find_first_of(SPACE_OR_END)); // the name
    while (!inside.empty()) {
        take(inside.find_first_not_of(SPACE_OR_END));
        std::string_view const name = take(inside.find_first_of(" \t\r\n\f/>="));
        std::string_view value;
        if (std::string_view const rest = text::trim_start(inside); rest.starts_with('=')) {
            inside = text::trim_start(rest.substr(1));
            char const quote = inside.starts_with('"') || inside.starts_with('\'') ? inside.front() : '\0';
            if (quote)
                inside.remove_prefix(1);
            value = quote ? take(inside.find(quote)) : take(inside.find_first_of(SPACE));
            take(quote ? 1 : 0);
        }
        if (hides_what_it_names(name, value))
            return true;
        if (text::equals_ignoring_ascii_case(name, "class"))
            classes = value;
        else if (text::equals_ignoring_ascii_case(name, "id"))
            id = value;
    }
    return styles.hide_something() && styles.hide(tag, classes, id);
}

// In "a < b" the "<" is a character like others.
bool begins_tag(std::string_view text)
{
    return !text.empty() && (text::is_ascii_letter(text.front()) || text::contains("/!?", text.front()));
}

// A ">" in a quoted value doesn't end the tag, unless the quotes are broken: then the first one does.
size_t end_of_tag(std::string_view html, size_t at, size_t first_end)
{
    size_t end = first_end;
    while ((at = html.substr(0, end).find('=', at)) != html.npos) {
        at = html.find_first_not_of(SPACE, at + 1);
        if (html[at] != '"' && html[at] != '\'')
            continue;
        size_t const close = html.find(html[at], at + 1);
        at = close + 1;
        if (close < end)
            continue;
        bool const is_sound = close != html.npos && at < html.size() && text::contains(SPACE_OR_END, html[at]);
        end = is_sound ? html.find('>', at) : html.npos;
        if (end == html.npos)
            return first_end;
    }
    return end;
}

class Renderer {
public:
    Renderer(std::string_view html, PageStyles const& styles, bool main_content_only, bool in_main_content = false)
        : m_html(html)
        , m_styles(styles)
        , m_main_content_only(main_content_only)
        , m_open_articles(in_main_content)
    {
    }

    std::string run()
    {
        while (m_at < m_html.size())
            read_piece();
        while (!m_tables.empty())
            close_table();
        return tidied(m_output);
    }

private:
    // What an open table holds so far. Mail is laid out in tables within tables.
    struct Table {
        std::vector<std::vector<std::string>> rows;
        std::vector<std::string> row;
        std::string cell;
        bool in_cell = false;
        bool cell_goes_on = false; // its beginning was written out before an inner table
        size_t cell_columns = 1;
        size_t cell_rows = 1;
        std::vector<size_t> rows_below = {}; // that the last cell of each column fills, too
    };

    void read_piece()
    {
        if (m_html[m_at] != '<') {
            size_t const end = std::min(m_html.find('<', m_at), m_html.size());
            if (m_hidden.empty())
                add_text(decode_html_entities(m_html.substr(m_at, end - m_at)));
            m_at = end;
            return;
        }
        if (m_html.substr(m_at).starts_with("<!--")) {
            if (size_t const end = m_comment_ends.next(m_html, m_at + 4); end != m_html.npos) {
                m_at = end + 3;
                return;
            }
        }
        size_t const end = begins_tag(m_html.substr(m_at + 1)) ? m_tag_ends.next(m_html, m_at) : m_html.npos;
        if (end == m_html.npos) {
            ++m_at;
            return;
        }
        size_t const begin = m_at + 1;
        m_at = end_of_tag(m_html, begin, end);
        std::string_view const inside = m_html.substr(begin, m_at - begin);
        Tag const tag = read_tag(inside);
        ++m_at;
        if (!m_hidden.empty())
            pass_hidden(tag, begin - 1);
        else if (tag.is_closing)
            close(tag.name);
        else if (!tag.closes_itself && is_skipped(tag.name))
            skip_past_end_of(tag.name);
        else if (!is_one_of(tag.name, EMPTY) && is_hidden(tag.name, inside, m_styles))
            m_hidden = {tag.name};
        else
            open(tag.name, inside);
    }

    // Up to the end of the hidden element, or that of one around it where its own end tag was left out.
    void pass_hidden(Tag const& tag, size_t begin)
    {
        if (!tag.is_closing) {
            bool const is_next = m_hidden.size() == 1 && tag.name == m_hidden[0]
                && is_one_of(tag.name, {"p", "li", "td", "th", "tr", "dt", "dd", "option"});
            if (is_next)
                end_hidden(begin);
            else if (is_one_of(tag.name, {"script", "style"}))
                skip_past_end_of(tag.name);
            else if (!tag.closes_itself && !is_one_of(tag.name, EMPTY))
                m_hidden.push_back(tag.name);
            return;
        }
        auto const open = std::find(m_hidden.rbegin(), m_hidden.rend(), tag.name);
        if (open == m_hidden.rend())
            end_hidden(begin);
        else
            m_hidden.erase(std::prev(open.base()), m_hidden.end());
    }
    void end_hidden(size_t at) // and reads the tag there again
    {
        m_hidden.clear();
        m_at = at;
    }

    // Looks for the end tag alone: a "<" in a script begins no tag.
    void skip_past_end_of(std::string_view name)
    {
        std::string const end_tag = "</" + std::string(name);
        size_t at = text::find_ignoring_ascii_case(m_html, end_tag, m_at);
        while (at != m_html.npos && at + end_tag.size() < m_html.size()
            && !text::contains(SPACE_OR_END, m_html[at + end_tag.size()]))
            at = text::find_ignoring_ascii_case(m_html, end_tag, at + 1);
        size_t const end = at == m_html.npos ? m_html.npos : m_html.find('>', at);
        m_at = end == m_html.npos ? m_html.size() : end + 1;
    }

    bool is_skipped(std::string_view name) const
    {
        // The header of an article is its title, that of a page is the site's.
        return is_one_of(name, {"title", "script", "style", "noscript", "svg", "nav", "footer"})
            || (m_main_content_only && (name == "aside" || (name == "header" && m_open_articles == 0)));
    }

    void open(std::string_view name, std::string_view tag)
    {
        m_begins_link |= name == "a";
        m_is_raised |= name == "sup";
        m_open_articles += is_one_of(name, {"article", "main"});
        if (name == "pre" && !m_in_listing) {
            m_in_listing = true;
            m_listing_begin = in_cell() ? std::nullopt : std::optional(m_output.size());
        }
        if (size_t const level = heading_level(name)) {
            begin_marked_block("\n\n", std::string(level, '#') + " ");
            m_in_heading = !in_cell();
        } else if (name == "li")
            begin_marked_block("\n", "- ");
        else if (name == "br")
            in_cell() ? begin_block("") : add_text("\n");
        else if (is_one_of(name, {"p", "div"}))
            begin_block(m_output.empty() || m_output.ends_with('\n') ? "" : "\n\n");
        else if (is_one_of(name, BLOCKS))
            begin_block(m_output.ends_with('\n') ? "" : "\n");
        else if (name == "table")
            open_table();
        else if (name == "tr" && !m_tables.empty())
            end_row(m_tables.back());
        else if (is_one_of(name, {"td", "th"}) && !m_tables.empty()) {
            Table& table = m_tables.back();
            end_cell(table);
            table.in_cell = true;
            table.cell_columns = read_span(tag, "colspan");
            table.cell_rows = read_span(tag, "rowspan");
        }
    }

    void close(std::string_view name)
    {
        m_begins_link = false;
        m_open_articles -= m_open_articles > 0 && is_one_of(name, {"article", "main"});
        if (name == "pre") {
            m_in_listing = false;
            fence_listing();
        }
        if (heading_level(name) || name == "li")
            drop_unused_mark();
        if (heading_level(name) || is_one_of(name, {"p", "div", "li"}) || is_one_of(name, BLOCKS))
            begin_block(m_output.ends_with('\n') ? "" : "\n");
        else if (is_one_of(name, {"td", "th"}) && !m_tables.empty())
            close_cell(m_tables.back());
        else if (name == "tr" && !m_tables.empty())
            close_row(m_tables.back());
        else if (name == "table" && !m_tables.empty())
            close_table();
    }

    // A comment in a listing of code begins like a heading in Markdown.
    void fence_listing()
    {
        auto const begin = std::exchange(m_listing_begin, std::nullopt);
        if (!begin || *begin > m_output.size())
            return;
        std::string const listing(text::trim_chars(std::string_view(m_output).substr(*begin), "\r\n"));
        bool const has_false_headings = std::ranges::any_of(text::lines(listing), [](std::string_view line) {
            line = text::trim(line);
            return line.starts_with('#') || (line.size() >= 3 && line.find_first_not_of("-=") == line.npos);
        });
        if (has_false_headings && !text::contains(listing, "```"))
            m_output.replace(*begin, m_output.npos, "\n```\n" + listing + "\n```\n");
    }

    std::string& target() { return in_cell() ? m_tables.back().cell : m_output; }
    bool in_cell() const { return !m_tables.empty() && m_tables.back().in_cell; }

    void add_text(std::string text)
    {
        // Links to the heading that they stand in, as Sphinx and others make them.
        constexpr std::string_view SIGNS[] = {"¶", "§", "#", "🔗", "\uf0c1"};
        if (std::exchange(m_begins_link, false) && is_one_of(text::trim(text), SIGNS))
            return;
        if (std::exchange(m_is_raised, false))
            text.insert(0, mark_before_raised(target(), text));
        if ((in_cell() && !m_in_listing) || m_in_heading)
            std::replace(text.begin(), text.end(), '\n', ' ');
        target() += is_behind_mark() ? text::trim_start(text) : text;
    }

    void begin_block(std::string_view line_end)
    {
        if (in_cell()) {
            m_tables.back().cell += '\n';
        } else if (!is_behind_mark()) {
            m_output += line_end;
            m_in_heading = false;
        }
    }

    void begin_marked_block(std::string_view line_end, std::string const& mark)
    {
        drop_unused_mark();
        begin_block(line_end);
        if (in_cell())
            return;
        m_mark_begin = m_output.size();
        m_output += mark;
        m_mark_end = m_output.size();
    }

    // Whether a heading or an item of a list has begun and has no text yet.
    bool is_behind_mark() const { return m_mark_end > 0 && m_output.size() == m_mark_end && !in_cell(); }
    void drop_unused_mark()
    {
        if (is_behind_mark())
            m_output.resize(m_mark_begin);
        m_mark_end = 0;
    }

    void open_table()
    {
        if (m_tables.size() == MAX_NESTED_TABLES)
            return;
        if (!m_tables.empty()) {
            Table& outer = m_tables.back();
            bool const in_cell = outer.in_cell;
            end_row(outer);
            write(outer.rows);
            outer.in_cell = outer.cell_goes_on = in_cell;
        }
        m_tables.emplace_back();
    }

    // Many pages leave out the end tags of cells and rows.
    void end_cell(Table& table)
    {
        if (!text::trim(table.cell).empty())
            close_cell(table);
        table.cell.clear();
        table.in_cell = table.cell_goes_on = false;
    }

    void end_row(Table& table)
    {
        end_cell(table);
        close_row(table);
    }

    void close_cell(Table& table)
    {
        std::string cell = tidied(table.cell);
        if (!table.cell_goes_on || !cell.empty())
            add_cell(table, std::move(cell));
        table.cell.clear();
        table.in_cell = table.cell_goes_on = false;
    }

    // What a cell fills beside and below itself is empty, so that all others stay in their columns.
    void add_cell(Table& table, std::string text)
    {
        std::vector<size_t>& below = table.rows_below;
        for (; table.row.size() < below.size() && below[table.row.size()] > 0 && m_spanned_cells_left > 0;
             --m_spanned_cells_left) {
            --below[table.row.size()];
            table.row.emplace_back();
        }
        size_t const beside = std::min(std::exchange(table.cell_columns, 1) - 1, m_spanned_cells_left);
        m_spanned_cells_left -= beside;
        size_t const first = table.row.size();
        table.row.push_back(std::move(text));
        table.row.resize(table.row.size() + beside);
        size_t const rows = std::exchange(table.cell_rows, 1);
        if (rows > 1 && table.row.size() <= MAX_SPAN) {
            below.resize(std::max(below.size(), table.row.size()));
            std::fill_n(below.begin() + ptrdiff_t(first), beside + 1, rows - 1);
        }
    }

    void close_row(Table& table)
    {
        if (table.row.empty())
            return;
        for (size_t column = table.row.size(); column < table.rows_below.size(); ++column)
            table.rows_below[column] -= table.rows_below[column] > 0;
        table.rows.push_back(std::exchange(table.row, {}));
    }

    void close_table()
    {
        Table table = std::move(m_tables.back());
        m_tables.pop_back();
        end_row(table);
        write(table.rows);
    }

    // A table without two texts in any row only lays out the page, as in most mail, and its text flows on. In all
    // others a cell is one line.
    static std::string rendered(std::vector<std::vector<std::string>> rows)
    {
        bool const has_columns = std::any_of(rows.begin(), rows.end(), [](auto const& row) {
            return std::count_if(row.begin(), row.end(), [](auto const& cell) { return !cell.empty(); }) > 1;
        });
        PipeTable table;
        std::string text;
        for (auto& row : rows) {
            for (std::string& cell : row) {
                if (has_columns)
                    std::replace(cell.begin(), cell.end(), '\n', ' ');
                else if (!cell.empty())
                    (text += text.empty() ? "" : "\n") += cell;
            }
            if (has_columns)
                table.add_row(std::move(row));
        }
        return has_columns ? table.render() : text;
    }

    void write(std::vector<std::vector<std::string>>& rows)
    {
        std::string const text = rendered(std::exchange(rows, {}));
        if (text.empty())
            return begin_block(m_output.empty() || m_output.ends_with('\n') ? "" : "\n");
        if (!m_output.empty() && !m_output.ends_with('\n'))
            m_output += "\n\n";
        (m_output += text) += "\n\n";
    }

    // White space collapsed within lines; never more than one empty line in a row.
    static std::string tidied(std::string_view text)
    {
        std::string result;
        bool after_text = true;
        for (std::string_view line : text::each_line(text)) {
            std::string const tidy = text::collapse_white_space(line);
            if (!tidy.empty() || after_text)
                (result += tidy) += '\n';
            after_text = !tidy.empty();
        }
        return std::string(text::trim(result));
    }

    // Finds a mark again and again, and remembers when there is none any more: a page full of "<" stays cheap.
    struct Search {
        std::string_view mark;
        std::optional<size_t> found = std::nullopt;
        size_t next(std::string_view text, size_t from)
        {
            if (!found || (*found != text.npos && *found < from))
                found = text.find(mark, from);
            return *found;
        }
    };

    std::string_view m_html;
    PageStyles const& m_styles;
    bool m_main_content_only;
    size_t m_at = 0;
    Search m_tag_ends {">"};
    Search m_comment_ends {"-->"};
    std::string m_output;
    size_t m_mark_begin = 0;
    size_t m_mark_end = 0;
    bool m_in_heading = false;
    bool m_begins_link = false;
    bool m_is_raised = false;
    std::vector<std::string> m_hidden; // the open elements from the hidden one inwards
    bool m_in_listing = false; // where the lines of the file are those of the page
    std::optional<size_t> m_listing_begin; // in the output; none in a table
    size_t m_open_articles;
    std::vector<Table> m_tables;
    size_t m_spanned_cells_left = MAX_SPANNED_CELLS;
};

} // namespace

// A blog's page has several articles, and none of them is all of it.
static std::optional<std::string_view> find_only_element(std::string_view html, std::string_view tag)
{
    auto const found = find_element_inner(html, tag);
    bool const has_others = found && find_element_inner(html.substr(size_t(found->data() - html.data())), tag);
    return has_others ? std::nullopt : found;
}

std::string html_to_text(std::string_view html)
{
    std::string const title =
        text::collapse_white_space(decode_html_entities(find_element_inner(html, "title").value_or("")));
    PageStyles const styles(html);
    auto main = find_only_element(html, "main");
    if (!main)
        main = find_only_element(html, "article");
    if (main) {
        std::string text = Renderer(*main, styles, true, true).run();
        if (text.size() >= MIN_MAIN_CONTENT_BYTES)
            return prepend_page_title(std::move(text), title);
    }
    std::string text = Renderer(html, styles, true).run();
    if (text.size() < MIN_PAGE_BYTES)
        text = Renderer(html, styles, false).run();
    if (text.empty())
        return title;
    return prepend_page_title(std::move(text), title);
}

std::string render_html_text(std::string_view html, bool main_content_only)
{
    return Renderer(html, PageStyles(html), main_content_only).run();
}

std::optional<std::string_view> find_element_inner(std::string_view html, std::string_view tag)
{
    size_t const start = text::find_ignoring_ascii_case(html, "<" + std::string(tag));
    if (start == html.npos)
        return std::nullopt;
    size_t const name_end = start + 1 + tag.size();
    if (name_end >= html.size() || !text::contains("\t\n\r >", html[name_end]))
        return std::nullopt;
    size_t const inner = html.find('>', name_end);
    if (inner == html.npos)
        return std::nullopt;
    size_t const end = text::find_ignoring_ascii_case(html, "</" + std::string(tag) + ">", inner + 1);
    if (end == html.npos)
        return std::nullopt;
    return html.substr(inner + 1, end - inner - 1);
}

std::string prepend_page_title(std::string text, std::string_view title)
{
    title = text::trim(title);
    std::string_view const trimmed = text::trim(text);
    if (trimmed.empty() || title.empty())
        return text;
    std::string_view const first_line = text::trim(trimmed.substr(0, trimmed.find('\n')));
    if (first_line.starts_with("# ")) {
        std::string const heading = text::ascii_lower(text::trim(first_line.substr(2)));
        std::string const wanted = text::ascii_lower(title);
        if (!heading.starts_with("from wikipedia")
            && (text::contains(heading, wanted) || (heading.size() >= 6 && text::contains(wanted, heading))))
            return text;
    }
    return "# " + std::string(title) + "\n\n" + text;
}

} // namespace vembra::formats
