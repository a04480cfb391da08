#include "net/download.h"

#include "base/text.h"
#include "platform/files.h"

namespace vembra::net {

Result<HttpResponse> download(
    HttpClient& client, HttpRequest request, std::filesystem::path const& target, std::stop_token stop)
{
    platform::FileReplacement file = TRY(platform::FileReplacement::start(target));
    request.on_body = [&file, on_piece = std::move(request.on_body)](ByteView piece) -> Result<void> {
        if (on_piece)
            TRY(on_piece(piece));
        return file.write(piece);
    };
    HttpResponse response = TRY(client.send(request, stop));
    if (response.is_success())
        TRY(file.commit());
    return response;
}

void remove_beginnings(std::filesystem::path const& folder, std::string_view beginning)
{
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code ignored;
        if (entry->path().filename().string().starts_with(beginning))
            std::filesystem::remove(entry->path(), ignored);
    }
}

std::string_view named_digest(HttpResponse const& response)
{
    constexpr size_t SHA256_DIGITS = 64;
    std::string_view const named = text::trim_chars(response.header("X-Linked-Etag"), "\"");
    return named.size() == SHA256_DIGITS ? named : std::string_view();
}

} // namespace vembra::net
