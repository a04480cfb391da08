#include "llm/answer/grounded_synthesis.h"

#include "base/text.h"
#include "llm/answer/activity_timeline.h"
#include "llm/answer/excerpt.h"
#include "llm/answer/focused_blocks.h"
#include "llm/answer/passage_text.h"
#include "llm/answer/question_flags.h"
#include "llm/answer/resume_profile.h"
#include "rag/query/document_names.h"
#include "rag/query/phrases.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view RESUME_QUESTION_WORDS[] = {"whose", "what", "who"};

// Where the question names documents and some citations are of them, only those count.
void keep_named_documents(Citations& citations, rag::DocumentNames names)
{
    for (ChatCitation const* one : citations)
        names.note_existing(one->file_path_or_url, one->title);
    Citations named;
    std::copy_if(citations.begin(), citations.end(), std::back_inserter(named),
        [&](ChatCitation const* one) { return names.match(one->file_path_or_url, one->title); });
    if (!named.empty())
        citations = std::move(named);
}

// Behind the passages that answer come those that only share a word with the question.
Citations near_the_best(Citations citations)
{
    constexpr float LEAST_SHARE = 0.7F;
    float const least = LEAST_SHARE * citations.front()->score;
    std::erase_if(citations, [&](ChatCitation const* one) { return one->score < least; });
    return citations;
}

// Only two passages are shown, and one of them is where the quote stands.
void show_early(Citations& documents, ChatCitation const* source)
{
    auto const at = std::find(documents.begin(), documents.end(), source);
    if (at != documents.end() && at - documents.begin() > 1)
        std::rotate(documents.begin() + 1, at, at + 1);
}

std::string table_cell(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "|", "\\|"), "\n", " ");
}

// The documents, laid out for the kind of answer that was asked for.
class Passages {
public:
    Passages(WantedWords const& wanted, Citations const& documents, SynthesisStyle const& style)
        : m_wanted(wanted)
        , m_documents(documents)
        , m_style(style)
    {
    }

    std::string write() const
    {
        using enum rag::TaskArchetype;
        if (m_documents.size() >= 2
            && (m_style.archetype == Comparison || m_style.format == rag::AnswerFormat::MarkdownTable))
            return write_comparison();
        if (m_style.archetype == SummaryGlobal || m_style.format == rag::AnswerFormat::BulletList)
            return write_brief();
        return write_passages();
    }

private:
    bool is_excluded(ChatCitation const& one) const
    {
        return mentions_any_term(m_style.exclusions, one.title, one.locator_label.value_or(""));
    }

    std::string excerpt(ChatCitation const& one, size_t most_characters) const
    {
        return remove_excluded_sentences(passage_excerpt(one, most_characters, m_wanted), m_style.exclusions);
    }

    std::string short_excerpt(ChatCitation const& one, size_t most_characters) const
    {
        return text::collapse_white_space(excerpt(one, most_characters));
    }

    // Passages come with their neighbours, so two of one document overlap.
    static std::string without_paragraphs_of(std::string_view shown, std::string_view said)
    {
        std::vector<std::string_view> paragraphs = text::split(said, "\n\n");
        std::erase_if(paragraphs, [&](std::string_view paragraph) { return text::contains(shown, paragraph); });
        return text::join(paragraphs, "\n\n");
    }

    static std::string quoted(ChatCitation const& one, std::string_view said)
    {
        std::string_view const fence = text::contains(said, "```") ? "~~~" : "```";
        std::string const block =
            layout_of(one) == Layout::Prose ? std::string(said) : fmt::format("{0}\n{1}\n{0}", fence, said);
        return text::replace_all(text::replace_all("> " + block, "\n", "\n> "), "> \n", ">\n");
    }

    std::string write_comparison() const
    {
        constexpr size_t MOST = 4;
        std::string table = "#### 📊 Grounded Comparison\n\n| Ref | Source | Locator | Key Evidence |\n"
                            "| :--- | :--- | :--- | :--- |\n";
        std::string takeaways;
        for (size_t i = 0; i < std::min(m_documents.size(), MOST); ++i) {
            ChatCitation const& one = *m_documents[i];
            if (is_excluded(one))
                continue;
            table += fmt::format("| [{}] | **{}** | {} | {} |\n", one.citation_index, table_cell(one.title),
                table_cell(one.locator_label.value_or("-")), table_cell(short_excerpt(one, 220)));
            if (std::string const takeaway = short_excerpt(one, 240); !takeaway.empty())
                takeaways += fmt::format("- **[{}] {}:** {}\n", one.citation_index, one.title, takeaway);
        }
        return table + "\n**Key Takeaways:**\n" + takeaways + "\n";
    }

    // "3 bullet points"
    size_t bullet_count() const
    {
        for (std::string_view word : text::words(m_style.length_limit.value_or(""))) {
            size_t count = 0;
            auto const [end, error] = std::from_chars(word.data(), word.data() + word.size(), count);
            if (error == std::errc() && end == word.data() + word.size())
                return std::clamp<size_t>(count, 1, 10);
        }
        return 5;
    }

    std::string write_brief() const
    {
        std::string text = "#### 📋 Executive Brief\n\n";
        size_t left = bullet_count();
        for (ChatCitation const* one : m_documents) {
            std::string const said = left == 0 || is_excluded(*one) ? "" : short_excerpt(*one, 320);
            if (said.empty())
                continue;
            text += fmt::format(
                "- **[{}] {}{}:** {}\n", one->citation_index, one->title, in_brackets(one->locator_label), said);
            --left;
        }
        return text + "\n";
    }

    std::string write_passages() const
    {
        std::string text = "#### 📄 Document Knowledge & Passages\n\n";
        size_t left = 2;
        std::string shown;
        for (ChatCitation const* one : m_documents) {
            size_t const most = m_style.archetype == rag::TaskArchetype::Explanation ? 1200 : 480;
            std::string const said =
                left == 0 || is_excluded(*one) ? "" : without_paragraphs_of(shown, excerpt(*one, most));
            if (said.empty())
                continue;
            text += fmt::format("**[{}] {}**{}\n\n{}\n\n", one->citation_index, one->title,
                behind_bullet(one->locator_label), quoted(*one, said));
            if (std::string_view const path = text::trim(one->file_path_or_url); is_path_or_link(path))
                text += fmt::format("*Source file:* `{}`\n\n", path);
            shown += said + "\n\n";
            --left;
        }
        return text;
    }

    WantedWords const& m_wanted;
    Citations const& m_documents;
    SynthesisStyle const& m_style;
};

// The one thing that some questions ask for.
std::string answer_directly(std::string_view lowered, QuestionFlags const& flags, Citations const& documents)
{
    if (std::string overview = flags.project ? show_workspace_overview(documents) : ""; !overview.empty())
        return overview;
    Citations const resumes = flags.resume ? select_resumes(documents) : Citations();
    if (!resumes.empty() && (flags.author || flags.summary || rag::contains_any(lowered, RESUME_QUESTION_WORDS)))
        return fmt::format("#### 👤 Grounded Resume Intelligence\n\n{}\n\n", text::trim(describe_resume(resumes)));
    if (!flags.author)
        return {};
    auto const author = author_named_in(lowered);
    return author ? show_works_of(*author, documents) : show_authors(documents);
}

std::string answer_from_documents(std::string_view lowered, QuestionFlags const& flags, Citations documents,
    WantedWords const& wanted, SynthesisStyle const& style)
{
    std::string answer = answer_directly(lowered, flags, documents);
    if (flags.author && !answer.empty())
        return answer;
    if (answer.empty()) {
        if (auto const author = flags.author ? author_named_in(lowered) : std::nullopt) {
            answer = say_no_works_of(*author);
        } else {
            Quote const quote = show_quote(wanted, flags.summary, documents, style.exclusions);
            answer = quote.block;
            show_early(documents, quote.source);
        }
    }
    return answer + Passages(wanted, documents, style).write();
}
} // namespace

std::string synthesize_grounded_answer(std::string_view question, Citations const& citations, TimeZone const& zone,
    SynthesisStyle const& style, rag::ScopeDirectives const& scope)
{
    std::string const lowered = text::ascii_lower(question);
    QuestionFlags flags(lowered);
    std::vector<std::string> targets = scope.doc_scopes;
    targets.insert(targets.end(), scope.file_scopes.begin(), scope.file_scopes.end());
    rag::DocumentNames const names(targets);
    Citations documents;
    Citations activity;
    for (ChatCitation const* one : style.is_in_parts ? citations : near_the_best(citations))
        (is_activity(*one) ? activity : documents).push_back(one);
    keep_named_documents(documents, names);
    keep_named_documents(activity, names);
    flags.resume |= std::any_of(targets.begin(), targets.end(),
        [](std::string const& target) { return speaks_of_resume(text::ascii_lower(target)); });

    std::string answer = fmt::format("### Grounded Synthesis for \"{}\"\n\n", rag::short_question(question));
    if (flags.location) {
        Citations located = citations;
        keep_named_documents(located, names);
        answer += show_locations(located);
    }
    if (!documents.empty())
        answer += answer_from_documents(lowered, flags, documents, WantedWords(question, citations), style);
    if (!activity.empty())
        answer += list_activity(question, activity, !documents.empty(), zone);
    return answer
        + fmt::format("---\n*Grounded offline synthesis generated from {} verified citations in your encrypted local "
                      "vault.*",
            citations.size());
}

} // namespace vembra::llm
