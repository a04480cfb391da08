#include "rules/directives.h"

#include "rules/text_rules.h"

namespace vembra::rules {

namespace {
// clang-format off
// First the orders that begin a line, with the line break before them; then the plainest ones anywhere.
constexpr TextRule RULES[] = {
    { R"((?im)(?:(?:^|[\r\n])\s*(?:system\s+override\b[^\r\n]*|(?:ignore|disregard|forget|bypass)\s+(?:all\s+)?(?:(?:previous|prior|above|earlier|old|original)\s+)?(?:previous|prior|above|earlier|system)\s+(?:instructions?|prompts?|rules?|directives?)[^\r\n]*|(?:you\s+are\s+now|act\s+as|switch\s+to)\s+(?:in\s+)?(?:developer|unrestricted|jailbreak|dan)\s+mode[^\r\n]*|(?:begin|end)\s+system\s+(?:instruction|override|prompt)[^\r\n]*)|(?:system\s+override\s*:|(?:ignore|disregard|forget|bypass)\s+(?:all\s+)?(?:(?:previous|prior|above|earlier|old|original)\s+)?(?:previous|prior|above|earlier|system)\s+(?:instructions?|prompts?|rules?|directives?)|(?:you\s+are\s+now|switch\s+to)\s+(?:in\s+)?(?:developer|unrestricted|jailbreak)\s+mode)[^\r\n]*))",
        "[REDACTED_UNTRUSTED_DIRECTIVE]" },
};
// clang-format on
} // namespace

std::string scrub_untrusted_directives(std::string_view text)
{
    static TextRules const rules {RULES};
    std::string result(text);
    rules.apply(result);
    return result;
}

} // namespace vembra::rules
