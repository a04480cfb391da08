#include "sync/stores/cloud_drive.h"

#include "base/json/reader.h"
#include "base/text.h"
#include "sync/stores/store_answers.h"

#include <fmt/format.h>

namespace vembra::sync {

bool CloudDriveProvider::is_ready() const
{
    std::lock_guard const lock(m_token_mutex);
    return m_access_token && !text::trim(*m_access_token).empty();
}

void CloudDriveProvider::set_access_token(std::optional<std::string> token)
{
    std::lock_guard const lock(m_token_mutex);
    m_access_token = std::move(token);
}

Result<net::HttpResponse> CloudDriveProvider::ask(net::HttpRequest request)
{
    if (!is_ready())
        return fail(
            ErrorCode::Locked, fmt::format("{} access token is not configured or user is not logged in.", m_label));
    {
        std::lock_guard const lock(m_token_mutex);
        request.headers.push_back({"Authorization", "Bearer " + m_access_token.value_or(""), true});
    }
    return m_client->send(request);
}

Result<net::HttpResponse> CloudDriveProvider::taken(
    Result<net::HttpResponse> answer, std::string_view work, int also_taken) const
{
    if (answer && answer->status == 401)
        return fail(ErrorCode::Locked, fmt::format("{} HTTP 401 Unauthorized: token expired", m_label));
    if (!answer && answer.error().code == ErrorCode::Locked)
        return answer;
    std::string const no_answer = fmt::format("{} {} error: ", m_label, work);
    std::string const refusal = fmt::format("{} {} HTTP ", m_label, work);
    return sync::taken(std::move(answer), {no_answer, refusal}, {also_taken});
}

Result<CloudDriveProvider::Page> CloudDriveProvider::read_page(
    std::string_view json, std::string_view files_key, std::string_view next_key) const
{
    Page page;
    json::Reader reader(json);
    auto const read_file = [&]() -> Result<void> {
        File file;
        TRY(reader.object([&](std::string_view key) -> Result<void> {
            if (key == "id")
                return reader.read(file.id);
            if (key == "name")
                return reader.read(file.name);
            if (key == "createdTime")
                return reader.read(file.created_time);
            if (key == "size") // Google writes a text, Microsoft a number
                file.size = text::number<uint64_t>(text::trim_chars(TRY(reader.raw()), "\"")).value_or(0);
            else
                TRY(reader.skip());
            return {};
        }));
        if (file.id.empty())
            return reader.failure("a file without id");
        page.files.push_back(std::move(file));
        return {};
    };
    auto const read = [&]() -> Result<void> {
        TRY(reader.object([&](std::string_view key) -> Result<void> {
            if (key == files_key && reader.peek() != json::Reader::Kind::Null)
                return reader.array(read_file);
            std::optional<std::string> next;
            if (key != next_key)
                return reader.skip();
            TRY(reader.read(next));
            page.next = text::trim(next.value_or(""));
            return {};
        }));
        return reader.finish();
    };
    if (auto whole = read(); !whole)
        return fail(
            ErrorCode::Network, fmt::format("Failed to parse {} files JSON: {}", m_label, whole.error().message));
    return page;
}

} // namespace vembra::sync
