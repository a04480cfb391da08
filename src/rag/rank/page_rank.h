#pragma once

#include "records/graph.h"

#include <span>
#include <string>
#include <utility>
#include <vector>

namespace vembra::rag {

// How often each thing is come by on walks along the relations that begin at the seeds, and go back there now and then:
// the most often visited first. The ways from one thing weigh 1 together.
std::vector<std::pair<float, std::string>> personalized_pagerank(
    std::span<std::string const> seeds, std::span<records::KgRelation const>);

} // namespace vembra::rag
