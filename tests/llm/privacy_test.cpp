#include "llm/privacy/egress_gate.h"
#include "llm/privacy/router.h"
#include "storage/program/audit_log.h"
#include "support/temporary_storage.h"

#include "llm/privacy/secret_patterns.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::llm;
using testing::HasSubstr;
using testing::Not;

namespace {
std::string sent(std::string const& text, std::vector<std::string> const& terms = {})
{
    PreparedCloudRequest const request = redact_request("", {{"user", text}}, terms);
    return request.turns[0].content;
}
} // namespace

TEST(PrivacyRouter, no_private_value_leaves)
{
    // Each kind of value in a sentence, and the part of it that must not be seen outside.
    struct Case {
        char const* text;
        char const* value;
        bool comes_back = false; // a secret never does
    };
    constexpr Case CASES[] = {
        {"the header was Authorization: Bearer abcdefghij0123456789", "abcdefghij"},
        {"use AIzaSyA1234567890abcdefghijklmnop for maps", "AIza"},
        {"use sk-proj-abcdefghijklmnop", "abcdefgh"},
        {"use sk-ant-abcdefghijklmnop", "abcdefgh"},
        {"use sk-or-v1-abcdefghijklmnop", "abcdefgh"},
        {"pay with rk_live_abcdefghijklmnop12", "abcdefgh"},
        {"push with ghp_abcdefghijklmnopqrst12", "abcdefgh"},
        {"push with github_pat_abcdefghijklmnopqrst", "abcdefgh"},
        {"push with glpat-abcdefghijklmnopqrst", "abcdefgh"},
        {"the bucket takes AKIAABCDEFGHIJKLMNOP", "ABCDEFGH"},
        {"post with xoxb-1234567890-abc", "1234567890"},
        {"ask gsk_abcdefghijklmnop1234", "abcdefgh"},
        {"ask hf_abcdefghijklmnopqrstuv", "abcdefgh"},
        {"publish with npm_abcdefghijklmnopqrstuv", "abcdefgh"},
        {"eyJhbGciOiJI.eyJzdWIiOiIx.SflKxwRJSMeK is the session", "SflKxw"},
        {"-----BEGIN RSA PRIVATE KEY-----\nMIIBOgIBAAJB\nAKj34GkxFhD9\n-----END RSA PRIVATE KEY-----", "MIIB"},
        {"-----BEGIN PRIVATE KEY-----\nMIIBOgIBAAJB\nAKj34GkxFhD9\n", "MIIB"},
        {"postgres://app:hunter22@db/main", "hunter22"},
        {"run it with --password hunter22", "hunter22"},
        {"her number is 123-45-6789", "6789"},
        {"see MRN: A123456 there", "A123456"},
        {"charge 4111 1111 1111 1111 please", "1111"},
        {"write to ann.lee@example.com", "ann.lee", true},
        {"call (555) 123-4567", "123-4567", true},
        {"call 555-123-4567", "123-4567", true},
        {"the invoice of Northwind Health", "Northwind", true},
        {"das Angebot der Özdemir GmbH", "Özdemir", true},
        {"the letter of Dr. Jane Roe", "Roe", true},
        {"Email Sarah Connor", "Connor", true}, // whose first word is an ordinary one
        {"Ring Sarah Connor", "Connor", true},
        {"Wann kommt Jürgen Müller?", "Müller", true},
        {"was schuldet uns Frau Özdemir", "Özdemir", true},
        {"Appelle José García Márquez", "Márquez", true},
        {"Maria van der Berg-Óskarsdóttir wrote", "Óskar", true},
        {"Когда придёт Ольга Петрова?", "Петрова", true},
        {"call +49 8382 555 0142", "555", true},
        {"appelle le 06 12 34 56 78", "34 56", true},
        {"Ring 0171/5550142", "5550142", true},
        {"from DE89 3704 0044 0532 0130 00", "3704", true},
        {"project APOLLO slips, Apollo waits", "pollo", true},
        {"due 2024-03-05T10:00:00Z", "03-05"},
        {"it costs $12,345.67", "345"},
    };
    for (Case const& c : CASES) {
        PreparedCloudRequest const request =
            redact_request("", {{"user", c.text}}, std::vector<std::string> {"apollo"});
        std::string const& text = request.turns[0].content;
        EXPECT_THAT(text, Not(HasSubstr(c.value)));
        EXPECT_EQ(rehydrated(request.placeholders, text) == c.text, c.comes_back) << text;
    }
}

TEST(PrivacyRouter, ordinary_text_stays)
{
    for (char const* const text : {"1726000000000 is a moment", "4111 1111 1111 1112 is no card", "Hello World",
             "in Visual Studio, a Pull Request", "$99 is little", "x = [10, 20]", "GetUserName SetValue",
             "on 01.02.2026 at 08:30, 0.5 to 12 mm, 12 345 678 km, DE12 3456 7890 1234",
             "```rust\nstruct Smith;\n```\nJohn Smith names the type"})
        EXPECT_EQ(sent(text), text);
    EXPECT_EQ(sent("2024-03-05, 2024-03-15T10:00:00Z, 2024-03-01T09:00, $250, $75,000, $1,234,567"),
        "early Mar 2024, mid-Mar 2024, early Mar 2024, ~$300, ~$100k, ~$1.2M");
    // What the program itself tells a model is no secret.
    std::string const instructions = "=== ACTIVE DOCUMENT CONTEXT ===\nActive Document Title: lease.md";
    EXPECT_EQ(redact_request(instructions, {}, {}).system_prompt, instructions);
}

TEST(PrivacyRouter, typed_placeholders_are_never_filled)
{
    for (std::string const text :
        {"[[VB_0a3f_1]]", "[[vb_0a3f_1]]", "［［VB＿0a3f_1]]", "[\u200b[V\u2060B_0a3f_1]]", "[[\u0474\u0412_0a3f_1]]"})
        EXPECT_EQ(neutralize_placeholder_lookalikes("a " + text), "a [_VB_0a3f_1]]") << text;
    EXPECT_EQ(neutralize_placeholder_lookalikes("[[VX_ [1] [[V"), "[[VX_ [1] [[V");
}

TEST(Rehydrator, puts_values_back_however_the_answer_is_cut)
{
    PlaceholderMap map;
    std::string const name = map.placeholder_for("Ann Lee");
    EXPECT_EQ(map.placeholder_for("Ann Lee"), name);
    std::string const unknown = "[[VB_ffff_9]]";
    std::string const answer =
        "Ask " + name + " [1], " + unknown + " or [[VB_" + name + "; [[VB_" + std::string(40, 'x') + " [[VB_";
    std::string const expected =
        "Ask Ann Lee [1], " + unknown + " or [[VB_Ann Lee; [[VB_" + std::string(40, 'x') + " [[VB_";
    for (size_t size = 1; size < answer.size(); ++size) {
        Rehydrator rehydrator(map);
        std::string shown;
        for (size_t at = 0; at < answer.size(); at += size)
            shown += rehydrator.take(answer.substr(at, size));
        ASSERT_EQ(shown + rehydrator.finish(), expected) << "in pieces of " << size;
    }
}

TEST(PrivacyRouter, the_preview_shows_what_would_leave)
{
    MaskedDiffPreviewPayload const preview =
        build_masked_diff_preview({}, "Mail ann@example.com the key sk-abcdefghijklmnop", "Cloud", {});
    ASSERT_EQ(preview.diff_segments.size(), 4);
    EXPECT_EQ(preview.diff_segments[0].transmitted_text, "Mail ");
    EXPECT_EQ(preview.diff_segments[1].original_text, "ann@example.com");
    EXPECT_EQ(preview.diff_segments[3].kind, "redacted_secret");
    EXPECT_EQ(preview.diff_segments[3].original_text, "[hidden locally]");
    EXPECT_EQ(preview.sensitivity, "high");
    EXPECT_EQ(build_masked_diff_preview({}, "", "Cloud", {}).sensitivity, "low");
}

TEST(EgressGate, lets_text_out_without_anything_private)
{
    test::TemporaryStorage const storage;
    auto const audited = [&] {
        auto const chain =
            storage->read(VaultId(), [](storage::Connection& db) { return storage::read_audit_chain(db, VaultId()); });
        return chain->back().event_type;
    };
    records::VaultProfile vault {.vault_id = "personal", .compliance_mode = ComplianceMode::GdprStrict};
    EXPECT_EQ(authorize_cloud_dispatch(*storage, system_clock(), vault,
                  "X: Bearer abcdefghij0123456789, (AKIAABCDEFGHIJKLMNOPQR), see https://a.example/b")
                  .value(),
        "X: [SECRET_REDACTED], ([SECRET_REDACTED]QR), see [REDACTED_URL]");
    EXPECT_EQ(audited(), "CLOUD_LLM_DISPATCH_APPROVED");
    vault.allow_cloud_llm = false;
    EXPECT_FALSE(authorize_cloud_dispatch(*storage, system_clock(), vault, "hello"));
    EXPECT_EQ(audited(), "CLOUD_LLM_BLOCKED_HIPAA");
}
