#include "net/download.h"

#include "platform/files.h"

namespace vembra::net {

Result<HttpResponse> download(
    HttpClient& client, HttpRequest request, std::filesystem::path const& target, std::stop_token stop)
{
    platform::FileReplacement file = TRY(platform::FileReplacement::start(target));
    request.on_body = [&file](ByteView piece) { return file.write(piece); };
    HttpResponse response = TRY(client.send(request, stop));
    if (response.is_success())
        TRY(file.commit());
    return response;
}

} // namespace vembra::net
