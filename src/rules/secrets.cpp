#include "rules/secrets.h"

#include "rules/private_keys.h"

namespace vembra::rules {

std::atomic<uint64_t> REDACTED_TOKENS_TOTAL = 0;
std::atomic<uint64_t> BLOCKED_EVENTS_TOTAL = 0;

namespace {
// clang-format off
// The tokens that providers hand out, by the prefixes they publish.
constexpr char PROVIDER_TOKENS[] = R"(\b(?:)"
    R"([sr]k_(?:live|test)_[A-Za-z0-9]{16,})"               // Stripe
    R"(|whsec_[A-Za-z0-9]{20,})"                            // Stripe's webhooks
    R"(|sk-(?:ant-|proj-|svcacct-)?[A-Za-z0-9_-]{20,})"     // Anthropic, OpenAI
    R"(|gh[pousr]_[A-Za-z0-9]{20,})"                        // GitHub
    R"(|github_pat_[A-Za-z0-9_]{20,})"                      // GitHub, for single repositories
    R"(|glpat-[A-Za-z0-9_-]{20,})"                          // GitLab
    R"(|xox[baprs]-[A-Za-z0-9-]{16,})"                      // Slack
    R"(|xapp-[0-9]-[A-Za-z0-9-]{16,})"                      // Slack's apps
    R"(|AIza[A-Za-z0-9_-]{35})"                             // Google
    R"(|(?:AKIA|ASIA)[A-Z0-9]{16})"                         // AWS
    R"(|hf_[A-Za-z0-9]{24,})"                               // Hugging Face
    R"(|npm_[A-Za-z0-9]{24,})"                              // npm
    R"(|pypi-[A-Za-z0-9_-]{24,})"                           // PyPI
    R"(|SG\.[A-Za-z0-9_-]{16,}\.[A-Za-z0-9_-]{16,})"        // SendGrid
    R"(|sbp_[A-Za-z0-9]{24,})"                              // Supabase
    R"(|pplx-[A-Za-z0-9]{24,})"                             // Perplexity
    R"(|lin_api_[A-Za-z0-9]{24,})"                          // Linear
    R"(|eyJ[A-Za-z0-9_-]{10,}(?:\.[A-Za-z0-9_-]{10,}){2})"  // JSON Web Tokens
    R"()\b)";

#define SECRET_NAME \
    "[a-z0-9_]*(?:api_?key|secret_?key|aws_secret|secret|token|password|passwd|pwd|private_key|access_key|credential)" \
    "[a-z0-9_]*"
#define QUOTED_VALUE R"re((?:"[^"\r\n]{6,}"|'[^'\r\n]{6,}'))re"
constexpr TextRule ASSIGNMENTS[] = {
    {R"((?i)(\b)" SECRET_NAME R"(\b\s*(?::[^=\r\n]+)?=\s*))" QUOTED_VALUE, R"("[SECRET_REDACTED]")"},
    {R"re((?i)(["']?)re" SECRET_NAME R"re(["']?\s*:\s*))re" QUOTED_VALUE, R"("[SECRET_REDACTED]")"},
};

// In the order in which they run, after the private keys.
constexpr TextRule RULES[] = {
    {PROVIDER_TOKENS, "[REDACTED_TOKEN]"},
    {R"((?i)(\bauthorization\s*:\s*bearer\s+|\bbearer\s+)[A-Za-z0-9._~+/=-]{16,})", "[REDACTED_TOKEN]"},
    {R"re((?i)(--?(?:api[-_]?key|access[-_]?token|auth[-_]?token|client[-_]?secret|secret[-_]?key|password|passwd)(?:\s+|=))["']?[^\s"']{6,}["']?)re",
        "[REDACTED]"},
    {R"((?i)(\b(?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|rediss?|amqps?)://[^/\s:@]*:)[^@\s]+(@))",
        "[REDACTED]"},
    {R"((?i)([?&#](?:token|auth_token|access_token|refresh_token|id_token|api_key|apikey|secret|client_secret|code|password|passwd|session_key|sig|signature|x-amz-signature|x-amz-security-token)=)[^&#\s]+)",
        "[REDACTED]"},
};
// clang-format on
} // namespace

static Redacted redact(std::string_view text, bool& inside_key)
{
    static TextRules const rules {RULES};
    Redacted result {std::string(text)};
    result.count = cut_private_keys(result.text, inside_key);
    result.count += rules.apply(result.text);
    if (result.text == text)
        result.count = 0; // "password=[REDACTED]" was found again
    if (result.count > 0)
        REDACTED_TOKENS_TOTAL += result.count;
    return result;
}

std::string redact_assigned_secrets(std::string_view source)
{
    static TextRules const rules {ASSIGNMENTS};
    std::string text(source);
    rules.apply(text);
    return text;
}

Redacted redact_secrets_counted(std::string_view text)
{
    bool inside_key = false;
    return redact(text, inside_key);
}

std::string redact_secrets(std::string_view text)
{
    return redact_secrets_counted(text).text;
}

Redacted PieceRedactor::redact(std::string_view piece)
{
    return rules::redact(piece, m_in_private_key);
}

} // namespace vembra::rules
