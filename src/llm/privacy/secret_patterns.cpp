#include "llm/privacy/secret_patterns.h"

#include <fmt/format.h>

namespace vembra::llm {

SecretPatterns const& secret_patterns()
{
    // clang-format off
    static SecretPatterns const patterns {
        .secrets = Pattern(R"((?i)(^|[^A-Za-z0-9_])(?:)"
            R"(bearer\s+[A-Za-z0-9_.-]{16,})"
            R"(|AIza[A-Za-z0-9_-]{20,})"                                    // Google
            R"(|sk-(?:ant-|proj-|svcacct-|or-v1-)?[A-Za-z0-9_-]{12,})"      // OpenAI, Anthropic, OpenRouter
            R"(|[sr]k_(?:live|test)_[A-Za-z0-9]{16,})"                      // Stripe
            R"(|gh[pousr]_[A-Za-z0-9]{20,})"                                // GitHub
            R"(|github_pat_[A-Za-z0-9_]{20,})"
            R"(|glpat-[A-Za-z0-9_-]{16,})"                                  // GitLab
            R"(|(?:AKIA|ASIA)[A-Z0-9]{16})"                                 // AWS
            R"(|xox[baprs]-[A-Za-z0-9-]{10,})"                              // Slack
            R"(|gsk_[A-Za-z0-9]{16,})"                                      // Groq
            R"(|hf_[A-Za-z0-9]{20,})"                                       // Hugging Face
            R"(|npm_[A-Za-z0-9]{20,}))"),
        .jwt = Pattern(R"(\beyJ[A-Za-z0-9_-]{8,}\.[A-Za-z0-9_-]{8,}\.[A-Za-z0-9_-]{8,}\b)"),
        .pem = Pattern(R"((?s)-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----.*?-----END [A-Z0-9 ]*PRIVATE KEY-----)"),
        .pem_truncated = Pattern(
            R"(-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\r\n]+[A-Za-z0-9+/=:-]{8,}(?:[\r\n]+[A-Za-z0-9+/=]{4,})*)"),
    };
    // clang-format on
    return patterns;
}

size_t replace_secrets(std::string& text, std::string_view mark)
{
    SecretPatterns const& patterns = secret_patterns();
    size_t count = 0;
    for (Pattern const* pattern : {&patterns.pem, &patterns.pem_truncated, &patterns.jwt, &patterns.secrets}) {
        text = pattern->replace_all(text, [&](Pattern::Match const& match) {
            ++count;
            std::string_view const kept = match.groups.size() > 1 ? match[1] : std::string_view();
            return fmt::format("{}{}", kept, mark);
        });
    }
    return count;
}

} // namespace vembra::llm
