#include "base/text.h"
#include "records/record.h"
#include "storage/activity/sessions.h"
#include "storage/search/question_words.h"
#include "storage/search/quoted_text.h"
#include "storage/search/readable_rows.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::storage {

using Sessions = std::vector<ActivitySession>;

bool session_mentions_phrase(ActivitySession const& session, std::string_view phrase)
{
    QuestionWord const wanted = phrase_word(phrase);
    auto const mentions = [&](std::string_view text) { return !find_words({&wanted, 1}, text).empty(); };
    return mentions(session.window_title) || mentions(session.app_name) || mentions(session.project_name.value_or(""))
        || mentions(session.file_path.value_or("")) || mentions(session.programming_language.value_or(""))
        || mentions(session.browser_url.value_or(""));
}

static bool contains_question(ActivitySession const& session, std::string_view question)
{
    auto const contains = [&](std::string_view text) { return text::contains_ignoring_ascii_case(text, question); };
    auto const in = [&](std::optional<std::string> const& text) { return text && contains(*text); };
    return contains(session.window_title) || contains(session.app_name) || contains(name_of(session.app_category))
        || in(session.project_name) || in(session.file_path) || in(session.workspace_path) || in(session.git_branch)
        || in(session.staged_commit_message) || in(session.programming_language) || in(session.url_domain)
        || in(session.browser_url);
}

static std::string without(std::string text, std::string_view characters)
{
    std::erase_if(text, [&](char c) { return text::contains(characters, c); });
    return text;
}

// "my project" also finds "My-Project".
static bool session_matches_term(ActivitySession const& session, std::string const& term)
{
    auto const matches = [&](std::string_view field) {
        std::string const text = text::folded(field);
        return !term.empty() && (text::contains(text, term) || text::contains(without(text, " -_"), term));
    };
    return matches(session.window_title) || matches(session.browser_url.value_or(""))
        || matches(session.file_path.value_or("")) || matches(session.project_name.value_or(""));
}

static void append_new(Sessions& sessions, Sessions more, size_t limit)
{
    for (ActivitySession& next : more) {
        bool const is_known = std::ranges::any_of(sessions, [&](auto const& known) { return known.id == next.id; });
        if (!is_known && sessions.size() < limit)
            sessions.push_back(std::move(next));
    }
}

static Result<Sessions> match(Connection& db, ColumnCipher const& cipher, std::string const& expression, size_t limit)
{
    // Only the best are read whole: sorting whole sessions takes most of the time.
    static std::string const sql = fmt::format(
        "WITH best AS (SELECT s.rowid AS id, s.start_time AS start, "
        // What a window shows and where its work belongs weigh more than what many sessions share.
        "bm25(session_fts, 0.0, 5.0, 3.0, 2.0, 4.5, 4.5, 2.5, 4.0, 4.0, 2.5, 3.0, 2.0) AS distance "
        "FROM session_fts CROSS JOIN activity_sessions s ON s.rowid = session_fts.rowid "
        "WHERE s.vault_id = ?1 AND session_fts MATCH ?2 ORDER BY distance, start DESC LIMIT ?3) "
        "SELECT {} FROM best CROSS JOIN activity_sessions s ON s.rowid = best.id ORDER BY distance, start DESC",
        ActivitySession::record().columns_of("s"));
    Sessions sessions;
    TRY(db.each(
        sql, [&](Row const& row) { return add_if_readable(sessions, read_record<ActivitySession>(row, &cipher)); },
        cipher.vault().text(), expression, limit));
    return sessions;
}

static Result<Sessions> search_index(
    Connection& db, ColumnCipher const& cipher, std::string_view question, size_t limit, bool broaden)
{
    QuotedText const quoted = split_quoted_phrases(question);
    QuestionWords const words = question_words(quoted.rest);
    if (words.empty() && quoted.phrases.empty())
        return Sessions();
    Sessions found = TRY(match(db, cipher, all_words_expression(words, quoted.phrases), limit));
    if (broaden && found.size() <= 2)
        append_new(found, TRY(match(db, cipher, any_word_expression(words, quoted.phrases), limit)), limit);

    std::string const phrase = query_focus_phrase(question);
    auto const mentions = [&](ActivitySession const& session) { return session_mentions_phrase(session, phrase); };
    auto const others = std::ranges::stable_partition(found, mentions);
    if (!quoted.phrases.empty())
        found.erase(others.begin(), others.end());
    return found;
}

// Looks through the newest sessions, whose texts the engine can't read.
static Result<Sessions> scan_latest(
    Connection& db, ColumnCipher const& cipher, std::string_view question, size_t limit, bool broaden)
{
    Sessions const latest = TRY(load_readable<ActivitySession>(
        db, cipher, "WHERE vault_id = ?1 ORDER BY start_time DESC LIMIT 500", cipher.vault().text()));
    Sessions found;
    auto const take = [&](auto const& matches) {
        for (ActivitySession const& session : latest) {
            if (found.size() < limit && matches(session))
                append_new(found, {session}, limit);
        }
    };
    take([&](ActivitySession const& session) { return contains_question(session, question); });
    if (!broaden)
        return found;
    for (QuestionWord const& word : question_words(question))
        take([&](ActivitySession const& session) { return session_matches_term(session, word.written); });
    return found;
}

static bool is_worth_a_search(std::string_view question)
{
    size_t counted = 0;
    bool has_word = false;
    for (auto const& character : text::characters(question)) {
        bool const is_word = text::is_letter_or_number(character.value);
        has_word |= is_word;
        counted += is_word || character.value == U'#' || character.value == U'+';
    }
    return has_word && counted >= 2;
}

Result<Sessions> search_sessions_fts(
    Storage& storage, VaultId const& vault, std::string_view question, size_t limit, bool broaden)
{
    question = text::trim(question);
    if (limit == 0 || !is_worth_a_search(question))
        return Sessions();
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<Sessions> {
        Sessions found = TRY(search_index(db, cipher, question, limit, broaden));
        return found.empty() ? scan_latest(db, cipher, question, limit, broaden) : Result<Sessions>(std::move(found));
    });
}

} // namespace vembra::storage
