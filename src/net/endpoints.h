#pragma once

#include <string>

namespace vembra::net {

// Every outside address that the program knows by itself, so that a test can stand in for all of them.
struct Endpoints {
    std::string model_hub = "https://huggingface.co";
};

} // namespace vembra::net
