#pragma once

#include <string>
#include <vector>

namespace vembra::net {

// Every outside address that the program knows by itself, so that a test can stand in for all of them.
struct Endpoints {
    std::string model_hub = "https://huggingface.co";

    // Language models of cloud services, which are asked with the user's own key.
    std::string openai = "https://api.openai.com";
    std::string anthropic = "https://api.anthropic.com";
    std::string gemini = "https://generativelanguage.googleapis.com";

    // Services for language models that may run on this machine.
    std::string ollama = "http://127.0.0.1:11434";
    std::string lm_studio = "http://127.0.0.1:1234";
    std::string ollama_registry = "registry.ollama.ai"; // names the folder of the models that came from there

    // Where the model server comes from, and where that place sends its readers on to.
    std::string runner_releases = "https://github.com";
    std::string runner_listing = "https://api.github.com/repos"; // tells the digests of the releases
    std::vector<std::string> runner_hosts = {
        "github.com", "objects.githubusercontent.com", "release-assets.githubusercontent.com"};

    // The maker's own sites. They are named by the build that is published; without them nothing is asked there.
    std::string account_portal;
    std::string maker_releases;
};

} // namespace vembra::net
