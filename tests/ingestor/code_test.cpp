#include "ingestor/code_structure.h"
#include "ingestor/extractors/code/code.h"
#include "support/repeated.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors::code;

static std::vector<std::string> headings(Sections const& sections)
{
    std::vector<std::string> result;
    for (ExtractedSection const& section : sections)
        result.push_back(section.heading.value());
    return result;
}

static std::string lines(size_t count, std::string_view line = "    work();\n")
{
    return vembra::test::repeated(line, count);
}

TEST(SourceCode, keeps_a_short_file_whole_under_its_first_definition)
{
    std::string const code = "import os\n\ndef load(path):\n" + lines(37, "    pass\n");
    Sections const sections = chunk_source_text(code, "a.py");
    EXPECT_EQ(headings(sections), (std::vector<std::string> {"Lines 1–40 (def load)"}));
    EXPECT_EQ(sections[0].text + "\n", code);
    EXPECT_TRUE(chunk_source_text("\n \n\t\n", "a.py").empty());
    EXPECT_TRUE(chunk_source_text("", "a.py").empty());
}

TEST(SourceCode, cuts_long_files_along_their_definitions)
{
    std::string const function = "fn {}() {{\n" + lines(28) + "}}\n";
    std::string const code = "use std::fs;\n\n" + fmt::format(fmt::runtime(function), "first")
        + "\n// About the next.\n" + fmt::format(fmt::runtime(function), "second") + lines(20, "// A long note.\n")
        + fmt::format(fmt::runtime(function), "third") + "fn long() {\n" + lines(100) + "}\n";
    EXPECT_EQ(headings(chunk_source_text(code, "a.rs")),
        (std::vector<std::string> {"Lines 1–32 (first)", "Lines 33–64 (second)", "Lines 65–84", "Lines 85–114 (third)",
            "Lines 115–164 (long)", "Lines 155–204 (long)", "Lines 195–216 (long)"}));
}

TEST(SourceCode, looks_for_definitions_inside_of_what_wraps_a_whole_file)
{
    std::string const method = "    void {}()\n    {{\n" + lines(40) + "    }}\n";
    std::string const header = "#ifndef A_H\n#define A_H\nnamespace a {\nclass Box {\npublic:\n"
        + fmt::format(fmt::runtime(method), "open") + "    int m_a;\n" + fmt::format(fmt::runtime(method), "close")
        + "};\n\nint one() { return 1; }\nint two() { return 2; }\n" + lines(20, "// A long note.\n") + "}\n#endif\n";
    EXPECT_EQ(headings(chunk_source_text(header, "a.h")),
        (std::vector<std::string> {
            "Lines 1–48 (open)", "Lines 49–93 (close)", "Lines 94–96 (one, two)", "Lines 97–118"}));
}

TEST(SourceCode, cuts_other_languages_into_overlapping_windows_that_close_their_braces)
{
    // The brace block from line 40 on closes in line 81, later than the window would end by itself.
    std::string const code = lines(39, "x\n") + "class Box {\n" + lines(40, "  int a;\n") + "}\n" + lines(60, "y\n");
    Sections const sections = chunk_source_text(code, "a.kt");
    EXPECT_EQ(headings(sections),
        (std::vector<std::string> {"Lines 1–39", "Lines 30–81 (class Box)", "Lines 72–121", "Lines 112–141"}));
}

TEST(SourceCode, counts_lines_as_the_file_does)
{
    std::string const code = "import os\r\n\r\n\r\n\r\nx = 'a\ufb01'\n" + lines(4, "\n") + "y\n";
    Sections const sections = chunk_source_code(vembra::bytes_of(code), "a.py");
    EXPECT_EQ(sections, (Sections {{"Lines 1–10", "import os\n\n\n\nx = 'afi'\n\n\n\n\ny"}}));
}

TEST(SourceCode, names_definitions_as_people_do)
{
    struct Case {
        char const* language;
        char const* code;
        std::vector<std::string> definitions;
    };
    Case const CASES[] = {
        {"Rust", "impl Config { fn parse_config() {} }\n// fn not_me() {}\n", {"Impl Config", "Function parse_config"}},
        {"C", "static int *find(char *name) { return 0; }\nstruct Point { int x; };\n",
            {"Function find", "Struct Point"}},
        {"C++", "int& Box::size() { return m; }\nclass Box { void f() { } };\n",
            {"Function Box::size", "Class Box", "Function f"}},
        {"Go", "package a\ntype Config struct { A int }\nfunc (c *Config) Load() {}\n",
            {"Type Config", "Function Load"}},
        {"TypeScript (React)", "export class View { render() { return <b>function no() {}</b> } }",
            {"Class View", "Function render"}},
        {"Python", "class A:\n  def f(self): pass\n", {"Class A", "Function f"}},
        {"Java", "interface A { void f(); }", {"Trait A", "Function f"}},
        {"JavaScript", "function f() {}", {"Function f"}},
        {"C#", "class A {}", {}},
    };
    for (Case const& c : CASES) {
        std::vector<std::string> found;
        for (CodeDefinition const& definition : name_definitions(c.code, c.language))
            found.push_back(std::string(definition.label) + " " + definition.name);
        EXPECT_EQ(found, c.definitions) << c.language;
    }
}

TEST(SourceCode, survives_deeply_nested_text)
{
    std::string const deep(200'000, '{');
    EXPECT_LE(name_definitions("void f() " + deep, "C").size(), 4u);
}

TEST(SourceCode, counts_braces_outside_quotes)
{
    EXPECT_EQ(bracket_balance(R"(if (a == '{' || b == "}\"}") { {)"), 2);
    EXPECT_EQ(bracket_balance("} }"), -2);
}
