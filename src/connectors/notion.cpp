#include "connectors/service.h"

#include "base/pause.h"
#include "base/text.h"
#include "net/json_request.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::connectors {

using net::Json;
using net::part_at;
using net::text_at;

namespace {
constexpr int DEEPEST = 8;

Result<Json> ask(Session& session, net::HttpRequest request, Wording const& wording)
{
    request.headers.push_back({"Notion-Version", "2022-06-28"});
    return session.ask(std::move(request), wording);
}

// Long pages are asked for in many pieces, so a short pause mustn't end them.
Result<Json> ask_patiently(Session& session, net::HttpRequest const& request, Wording wording)
{
    constexpr int64_t LONGEST_PAUSE = 5;
    auto answer = ask(session, request, wording);
    if (answer || answer.error().code != ErrorCode::Busy
        || !pause(session.stop(), std::chrono::seconds(std::min(session.pause_seconds(), LONGEST_PAUSE))))
        return answer;
    wording.unsent = "Notion block retry failed: ";
    return ask(session, request, wording);
}

std::string text_of_pieces(Json const& pieces)
{
    std::string text;
    for (Json const& piece : pieces)
        text += text_at(piece, "/plain_text");
    return text;
}

// A block as a line of Markdown; empty when it holds nothing to read.
std::string line_of(Json const& block, int depth)
{
    std::string const type = text_at(block, "/type"); // empty for what is no block at all
    if (type.empty())
        return {};
    if (type == "divider")
        return "---";
    Json const content = block.value(type, Json());
    std::string text = text_of_pieces(part_at(content, "/rich_text"));
    for (Json const& cell : part_at(content, "/cells")) // of a table's row
        text += (text.empty() ? "" : " | ") + text_of_pieces(cell);
    if (text.empty())
        return {};
    if (type == "code")
        return fmt::format("```{}\n{}\n```", text_at(content, "/language"), text);
    constexpr std::pair<std::string_view, std::string_view> HEADINGS[] = {
        {"heading_1", "# "}, {"heading_2", "## "}, {"heading_3", "### "}};
    for (auto const& [name, mark] : HEADINGS) {
        if (type == name)
            return std::string(mark) + text;
    }
    constexpr std::pair<std::string_view, std::string_view> INDENTED[] = {
        {"bulleted_list_item", "- "}, {"numbered_list_item", "1. "}, {"quote", "> "}, {"callout", "> "}};
    std::string const indent(size_t(depth) * 2, ' ');
    if (type == "to_do")
        return fmt::format("{}- [{}] {}", indent, part_at(content, "/checked") == true ? "x" : " ", text);
    for (auto const& [name, mark] : INDENTED) {
        if (type == name)
            return fmt::format("{}{}{}", indent, mark, text);
    }
    return indent + text;
}

// The text of a page, or of what is indented below a block. A page may ask for no more than is left.
Result<std::string> render_block_children(Session& session, std::string const& block_id, int depth, int& requests_left)
{
    constexpr int MOST_REQUESTS = 10;
    static Wording const WORDING = {"Notion block fetch failed: ", "Notion blocks HTTP ", "Notion blocks JSON: "};
    std::vector<std::string> lines;
    std::string from;
    for (int requests = 0; requests < MOST_REQUESTS && requests_left > 0; ++requests) {
        --requests_left;
        std::string const url = fmt::format("{}/v1/blocks/{}/children?page_size=50{}{}", session.endpoints().notion,
            net::percent_encoded(block_id), from.empty() ? "" : "&start_cursor=", net::percent_encoded(from));
        Json const answer = TRY(ask_patiently(session, {.url = url}, WORDING));
        for (Json const& block : part_at(answer, "/results")) {
            if (std::string line = line_of(block, depth); !line.empty())
                lines.push_back(std::move(line));
            std::string const id = text_at(block, "/id");
            if (part_at(block, "/has_children") != true || id.empty() || depth >= DEEPEST)
                continue;
            auto below = render_block_children(session, id, depth + 1, requests_left);
            if (below && !text::trim(*below).empty())
                lines.push_back(std::move(*below));
            else if (!below && is_passing(below.error()))
                return below; // otherwise the page would be kept without it until somebody edits it
        }
        from = text::trim(text_at(answer, "/next_cursor"));
        if (part_at(answer, "/has_more") != true || from.empty())
            break;
    }
    return text::join(lines, "\n");
}

std::string title_of(Json const& page, std::string const& id)
{
    for (Json const& property : part_at(page, "/properties")) {
        std::string const title = text_of_pieces(part_at(property, "/title"));
        if (text_at(property, "/type") == "title" && !text::trim(title).empty())
            return std::string(text::trim(title));
    }
    return "Notion Page " + id;
}

Result<SyncedItem> item_of(Session& session, Json const& page, std::string const& id)
{
    std::string const url = web_address(text_at(page, "/url"));
    int requests_left = 200;
    auto const text = render_block_children(session, id, 0, requests_left);
    if (!text && is_passing(text.error()))
        return fail(text.error());
    bool const is_empty = !text || text::trim(*text).empty();
    return SyncedItem {
        .external_id = id,
        .title = title_of(page, id),
        .content = is_empty ? "Synced Notion page: " + url : fmt::format("{}\n\nSource: {}", *text, url),
        .url = url,
        .changed = text_at(page, "/last_edited_time"),
    };
}

Result<Source::Page> read_pages(Session& session, std::string const& from, std::string const& known)
{
    Json body = {{"filter", {{"property", "object"}, {"value", "page"}}}, {"page_size", 15},
        {"sort", {{"timestamp", "last_edited_time"}, {"direction", "descending"}}}};
    if (!from.empty())
        body["start_cursor"] = from;
    Json const answer =
        TRY(ask(session, net::json_post(session.endpoints().notion + "/v1/search", body), wording_of_sync("Notion")));
    Source::Page result;
    for (Json const& page : part_at(answer, "/results")) {
        std::string const id(text::trim(text_at(page, "/id")));
        if (id.empty())
            continue;
        // The time is told in whole minutes, so those of the last one are read again.
        if (text_at(page, "/last_edited_time") < known)
            return result;
        result.items.push_back(TRY(item_of(session, page, id)));
    }
    if (part_at(answer, "/has_more") == true)
        result.next = text_at(answer, "/next_cursor");
    return result;
}
} // namespace

Sources notion_sources(Session& session, std::string_view)
{
    return std::vector<Source> {{
        .read = [&session](
                    std::string const& from, std::string const& known) { return read_pages(session, from, known); },
        // A page that can't be seen any more may only be shared no longer. One that is thrown away says so.
        .has = [&session](std::string const& id) -> Result<bool> {
            auto const page = ask(session,
                {.url = fmt::format("{}/v1/pages/{}", session.endpoints().notion, net::percent_encoded(id))},
                wording_of_sync("Notion"));
            if (!page && is_passing(page.error()))
                return fail(page.error());
            return !page || (part_at(*page, "/in_trash") != true && part_at(*page, "/archived") != true);
        },
    }};
}

} // namespace vembra::connectors
