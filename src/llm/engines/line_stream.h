#pragma once

#include "net/http_client.h"

namespace vembra::llm {

// What a line of a streamed answer was.
enum class Line { Other, Text, Last };

struct LineStream {
    std::function<Result<Line>(std::string_view)> on_line; // without white space around it; never empty
    std::string_view connection_error; // what stands before the cause when no answer came
    std::string_view piece_error; // and when it broke off
    std::chrono::seconds first_patience = std::chrono::seconds(90); // until text comes: the model may have to load
    std::chrono::seconds patience = std::chrono::seconds(15); // between two pieces from then on
    bool may_end_within_line = false;
};

// Sends a request and hands over its answer line by line, until the last line or the end. What a refused request was
// told is in the response.
Result<net::HttpResponse> stream_lines(net::HttpClient&, net::HttpRequest, LineStream const&, std::stop_token);

} // namespace vembra::llm
