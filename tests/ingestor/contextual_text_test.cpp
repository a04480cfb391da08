#include "ingestor/contextual_text.h"

#include <gtest/gtest.h>

using vembra::ingestor::ContextualText;

TEST(ContextualText, tells_source_and_place_before_the_passage)
{
    EXPECT_EQ(
        ContextualText("Plan", {}, "/a/plan.txt").of_passage("Hi", {}), "[Document: Plan | Source: /a/plan.txt]\nHi");
    EXPECT_EQ(ContextualText(" Plan ", "vembra", "/a/plan.pdf").of_passage("Hi", {" Costs ", "", "Money", 3}),
        "[Document: Plan | Project: vembra | Section: Money > Costs | Page: 3 | Source: /a/plan.pdf]\nHi\n[Purpose: "
        "Costs]");
    EXPECT_EQ(ContextualText("Plan", "-", "").of_passage("Hi", {" "}), "[Document: Plan | Source: ]\nHi");
}

TEST(ContextualText, says_what_prose_is_about)
{
    ContextualText const notes("Notes", {}, "notes.md");
    EXPECT_TRUE(notes.of_passage("## Installation guide\nRun it.", {"Setup"})
                    .ends_with("\n[Purpose: Setup | Installation guide]"));
    EXPECT_TRUE(notes.of_passage("## Installation guide\nRun it on the machine.", {"installation GUIDE"})
                    .ends_with("\n[Purpose: installation GUIDE | Run it on the machine.]"));
}

TEST(ContextualText, says_what_code_is_about)
{
    struct Case {
        char const* source;
        char const* code;
        char const* purpose;
    };
    constexpr Case CASES[] = {
        {"a.rs", "/// Reads the settings.\nfn parse_config() {}",
            "Function parse_config (parse config) | Reads the settings."},
        {"a.cs", "public class Foo : Bar\n{", "Class Foo"},
        {"a.py", "# fn no()\nx = 1", ""},
    };
    for (Case const& c : CASES) {
        std::string const text = ContextualText("T", {}, c.source).of_passage(c.code, {});
        size_t const at = text.find("[Purpose: ");
        EXPECT_EQ(at == text.npos ? "" : text.substr(at + 10, text.size() - at - 11), c.purpose) << c.source;
    }
    // Cut by characters, not bytes.
    std::string const names = "fn " + std::string(200, 'a') + "()\nfn " + std::string(200, 'b') + "()";
    std::string const text = ContextualText("T", {}, "a.kt").of_passage(names, {});
    EXPECT_EQ(text.size() - text.find("[Purpose: "), 10 + 280 + 1u);
}

TEST(ContextualText, keeps_secrets_and_personal_data_out_of_the_header)
{
    std::string const text =
        ContextualText("Mail to ann@example.com", {}, "a.txt", vembra::rules::PersonalData::AllGoes)
            .of_passage("Hi", {"SSN 123-45-6789"});
    EXPECT_EQ(text.find("ann@example.com"), text.npos);
    EXPECT_EQ(text.find("123-45-6789"), text.npos) << text;
}
