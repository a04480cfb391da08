#include "formats/html.h"

#include "support/repeated.h"

#include <chrono>
#include <gtest/gtest.h>

using namespace vembra::formats;
using vembra::test::repeated;

namespace {

std::string rendered(std::string_view html)
{
    return render_html_text(html, false);
}

} // namespace

TEST(Html, renders_text_with_light_marks)
{
    std::pair<std::string_view, std::string_view> const cases[] = {
        {"<h2>Über  uns</h2><p>a\n b<br>c</p><ul><li>x<li>y</ul>", "## Über uns\na\nb\nc\n\n- x\n- y"},
        {"a<script>if (a < b) {}</script><!-- <p>no --> b<SVG><text>c</text></SVG >", "a b"},
        {"a<nav>b", "a"},
        {"a <div class='hidden' title=\"hidden\">b</div><div hidden>x<br><div>y</div><script>'</div>'</script>z</div>c",
            "a\n\nb\nc"},
        {"<p style='color:red; Display : none'>x<p>a<span style=\"font-size:0\">y</span> <i style='font-size: "
         "0.9em'>b</i>",
            "a b"},
        {"<ul><li>a<li hidden>x</ul><b hidden>y", "- a"},
        {"a<template><p>x</p></template><i style='left: -9999px'>y</i> <b style=\"left:-10px\">b</b>", "a b"},
        {"<h1>Install<a class=headerlink href=#install>&para;</a></h1>", "# Install"},
        {"<h2>\n <div>Long\ntitle</div></h2>text <a>§ 5</a>", "## Long title\ntext § 5"},
        {"<ul>\n<li>\n<p>a</p><li><ul><li>b</ul><li></li></ul>", "- a\n\n- b"},
        {"<script></scripts></script><style></style>a", "a"},
        {"1 < 2 and <!-- open", "1 2 and !-- open"},
        {"1 < 2 and 3 > 2", "1 2 and 3 > 2"},
        {"<p x-on='() => 1' title=\"a > b\">c</p><a href=\"x>d</a><a href=\"y\">e</a>", "c\nde"},
        {"x<footer/>y", "xy"},
        {"<dl><dt>term</dt><dd>meaning</dd></dl>", "term\nmeaning"},
    };
    for (auto const& [html, text] : cases)
        EXPECT_EQ(rendered(html), text) << html;
}

TEST(Html, what_its_style_sheets_hide_is_no_text_of_a_page)
{
    constexpr std::string_view BODY = "<p class='note big' id=top>a</p><p>b</p>";
    std::pair<std::string_view, std::string_view> const cases[] = {
        {".note { display: none }", "b"},
        {"@layer x { .a, .note /* } */ { color: red; visibility: hidden } }", "b"},
        {"@media screen { #top { left: -9999px !important } } #top { display: block }", "b"},
        {".x::before { content: '}' } .note { display: none } .big { color: red }", "b"},
        {"body { display: none }", "a\nb"}, // until a script has run
        {".x .note, div.note, .note.small, .note:hover { display: none }", "a\nb"},
        {"p.note { display: none } p { display: block }", "b"},
        {".big.note { display: none } .open .note { display: block }", "a\nb"},
        // And what is there for whoever opens it, or has a larger screen.
        {".note { display: none } .note.open { display: block }", "a\nb"},
        {".note { display: none } @media (min-width: 50em) { .big { display: block } }", "a\nb"},
        {"@media print { .note { display: none } } @media (max-width: 9em) { .note { display: none } }", "a\nb"},
        {".note { display: none } .big { display: flex }", "a\nb"},
        {".big { display: flex } .note { display: none }", "b"},
    };
    for (auto const& [sheet, text] : cases)
        EXPECT_EQ(rendered("<style>" + std::string(sheet) + "</style>" + std::string(BODY)), text) << sheet;
    EXPECT_EQ(rendered("<noscript><style>.note { display: none }</style></noscript>" + std::string(BODY)), "a\nb");
    EXPECT_EQ(html_to_text("<style>.note { display: none }</style><main>" + std::string(BODY) + repeated("c", 240)),
        "b\n" + repeated("c", 240));
    EXPECT_EQ(rendered("<style>.note { display: none }</style><script>$('.note').show()</script>" + std::string(BODY)),
        "a\nb");
    EXPECT_EQ(
        rendered("<style>.note { display: none }</style><script>$('.notes').show()</script>" + std::string(BODY)), "b");
}

TEST(Html, decodes_entities_once)
{
    EXPECT_EQ(decode_html_entities("&amp;lt; &#128512;&#x41;&nbsp;M&uuml;ller&rsquo;s &szlig;"), "&lt; 😀A Müller’s ß");
    EXPECT_EQ(decode_html_entities("&iexcl;&copy;&iquest;&Agrave;&yuml;"), "¡©¿Àÿ");
    EXPECT_EQ(decode_html_entities("it&#146;s 5&#128; &#x9F;"), "it’s 5€ Ÿ"); // numbers of Windows
    EXPECT_EQ(decode_html_entities("&apos;&omega;&bull;&mdash;&minus;&ge;"), "'ω•—−≥");
    EXPECT_EQ(decode_html_entities("&nosuch; &#xD800; & &toolongforanentity; &#;"),
        "&nosuch; &#xD800; & &toolongforanentity; &#;");
}

TEST(Html, renders_tables_as_pipe_tables)
{
    EXPECT_EQ(rendered("x<table><tr><th>A</th><th>B</th></tr><tr><td><p>a|b</p><p>c</p></td></tr></table>y"),
        "x\n\n| A | B |\n| --- | --- |\n| a\\|b c | |\n\ny");
    EXPECT_EQ(rendered("<table><tr><td>a<td>b<tr><td>c</table>"), "| a | b |\n| --- | --- |\n| c | |"); // no end tags
    EXPECT_EQ(rendered("a<table><tr><td>&nbsp;</td></tr></table>b"), "a\nb"); // it only takes up room
}

TEST(Html, cells_stay_in_their_columns_beside_and_below_wider_ones)
{
    EXPECT_EQ(
        rendered("<table><tr><th rowspan=2>Name<th colspan='2'>Price<th>Stock<tr><td>net<td>gross<td>now"
                 "<tr><td>Lamp<td>10<td>12<td rowspan=\"2\">5<tr><td>Rope<td>3<td>4<tr><td>a<td>b<td>c<td>d</table>"),
        "| Name | Price | | Stock |\n| --- | --- | --- | --- |\n| | net | gross | now |\n| Lamp | 10 | 12 | 5 |\n"
        "| Rope | 3 | 4 | |\n| a | b | c | d |");
}

TEST(Html, neighbours_do_not_run_together)
{
    EXPECT_EQ(rendered("10<sup>6</sup> km<sup>2</sup>, 10<sup>\u22123</sup>"), "10^6 km2, 10^\u22123");
    EXPECT_EQ(rendered("<details><summary>More</summary>text</details><select><option>a<option>b</select>c"),
        "More\ntext\na\nb\nc");
}

TEST(Html, tables_within_tables_lose_nothing)
{
    std::string const text =
        rendered("<table><tr><td>Dear Ann,<table><tr><td>You owe<td>42</td></tr></table>yours, Bob</td></tr>"
                 "<tr><td>footer</td></tr></table>");
    EXPECT_EQ(text, "Dear Ann,\n\n| You owe | 42 |\n| --- | --- |\n\nyours, Bob\nfooter");
}

TEST(Html, the_text_of_a_layout_table_flows_on)
{
    EXPECT_EQ(rendered("<table><tr><td><td><h1>News</h1><p>One\nline</p><p>Two<br>three</"
                       "p><td>&nbsp;<tr><td><pre>a\nb</pre></table>"),
        "News\n\nOne line\n\nTwo\nthree\na\nb");
}

TEST(Html, prefers_the_marked_main_content_when_it_is_long_enough)
{
    auto const page = [](size_t length) {
        return "<title>News</title>menu" + repeated("y", 120) + "<main>" + repeated("x", length) + "</main>";
    };
    EXPECT_EQ(html_to_text(page(240)), "# News\n\n" + repeated("x", 240));
    EXPECT_TRUE(html_to_text(page(239)).starts_with("# News\n\nmenu"));
    EXPECT_EQ(html_to_text("<header>Only a header</header>"), "Only a header"); // a short page is taken whole
}

TEST(Html, all_posts_of_a_blog_belong_to_its_page)
{
    std::string const post = "<article><header><h2>Post</h2></header>" + repeated("x", 240) + "</article>";
    std::string const shown = "## Post\n" + repeated("x", 240);
    EXPECT_EQ(html_to_text("<header>Site</header>" + post + "menu"), shown);
    EXPECT_EQ(html_to_text("<header>Site</header>" + post + post), shown + "\n\n" + shown);
}

TEST(Html, a_comment_in_a_listing_is_no_heading)
{
    EXPECT_EQ(rendered("<p>Run:<pre># first\nmake</pre><p>Then <pre>make install</pre>"),
        "Run:\n```\n# first\nmake\n```\nThen\nmake install");
}

TEST(Html, a_title_is_not_said_twice)
{
    EXPECT_EQ(prepend_page_title("# The News Today\nx", "news today"), "# The News Today\nx");
    EXPECT_EQ(prepend_page_title("# From Wikipedia, news\nx", "News"), "# News\n\n# From Wikipedia, news\nx");
    EXPECT_EQ(prepend_page_title("", "News"), "");
    EXPECT_EQ(html_to_text("<title>News</title><h1>News today</h1>"), "# News today");
    EXPECT_EQ(html_to_text("<title>News</title>"), "News");
}

TEST(Html, hostile_pages_take_linear_time)
{
    auto const start = std::chrono::steady_clock::now();
    for (std::string_view piece :
        {"<", "<!--", "<table><tr><td>", "&", "<table", "<td>x", "<style>", "<style></style>"})
        rendered(repeated(piece, 300'000));
    for (std::string_view piece : {"{", "@media{", ".a.b{display:none}", "a.b{display:none}", "/*", "'", "\\"})
        rendered("<style>" + repeated(piece, 300'000) + "</style>" + repeated("<p class=a>x", 100'000));
    rendered("<style>" + repeated(".a", 300'000) + "{display:none}</style>" + repeated("<p class=a>x", 300'000));
    rendered("<table><tr>" + repeated("<td>x", 100'000) + repeated("<tr><td>x", 100'000));
    rendered("<table><tr>" + repeated("<td colspan=999 rowspan=999>x", 100'000) + repeated("<tr><td>x", 100'000));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}
