#include "ingestor/extractors/professions/diagrams.h"
#include "ingestor/extractors/writing/bibliography.h"
#include "ingestor/extractors/writing/markup.h"
#include "ingestor/extractors/writing/screenplay.h"
#include "support/repeated.h"
#include "support/sections.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors;
using diagrams::extract_diagram;
using markup::extract_rich_markup;
using writers_academic::extract_bibliography;
using writers_academic::extract_writing_document;

TEST(Markup, titles_become_headings)
{
    struct Case {
        char const* path;
        char const* file;
        Sections sections;
    };
    Case const CASES[] = {
        {"a.tex",
            "\\documentclass{x}\n\\title{Boats}\n\\usepackage{y}\n\\begin{document}\n\\begin{abstract}\nShort. % "
            "no\n\\end{abstract}\n"
            "\\section*{Ropes} 5\\% \\textbf{more}\\\\next% no\n\\subsection{Knots}\n\\begin{itemize}[x]\\item "
            "one\n\\end{itemize}\nlast "
            "\\end{document}\nnever",
            {{"Preamble", "Boats"}, {"Abstract", "## Abstract\nShort."}, {"Ropes", "# Ropes\n5\\% more\nnext"},
                {"Knots", "## Knots\n- one\nlast", "Ropes"}}},
        {"a.rst", "Boats\n=====\n.. note\ntext\n\nKnots\n~~~~~\nx\n",
            {{"Boats", "# Boats\ntext"}, {"Knots", "### Knots\nx", "Boats"}}},
        {"a.adoc", "== Boats\n----\n= no\n----\n", {{"Boats", "## Boats\n```\n= no\n```"}}},
        {"a.org", "#+TITLE: Sea\n* Boats\n:PROPERTIES:\n:ID: 1\n:END:\n#+begin_src c\nx\n#+end_src\n",
            {{"Sea", "# Sea"}, {"Boats", "# Boats\n```\nx\n```"}}},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(extract_rich_markup(bytes_of(c.file), c.path), c.sections);
    EXPECT_EQ(extract_rich_markup(bytes_of(test::repeated("* Title\ntext\n", 40)), "a.org").size(), 1u);
}

TEST(Bibliography, each_reference_is_whole)
{
    EXPECT_EQ(extract_bibliography(bytes_of(
                  "TY  - JOUR\nAU  - Smith, J.\nAU  - Doe, A.\nTI  - Boats\nXX  - no\nER  - \nTY  - BOOK\nT1  - Sea")),
        (Sections {{"RIS Bibliography",
            "Reference Type: JOUR\nAuthors: Smith, J.; Doe, A.\nTitle: Boats\n\nReference Type: BOOK\nTitle: Sea"}}));
    EXPECT_EQ(extract_bibliography(bytes_of("@string{x = \"y\"}\n@Article{ a1 ,\n title = {M{\\\"u}ller \\& the\n  "
                                            "{Sea}, again},\n author=\"Ren\\'e, A\",\n"
                                            " pages = {1}, year = 2020 }\n@misc{b, pages = 3}")),
        (Sections {{"BibTeX References",
            "Citation [article]: a1\ntitle: Müller & the Sea, again\nauthor: René, A\nyear: 2020"}}));
}

TEST(Screenplay, comes_scene_by_scene)
{
    Sections const scenes {
        {"Scene: Title & Opening", "Boats"}, {"Scene: ext. harbour - day", "### ext. harbour - day\nANN\nHello."}};
    EXPECT_EQ(extract_writing_document(
                  bytes_of("Boats\n/* no */\next. harbour - day\n\n@ANN\nHello.\n/* open"), "a.fountain"),
        scenes);
    EXPECT_EQ(
        extract_writing_document(
            bytes_of("<FinalDraft><Paragraph Type='Scene Heading'><Text>INT. </Text><Text>HOUSE</Text></Paragraph>"
                     "<Paragraph Type='Character'><Text>Ann</Text></Paragraph><Paragraph "
                     "Type='Parenthetical'><Text>(low)</Text></Paragraph></FinalDraft>"),
            "a.fdx"),
        (Sections {{"Scene: INT. HOUSE", "### INT. HOUSE\n**ANN**\n*(low)*"}}));
}

TEST(Scrivener, reads_texts_of_its_own_folder_only)
{
    test::TemporaryHome const home;
    std::filesystem::path const data = home.path() / "a.scriv" / "Files" / "Data";
    for (char const* const item : {"A1", "B2"})
        std::filesystem::create_directories(data / item);
    std::ofstream(data / "A1" / "content.rtf") << "{\\rtf1 Once upon a time.}";
    std::ofstream(home.path() / "secret.txt") << "secret";
    std::filesystem::create_symlink(home.path() / "secret.txt", data / "B2" / "synopsis.txt");
    std::string const project =
        "<ScrivenerProject><BinderItem UUID='A1' Type='Text'><Title>One</Title><Children><BinderItem UUID='B2' "
        "Type='Folder'>"
        "<Title>Two</Title></BinderItem><BinderItem UUID='../../..' "
        "Type='Text'><Title>Out</Title></BinderItem></Children></BinderItem></ScrivenerProject>";
    EXPECT_EQ(extract_writing_document(bytes_of(project), (home.path() / "a.scriv" / "a.scrivx").string()),
        (Sections {{"Scrivener Binder Outline", "- [Text] One\n- [Folder] Two\n- [Text] Out"},
            {"Scrivener: One", "Once upon a time."}}));
}

TEST(Diagrams, tell_their_words_and_what_belongs_together)
{
    std::string const model = "<mxGraphModel><mxCell id='3' source='1' target='2' value='to'/><mxCell id='1' "
                              "value='&lt;b&gt;A&lt;/b&gt;&amp;nbsp;b'/></mxGraphModel>";
    // The second page is packed: raw deflate of the percent-encoded "<mxGraphModel><mxCell id="1"
    // value="C"/></mxGraphModel>".
    std::string const packed = "UzV2zq1wL0osyPDNT0nNUTV2VQWJOKfm5KgaGWSmqBq7qBoZGQIxkFuWmFOaChFxBou4QdQDGWiGAAA=";
    EXPECT_EQ(extract_diagram(bytes_of("<mxfile><diagram id='x' name=\"One\">" + model
                  + "</diagram><diagram>rubbish</diagram><diagram name=\"Two &amp; more\">" + packed
                  + "</diagram></mxfile>")),
        (Sections {
            {"Draw.io Page 1: One", "Node: A b\nEdge: A b --[to]--> 2"}, {"Draw.io Page 3: Two & more", "Node: C"}}));
    EXPECT_EQ(extract_diagram(
                  bytes_of("<svg><title>Map</title><g inkscape:label='Legend'><text>x<tspan>North</tspan><tspan>South  "
                           "side</tspan></text></g></svg>")),
        (Sections {{"SVG Vector Labels", "Map\n[Legend] x\n[Legend] North\n[Legend] South side"}}));
    EXPECT_EQ(extract_diagram(
                  bytes_of(R"({"type": "excalidraw", "elements": [{"type": "text", "id": "a", "text": "A", "y": 100},
        {"type": "text", "id": "b", "originalText": "B", "x": 50.5, "y": 0}, {"type": "arrow", "startBinding": {"elementId": "a"}, "endBinding": {"elementId": "z"}}]})")),
        (Sections {{"Excalidraw Canvas", "B\nA\nFlow: A -> z"}}));
    EXPECT_EQ(extract_diagram(bytes_of("graph TD\nA-->B\n")), (Sections {{"Diagram Source", "graph TD\nA-->B"}}));
}
