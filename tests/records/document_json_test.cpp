#include "records/documents.h"
#include "records/record.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::records;
using testing::HasSubstr;
using Chunks = std::vector<DocumentChunkV2>;

static DocumentChunkV2 chunk()
{
    return {.chunk_id = "doc_1#0",
        .artifact_id = "doc_1",
        .vault_id = "personal",
        .chunk_index = 7,
        .raw_text = "a \"quoted\"\nline \x01 ü",
        .contextual_text = "c",
        .byte_end = UINT64_MAX,
        .embedding_int8 = {255, 0, 128},
        .created_at_ms = -5,
        .hlc_timestamp = "h",
        .source_path = "C:\\x"};
}

TEST(DocumentJson, a_chunk_is_written_in_the_order_of_its_fields_and_reads_back)
{
    std::string const json = serialize(Chunks {chunk()});
    EXPECT_EQ(json,
        R"([{"chunkId":"doc_1#0","artifactId":"doc_1","vaultId":"personal","chunkIndex":7,)"
        R"("rawText":"a \"quoted\"\nline \u0001 ü","contextualText":"c","sectionHeading":null,"byteStart":0,)"
        R"("byteEnd":18446744073709551615,"pageNumber":null,"embeddingInt8":[255,0,128],"createdAtMs":-5,)"
        R"("hlcTimestamp":"h","appName":null,"sourcePath":"C:\\x"}])");
    EXPECT_EQ(deserialize<Chunks>(json).value(), Chunks {chunk()});

    DocumentChunkV2 without = chunk();
    without.embedding_int8.clear();
    std::string const shorter = serialize(without);
    EXPECT_THAT(shorter, testing::Not(HasSubstr("embeddingInt8")));
    EXPECT_EQ(deserialize<DocumentChunkV2>(shorter).value(), without);
}

TEST(DocumentJson, what_breaks_a_rule_is_named)
{
    std::string const good = serialize(Chunks {chunk()});
    struct Case {
        std::string_view from;
        std::string_view to;
        std::string_view error; // empty: it still reads
    };
    Case const cases[] = {
        {"\"chunkIndex\":7", "\"chunkIndex\":7,\"later\":{\"x\":[1,{}]}", ""},
        {"\"appName\":null,", "", ""},
        {"\"chunkIndex\":7", "\"chunkIndex\":4294967296", "invalid value: integer `4294967296`, expected u32"},
        {"\"chunkIndex\":7", "\"chunkIndex\":-1", "invalid value: integer `-1`, expected u32"},
        {"\"chunkIndex\":7", "\"chunkIndex\":7.0", "invalid type: floating point `7.0`, expected u32"},
        {"\"chunkIndex\":7", "\"chunkIndex\":07", "invalid number"},
        {"[255,", "[256,", "invalid value: integer `256`, expected u8"},
        {"\"hlcTimestamp\":\"h\",", "", "missing field `hlcTimestamp`"},
        {"\"hlcTimestamp\":\"h\"", "\"chunkId\":\"h\"", "duplicate field `chunkId`"},
        {"\"hlcTimestamp\":\"h\"", "\"hlcTimestamp\":null", "invalid type: null, expected a string"},
        {"\"C:\\\\x\"}]", "\"C:\\\\x\"}", "EOF"},
        {"\"C:\\\\x\"}]", "\"C:\\\\x\"},]", "trailing comma"},
        {"\"C:\\\\x\"}]", "\"\\ud83d\"}]", "surrogate"},
        {"\"C:\\\\x\"}]", "\"\xff\"}]", "invalid unicode"},
        {"[{", "[5,{", "invalid type: integer `5`, expected struct DocumentChunkV2"},
    };
    for (auto const& [from, to, error] : cases) {
        std::string json = good;
        ASSERT_NE(json.find(from), json.npos) << from;
        json.replace(json.find(from), from.size(), to);
        auto const read = deserialize<Chunks>(json);
        if (error.empty())
            EXPECT_EQ(read.value(), Chunks {chunk()}) << to;
        else
            EXPECT_THAT(read ? "it was read" : read.error().message, HasSubstr(error)) << to;
    }
}

TEST(DocumentJson, a_record_may_come_as_a_list_of_its_values)
{
    std::string const first_ten = R"("c","a","v",0,"r","x",null,0,1,3)";
    EXPECT_THAT(deserialize<Chunks>("[[" + first_ten + "]]").error().message,
        HasSubstr("invalid length 11, expected struct DocumentChunkV2 with 15 elements"));
    auto const read = deserialize<Chunks>("[[" + first_ten + R"(,[1],9,"h","app"]])");
    EXPECT_EQ(read.value().at(0).app_name, "app");
    EXPECT_FALSE(deserialize<Chunks>("[[" + first_ten + R"(,[1],9,"h","app","s",1]])"));
}

TEST(DocumentJson, a_source_kind_has_one_spelling_in_json_and_several_in_stored_rows)
{
    EXPECT_EQ(deserialize<DocumentSourceKind>("\"uiaViewport\"").value(), DocumentSourceKind::UiaViewport);
    EXPECT_EQ(deserialize<DocumentSourceKind>(" { \"pdf\" : null } ").value(), DocumentSourceKind::Pdf);
    for (std::string_view refused : {"\"uia_viewport\"", "\"PDF\"", "{\"pdf\":1}", "{\"pdf\":null,\"xml\":null}"})
        EXPECT_FALSE(deserialize<DocumentSourceKind>(refused)) << refused;
    EXPECT_THAT(deserialize<DocumentSourceKind>("\"PDF\"").error().message,
        HasSubstr("unknown variant `PDF`, expected one of `pdf`, `docx`"));

    for (int kind = 0; kind <= int(DocumentSourceKind::Diagram); ++kind)
        EXPECT_EQ(parse_source_kind(name_of(DocumentSourceKind(kind))), DocumentSourceKind(kind));
    EXPECT_EQ(parse_source_kind(" PDF "), DocumentSourceKind::Pdf);
    EXPECT_EQ(parse_source_kind("kicad_pcb"), DocumentSourceKind::CadBim);
    EXPECT_EQ(parse_source_kind("?"), DocumentSourceKind::PlainText);
}
