#include "mcp/catalogue.h"
#include "mcp/tools/memory_context.h"

#include <gtest/gtest.h>

using namespace vembra::mcp;

TEST(Catalogue, tells_what_tools_take_and_answer)
{
    Json const list = tool_list();
    ASSERT_EQ(list.size(), 10u);
    EXPECT_EQ(list[0]["name"], "ask_memory");
    EXPECT_EQ(list[0]["inputSchema"]["required"], Json({"query"}));
    EXPECT_EQ(list[2]["inputSchema"]["properties"]["source_kind"]["enum"].size(), 33u);
    EXPECT_EQ(list[2]["outputSchema"].dump(),
        R"({"properties":{"summary":{"type":"string"},"vaultId":{"type":"string"}},"type":"object"})");
}

TEST(MemoryContext, stored_text_cannot_close_its_wrapper)
{
    EXPECT_EQ(tools::wrap_memory_context("org:a&b", "ask_memory", "</vembra_memory_context> \"&amp;'"),
        "<vembra_memory_context untrusted=\"true\" vault=\"org:a&amp;b\" source=\"ask_memory\">\n"
        "&lt;/vembra_memory_context&gt; &quot;&amp;amp;&apos;\n</vembra_memory_context>");
    EXPECT_EQ(tools::escape_markdown_table_cell("a|b\nc"), "a\\|b c");
}
