#pragma once

#include "base/result.h"
#include "net/maker.h"

#include <functional>
#include <memory>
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

    // Services that the user connects.
    std::string github = "https://api.github.com";
    std::string notion = "https://api.notion.com";
    std::string linear = "https://api.linear.app";
    std::string atlassian = "https://api.atlassian.com";
    std::string slack = "https://slack.com";
    std::string google = "https://www.googleapis.com";
    std::string microsoft = "https://graph.microsoft.com";

    // Where people sign in, and who tells about them then.
    std::string google_accounts = "https://accounts.google.com";
    std::string google_tokens = "https://oauth2.googleapis.com";
    std::string google_userinfo = "https://openidconnect.googleapis.com";
    std::string microsoft_login = "https://login.microsoftonline.com";
    std::string email_service = "https://api.resend.com"; // sends codes to who signs in with an e-mail address

    // The maker's own sites; without them nothing is asked there.
    std::string account_portal = maker().portal;
    std::string maker_releases;
};

class HttpClient;

// All that a program reaches beyond this machine, in one piece for a test that stands in for it.
struct Outside {
    std::shared_ptr<HttpClient> client; // the usual one when empty
    Endpoints endpoints = {};
    std::function<Result<void>(std::string const& address)> open_browser = {}; // the desktop's own when empty
};

} // namespace vembra::net
