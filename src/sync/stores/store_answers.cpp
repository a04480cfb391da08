#include "sync/stores/store_answers.h"

#include "base/lists.h"
#include "base/text.h"

namespace vembra::sync {

static ErrorCode code_of(int status)
{
    switch (status) {
    case 401:
        return ErrorCode::Locked;
    case 404:
    case 410:
        return ErrorCode::NotFound;
    case 413:
        return ErrorCode::TooLarge;
    case 507:
        return ErrorCode::Full;
    case 408:
    case 423:
    case 425:
    case 429:
        return ErrorCode::Network;
    default:
        return status >= 500 ? ErrorCode::Network : ErrorCode::Failed;
    }
}

Result<net::HttpResponse> taken(
    Result<net::HttpResponse> answer, StoreWording wording, std::initializer_list<int> also_taken)
{
    if (!answer && answer.error().code == ErrorCode::Invalid) // a refused address tells enough by itself
        return answer;
    if (!answer)
        return fail(std::move(answer).error().prefixed(wording.no_answer));
    if (answer->is_success() || is_one_of(answer->status, also_taken))
        return answer;
    return fail(code_of(answer->status), std::string(wording.refusal) + net::status_text(answer->status));
}

std::string path_of_site(net::Url const& site)
{
    std::string path;
    for (char const& c : text::trim_end_chars(site.path, "/"))
        path += c > ' ' && c < '\x7f' ? std::string(1, c) : net::percent_encoded({&c, 1});
    return path;
}

} // namespace vembra::sync
