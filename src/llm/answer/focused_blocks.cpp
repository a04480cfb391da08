#include "llm/answer/focused_blocks.h"

#include "base/text.h"
#include "llm/answer/document_authors.h"
#include "llm/answer/passage_layout.h"
#include "llm/answer/passage_text.h"
#include "llm/answer/replies.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view WORKSPACE_LABEL = "Neural Workspace Intelligence";
constexpr std::string_view WORKSPACE_TITLE = "### 🚀 Neural Workspace & Project Intelligence";
constexpr std::string_view WORKSPACE_SUMMARY = "**Executive Architecture & Overview:**";
constexpr std::string_view WORKSPACE_FACTS[] = {"**Domain:**", "**Primary Objective:**", "**Active Focus State:**",
    "**Tech Stack & Tools:**", "**Key Components & Artifacts:**", "**Methodologies & Patterns:**"};
constexpr std::string_view WORKSPACE_LISTS[] = {"**Recent Achievements:**", "**Next Steps & Active Tasks:**", "-"};
constexpr std::string_view OVERVIEW_LABEL = "Neural Intelligence Overview";
constexpr std::string_view OVERVIEW_TITLE = "### 📄 Vivade Duvavada Daviverovode Overview";
constexpr std::string_view HEADINGS[] = {"**", "###"};
constexpr size_t SHORTEST_QUOTE = 41;
constexpr size_t LONGEST_ABSTRACT = 600;
constexpr size_t SHORTEST_KEY_SENTENCE = 25;
constexpr size_t LONGEST_KEY_SENTENCE = 300;

std::string read_workspace_overview(std::string_view snippet)
{
    std::string block;
    std::vector<std::string_view> const lines = text::lines(snippet);
    for (size_t i = 0; i < lines.size(); ++i) {
        std::string_view const line = text::trim(lines[i]);
        if (line.starts_with(WORKSPACE_TITLE) && line.substr(WORKSPACE_TITLE.size()).starts_with(':')) {
            block += fmt::format("**Project:** {}\n\n", text::trim(line.substr(WORKSPACE_TITLE.size() + 1)));
        } else if (text::starts_with_any(line, WORKSPACE_FACTS)) {
            block += fmt::format("{}\n\n", line);
        } else if (line.starts_with(WORKSPACE_SUMMARY)) {
            block += fmt::format("{}\n", WORKSPACE_SUMMARY);
            if (std::string_view const next = ++i < lines.size() ? text::trim(lines[i]) : ""; !next.empty())
                block += fmt::format("> {}\n\n", next);
        } else if (text::starts_with_any(line, WORKSPACE_LISTS)) {
            block += fmt::format("{}\n", line);
        }
    }
    return std::string(text::trim(block));
}

// The lines below a heading of an overview, up to the next one.
std::vector<std::string_view> lines_below(std::string_view snippet, std::string_view heading)
{
    std::vector<std::string_view> found;
    bool below = false;
    for (std::string_view line : text::lines(snippet)) {
        line = text::trim(line);
        if (below && text::starts_with_any(line, HEADINGS))
            break;
        if (below && !line.empty())
            found.push_back(line);
        below |= line.starts_with(heading);
    }
    return found;
}

std::string summary_in_overview(ChatCitation const& citation)
{
    if (citation.locator_label != OVERVIEW_LABEL && !text::contains(citation.snippet, OVERVIEW_TITLE))
        return {};
    std::string const summary = text::join(lines_below(citation.snippet, "**Executive Summary:**"), " ");
    if (summary.empty())
        return {};
    std::vector<std::string_view> takeaways = lines_below(citation.snippet, "**Key Takeaways:**");
    std::erase_if(takeaways, [](std::string_view line) { return !line.starts_with('-'); });
    return takeaways.empty() ? fmt::format("> {}", summary)
                             : fmt::format("> {}\n\n**Key Takeaways:**\n{}", summary, text::join(takeaways, "\n"));
}

std::string abstract_in(ChatCitation const& citation)
{
    constexpr std::string_view ABSTRACT = "Abstract";
    std::string_view const snippet = citation.snippet;
    size_t const at = snippet.find(ABSTRACT);
    if (at == snippet.npos)
        return {};
    std::string_view const rest = text::trim_start(snippet.substr(at + ABSTRACT.size()));
    std::string const text = one_line(rest.substr(0, rest.find("\n\n")));
    std::string_view const abstract =
        text::trim(std::string_view(text).substr(0, text::char_boundary(text, LONGEST_ABSTRACT)));
    return abstract.size() >= SHORTEST_QUOTE ? fmt::format("> {}", abstract) : "";
}

bool is_quotable(std::string_view sentence)
{
    return sentence.size() >= SHORTEST_KEY_SENTENCE && text::char_len(sentence) <= LONGEST_KEY_SENTENCE
        && !sentence.starts_with("**") && !text::contains(sentence, "[REDACTED_UNTRUSTED");
}

std::string first_sentence_of(ChatCitation const& citation)
{
    for (std::string const& sentence : sentences_with_layout(citation.snippet)) {
        if (sentence.size() >= SHORTEST_QUOTE && is_quotable(sentence))
            return fmt::format("> {}", sentence);
    }
    return {};
}

std::string first_of(Citations const& documents, std::string (*read)(ChatCitation const&))
{
    for (ChatCitation const* document : documents) {
        if (std::string text = read(*document); !text.empty())
            return text;
    }
    return {};
}

std::string with_heading(std::string_view heading, std::string_view text)
{
    return text::trim(text).empty() ? "" : fmt::format("{}\n\n{}\n\n", heading, text);
}
} // namespace

std::string show_locations(Citations const& citations)
{
    constexpr size_t MOST = 3;
    std::string text;
    size_t shown = 0;
    for (ChatCitation const* citation : citations) {
        std::string_view const path = text::trim(citation->file_path_or_url);
        if (shown == MOST || !is_path_or_link(path) || path.ends_with(".exe") || path.ends_with(".EXE"))
            continue;
        text += fmt::format("- **[{}] {}**:\n  `{}`\n\n", citation->citation_index, citation->title, path);
        ++shown;
    }
    return shown == 0 ? "" : replies::LOCATIONS + text;
}

std::string show_workspace_overview(Citations const& documents)
{
    for (ChatCitation const* document : documents) {
        if (document->locator_label != WORKSPACE_LABEL && !text::contains(document->snippet, WORKSPACE_TITLE))
            continue;
        if (std::string const block = read_workspace_overview(document->snippet); !block.empty())
            return with_heading("#### 🚀 Autonomous Workspace & Project Intelligence", block);
    }
    return {};
}

std::string show_works_of(std::string_view author, Citations const& documents)
{
    std::map<std::string, Citations> by_document;
    for (ChatCitation const* document : documents)
        by_document[document->file_path_or_url.empty() ? document->title : document->file_path_or_url].push_back(
            document);
    for (auto const& [path, passages] : by_document) {
        auto const found = find_document_authors(passages);
        if (!found)
            continue;
        auto const match = std::find_if(found->authors.begin(), found->authors.end(),
            [&](std::string const& name) { return text::contains(text::ascii_lower(name), author); });
        if (match != found->authors.end())
            return fmt::format("#### 👤 Direct Answer: Author Match\n\nThe paper authored by **{}** is:\n\n• **{}**\n\n"
                               "**Authors:** {}\n\n*Source:* `{}` ({})\n\n",
                *match, found->document_title, text::join(found->authors, ", "), found->document_title,
                found->source_label);
    }
    return {};
}

std::string say_no_works_of(std::string_view author)
{
    return fmt::format(
        "#### 🔍 No Document Found for Author \"{0}\"\n\nI searched your indexed vault documents, but found "
        "no paper authored by **{0}**.\n\n",
        author);
}

std::string show_authors(Citations const& documents)
{
    auto const found = find_document_authors(documents);
    if (!found)
        return {};
    std::string text =
        fmt::format("#### 👤 Direct Answer: Author(s)\n\nThe author(s) of **{}** are:\n", found->document_title);
    for (std::string const& author : found->authors)
        text += fmt::format("• **{}**\n", author);
    return text + fmt::format("\n*Source:* `{}` ({})\n\n", found->document_title, found->source_label);
}

std::string show_summary(
    KeySentences const& sentences, Citations const& documents, std::vector<std::string> const& excluded)
{
    std::string summary = first_of(documents, summary_in_overview);
    if (summary.empty())
        summary = first_of(documents, abstract_in);
    if (std::string const sentence = summary.empty() ? sentences.answer_in(documents) : ""; !sentence.empty())
        summary = "> " + sentence;
    if (summary.empty())
        summary = first_sentence_of(*documents.front());
    return with_heading("#### 📋 Direct Summary & Overview", remove_excluded_sentences(summary, excluded));
}

} // namespace vembra::llm
