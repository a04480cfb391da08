#include "llm/answer/grounded_synthesis.h"

#include "base/text.h"
#include "llm/answer/activity_timeline.h"
#include "llm/answer/document_authors.h"
#include "llm/answer/focused_blocks.h"
#include "llm/answer/passage_layout.h"
#include "llm/answer/passage_text.h"
#include "llm/answer/question_flags.h"
#include "llm/answer/replies.h"
#include "llm/answer/resume_profile.h"
#include "rag/query/own_work.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>

namespace vembra::llm {

namespace {
using records::ChatCitation;

constexpr std::string_view ONE_SENTENCE = "1 sentence"; // as wishes for lengths are written
constexpr std::string_view RESUME_QUESTION_WORDS[] = {"whose", "what", "who"};

// Where some citations are of the documents that the question names, only those count.
void keep_named(Citations& citations, std::vector<std::string> const& names)
{
    Citations named;
    std::ranges::copy_if(citations, std::back_inserter(named), [&](ChatCitation const* one) {
        std::string const title = without_separators(one->title);
        std::string const path = without_separators(one->file_path_or_url);
        return std::ranges::any_of(
            names, [&](std::string const& name) { return text::contains(title, name) || text::contains(path, name); });
    });
    if (!named.empty())
        citations = std::move(named);
}

std::string table_cell(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "|", "\\|"), "\n", " ");
}

// A search gives as many passages as there are, also those that only share a word with the question.
Citations fitting(Citations const& documents, KeySentences const& sentences, rag::TaskArchetype archetype)
{
    constexpr double AS_GOOD = 0.75; // as the first
    constexpr double AS_GOOD_AS_PART = 0.5; // each tells one side of a comparison
    double const least = documents.empty() ? 0
                                           : sentences.share_of(*documents.front())
            * (archetype == rag::TaskArchetype::Comparison ? AS_GOOD_AS_PART : AS_GOOD);
    auto const is_named = [&](ChatCitation const* one) { return sentences.name(*one); };
    bool const names_some = std::ranges::any_of(documents, is_named);
    Citations result;
    std::ranges::copy_if(documents, std::back_inserter(result),
        [&](ChatCitation const* one) { return names_some ? is_named(one) : sentences.share_of(*one) >= least; });
    return result;
}

// The documents, laid out for the kind of answer that was asked for.
class Passages {
public:
    Passages(KeySentences const& sentences, Citations const& documents, SynthesisStyle const& style)
        : m_sentences(sentences)
        , m_documents(documents)
        , m_style(style)
    {
        // What was written about a document repeats it.
        auto const is_quoted = [](ChatCitation const* one) { return !is_overview(*one); };
        if (std::ranges::any_of(m_documents, is_quoted))
            std::erase_if(m_documents, std::not_fn(is_quoted));
        if (style.archetype == rag::TaskArchetype::Comparison || sentences.asks_for_list())
            m_documents = once_per_path(m_documents);
    }

    std::string write() const
    {
        using enum rag::TaskArchetype;
        if (m_documents.size() >= 2
            && (m_style.archetype == Comparison || m_style.format == rag::AnswerFormat::MarkdownTable))
            return write_comparison();
        if ((m_style.archetype == SummaryGlobal && m_documents.size() > 1)
            || m_style.format == rag::AnswerFormat::BulletList || m_sentences.asks_for_list())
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
        return remove_excluded_sentences(passage_excerpt(one.snippet, most_characters), m_style.exclusions);
    }

    // The sentence that fits the question, or else how the passage begins.
    std::string evidence(ChatCitation const& one, size_t most_characters) const
    {
        std::string const said = remove_excluded_sentences(m_sentences.nearest_in({&one}), m_style.exclusions);
        return said.empty() ? excerpt(one, most_characters) : said;
    }

    std::string write_comparison() const
    {
        constexpr size_t MOST = 4;
        std::string table = replies::COMPARISON;
        std::string takeaways;
        for (size_t i = 0; i < std::min(m_documents.size(), MOST); ++i) {
            ChatCitation const& one = *m_documents[i];
            if (is_excluded(one))
                continue;
            table += fmt::format("| [{}] | **{}** | {} | {} |\n", one.citation_index, table_cell(one.title),
                table_cell(one.locator_label.value_or("-")), table_cell(evidence(one, 220)));
            if (std::string const takeaway = excerpt(one, 240); !takeaway.empty())
                takeaways += fmt::format("- **[{}] {}:** {}\n", one.citation_index, one.title, takeaway);
        }
        return table + "\n**Key Takeaways:**\n" + takeaways + "\n";
    }

    // "3 bullet points"
    size_t bullet_count() const
    {
        std::string const limit = m_style.length_limit.value_or("");
        for (std::string_view word : text::words(limit)) {
            if (auto const count = text::number<size_t>(word))
                return std::clamp<size_t>(*count, 1, 10);
        }
        return 5;
    }

    std::string write_brief() const
    {
        std::string text = replies::BRIEF;
        size_t left = bullet_count();
        for (ChatCitation const* one : m_documents) {
            std::string const said = left == 0 || is_excluded(*one) ? "" : evidence(*one, 320);
            if (said.empty())
                continue;
            text += fmt::format(
                "- **[{}] {}{}:** {}\n", one->citation_index, one->title, in_brackets(one->locator_label), said);
            --left;
        }
        return text;
    }

    std::string write_passages() const
    {
        std::string text = replies::PASSAGES;
        size_t left = 2;
        for (ChatCitation const* one : m_documents) {
            size_t const most = m_style.archetype == rag::TaskArchetype::Explanation ? 1200 : 600;
            std::string const said = left == 0 || is_excluded(*one)
                ? ""
                : remove_excluded_sentences(passage_quote(one->snippet, most), m_style.exclusions);
            if (said.empty())
                continue;
            text += fmt::format("**[{}] {}**{}\n\n> {}\n\n", one->citation_index, one->title,
                behind_bullet(one->locator_label), text::replace_all(said, "\n", "  \n> "));
            if (std::string_view const path = text::trim(one->file_path_or_url); is_path_or_link(path))
                text += fmt::format("*Source file:* `{}`\n\n", path);
            --left;
        }
        return text;
    }

    KeySentences const& m_sentences;
    Citations m_documents;
    SynthesisStyle const& m_style;
};

// What the question asks for, when the passages hold it.
std::string answer_directly(std::string_view lowered, QuestionFlags const& flags, KeySentences const& sentences,
    Citations const& documents, SynthesisStyle const& style)
{
    if (std::string overview = flags.project ? show_workspace_overview(documents) : ""; !overview.empty())
        return overview;
    if (flags.resume && (flags.author || flags.summary || text::contains_any(lowered, RESUME_QUESTION_WORDS)))
        return fmt::format("#### 👤 Grounded Resume Intelligence\n\n{}\n\n", text::trim(describe_resume(documents)));
    if (flags.author) {
        if (auto const author = author_named_in(lowered))
            return show_works_of(*author, documents);
        if (std::string authors = show_authors(documents); !authors.empty())
            return authors;
    }
    if (flags.summary)
        return show_summary(sentences, documents, style.exclusions);
    std::string sentence = sentences.answer_in(documents);
    if (sentence.empty() && style.length_limit == ONE_SENTENCE)
        sentence = sentences.nearest_in(documents);
    sentence = remove_excluded_sentences(sentence, style.exclusions);
    return sentence.empty() ? "" : fmt::format(replies::KEY_SENTENCE, sentence);
}
} // namespace

std::string synthesize_grounded_answer(std::string_view question, Citations const& citations,
    SynthesisStyle const& style, rag::ScopeDirectives const& scope)
{
    std::string const lowered = text::ascii_lower(question);
    QuestionFlags flags(lowered);
    std::vector<std::string> names;
    for (auto const* targets : {&scope.doc_scopes, &scope.file_scopes}) {
        for (std::string const& target : *targets) {
            flags.resume |= names_resume(text::ascii_lower(target));
            names.push_back(without_separators(target));
        }
    }
    Citations documents;
    Citations activity;
    for (ChatCitation const* one : citations)
        (is_activity(*one) ? activity : documents).push_back(one);
    keep_named(documents, names);
    keep_named(activity, names);

    // When and how long somebody worked on a file doesn't stand in the file.
    bool const has_documents = !documents.empty();
    if (!activity.empty() && rag::asks_for_own_time(lowered)) {
        documents.clear();
        auto const tells_duration = [](ChatCitation const* one) { return one->source_kind == "FocusBlock"; };
        if (std::ranges::any_of(activity, tells_duration))
            std::erase_if(activity, std::not_fn(tells_duration));
    }

    // "Who wrote it" is answered with a person, or not at all.
    bool const asks_for_person = flags.author && !flags.resume && !flags.location && !author_named_in(lowered);
    if (asks_for_person && !find_document_authors(documents))
        return {};
    KeySentences const sentences(scope.clean_query, style.words);
    std::string answer = fmt::format("{} \"{}\"\n\n", replies::SYNTHESIS_HEADING, question);
    Citations const best = fitting(documents, sentences, style.archetype);
    Citations const& places = best.empty() ? citations : best;
    std::string const locations = flags.location && sentences.asks_for_file(places) ? show_locations(places) : "";
    answer += locations;
    if (!documents.empty()) {
        std::string const direct = answer_directly(lowered, flags, sentences, flags.summary ? best : documents, style);
        answer += direct;
        if (auto const author = flags.author && direct.empty() ? author_named_in(lowered) : std::nullopt)
            answer += say_no_works_of(*author);
        bool const is_enough = style.length_limit == ONE_SENTENCE && !direct.empty();
        if (!is_enough && (!flags.author || (direct.empty() && locations.empty())))
            answer += Passages(sentences, best, style).write();
    }
    if (!activity.empty())
        answer += list_activity(question, activity, has_documents);
    return answer
        + fmt::format("---\n*Grounded offline synthesis generated from {} verified citations in your encrypted local "
                      "vault.*",
            citations.size());
}

} // namespace vembra::llm
