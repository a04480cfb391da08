#include "records/session_columns.h"

#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::records {

// Their numbers in the batch count from 1 and never change; 0 and unknown ones mean General.
static constexpr AppCategory CATEGORIES[] = {AppCategory::Coding, AppCategory::Research, AppCategory::Communication,
    AppCategory::Design, AppCategory::General, AppCategory::Writing, AppCategory::DataAnalytics,
    AppCategory::ProjectManagement, AppCategory::DevOps, AppCategory::Finance, AppCategory::Media,
    AppCategory::Browsing};

using Columns = ColumnarSessions;

namespace {
struct OptionalText {
    std::vector<uint32_t> Columns::*column;
    std::optional<std::string> ActivitySession::*member;
};
// In the order in which new texts enter the dictionary.
constexpr OptionalText BEFORE_TITLE {&Columns::exec_paths, &ActivitySession::executable_path};
constexpr OptionalText BEHIND_TITLE[] = {
    {&Columns::project_names, &ActivitySession::project_name},
    {&Columns::file_paths, &ActivitySession::file_path},
    {&Columns::workspace_paths, &ActivitySession::workspace_path},
    {&Columns::git_branches, &ActivitySession::git_branch},
    {&Columns::git_commit_hashes, &ActivitySession::git_commit_hash},
    {&Columns::staged_commit_msgs, &ActivitySession::staged_commit_message},
    {&Columns::prog_langs, &ActivitySession::programming_language},
    {&Columns::url_domains, &ActivitySession::url_domain},
    {&Columns::browser_urls, &ActivitySession::browser_url},
    {&Columns::origin_device_ids, &ActivitySession::origin_device_id},
    {&Columns::focus_block_ids, &ActivitySession::focus_block_id},
};
struct Number {
    std::vector<int64_t> Columns::*column;
    int64_t ActivitySession::*member;
};
constexpr Number NUMBERS[] = {
    {&Columns::start_times, &ActivitySession::start_time},
    {&Columns::end_times, &ActivitySession::end_time},
    {&Columns::duration_seconds, &ActivitySession::duration_seconds},
    {&Columns::idle_seconds, &ActivitySession::idle_seconds},
};
} // namespace

RecordTable const& ColumnarSessions::record()
{
    using C = ColumnarSessions;
    auto const column = [](auto member, std::string_view key) { return field(member, key).as(key); };
    static RecordTable const table("ColumnarSessions", "",
        {
            column(&C::ids, "ids"),
            column(&C::app_names, "app_names"),
            column(&C::exec_paths, "exec_paths"),
            column(&C::categories, "categories"),
            column(&C::window_titles, "window_titles"),
            column(&C::project_names, "project_names"),
            column(&C::file_paths, "file_paths"),
            column(&C::workspace_paths, "workspace_paths"),
            column(&C::git_branches, "git_branches"),
            column(&C::git_commit_hashes, "git_commit_hashes"),
            column(&C::staged_commit_msgs, "staged_commit_msgs"),
            column(&C::prog_langs, "prog_langs"),
            column(&C::url_domains, "url_domains"),
            column(&C::browser_urls, "browser_urls"),
            column(&C::is_uwps, "is_uwps"),
            column(&C::start_times, "start_times"),
            column(&C::end_times, "end_times"),
            column(&C::duration_seconds, "duration_seconds"),
            column(&C::idle_seconds, "idle_seconds"),
            column(&C::hlc_timestamps, "hlc_timestamps"),
            column(&C::origin_device_ids, "origin_device_ids"),
            column(&C::focus_block_ids, "focus_block_ids"),
        });
    return table;
}

uint32_t SessionDictionary::intern(std::string_view text)
{
    if (text.empty())
        return 0;
    if (auto const known = m_numbers.find(text); known != m_numbers.end())
        return known->second;
    if (m_texts.size() >= UINT32_MAX)
        return 0;
    auto const number = uint32_t(m_texts.size());
    m_numbers.emplace(m_texts.emplace_back(text), number);
    return number;
}

ColumnarSessions encode_columnar_sessions(std::vector<ActivitySession> const& sessions, SessionDictionary& dictionary)
{
    Columns columns;
    for (ActivitySession const& session : sessions) {
        auto const add = [&](OptionalText const& text) {
            std::optional<std::string> const& value = session.*text.member;
            (columns.*text.column).push_back(value ? dictionary.intern(*value) : 0);
        };
        columns.ids.push_back(session.id);
        columns.app_names.push_back(dictionary.intern(session.app_name));
        add(BEFORE_TITLE);
        columns.categories.push_back(
            uint8_t(std::ranges::find(CATEGORIES, session.app_category) - std::begin(CATEGORIES) + 1));
        columns.window_titles.push_back(dictionary.intern(session.window_title));
        std::ranges::for_each(BEHIND_TITLE, add);
        columns.is_uwps.push_back(session.is_uwp);
        for (auto const& [column, member] : NUMBERS)
            (columns.*column).push_back(session.*member);
        columns.hlc_timestamps.push_back(session.hlc_timestamp.value_or(""));
    }
    return columns;
}

static bool is_whole(Columns const& columns)
{
    size_t const count = columns.ids.size();
    auto const is_long_enough = [&](auto const& one) { return (columns.*one.column).size() >= count; };
    return columns.app_names.size() >= count && columns.window_titles.size() >= count && columns.is_uwps.size() >= count
        && is_long_enough(BEFORE_TITLE) && std::ranges::all_of(BEHIND_TITLE, is_long_enough)
        && std::ranges::all_of(NUMBERS, is_long_enough);
}

Result<std::vector<ActivitySession>> decode_columnar_sessions(
    ColumnarSessions const& columns, std::vector<std::string> const& dictionary, std::string_view vault_id)
{
    if (!is_whole(columns))
        return fail(ErrorCode::Invalid, "A batch of sessions has columns of different lengths");
    auto const text_of = [&](uint32_t number) {
        return number > 0 && number < dictionary.size() ? std::optional(dictionary[number]) : std::nullopt;
    };
    std::vector<ActivitySession> sessions(columns.ids.size());
    for (size_t i = 0; i < sessions.size(); ++i) {
        ActivitySession& session = sessions[i];
        auto const read = [&](OptionalText const& text) { session.*text.member = text_of((columns.*text.column)[i]); };
        session.id = columns.ids[i];
        session.vault_id = vault_id;
        session.app_name = text_of(columns.app_names[i]).value_or("");
        session.window_title = text_of(columns.window_titles[i]).value_or("");
        read(BEFORE_TITLE);
        std::ranges::for_each(BEHIND_TITLE, read);
        size_t const category = i < columns.categories.size() ? columns.categories[i] : 0;
        if (category >= 1 && category <= std::size(CATEGORIES))
            session.app_category = CATEGORIES[category - 1];
        if (i < columns.hlc_timestamps.size() && !columns.hlc_timestamps[i].empty())
            session.hlc_timestamp = columns.hlc_timestamps[i];
        session.is_uwp = columns.is_uwps[i];
        for (auto const& [column, member] : NUMBERS)
            session.*member = (columns.*column)[i];
    }
    return sessions;
}

} // namespace vembra::records
