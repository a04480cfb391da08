#include "rag/rank/version_labels.h"

#include <gtest/gtest.h>

using namespace vembra;

TEST(VersionLabels, tell_versions_of_one_document_apart_and_leave_others_alone)
{
    int64_t const january = 1'767'225'600'000;
    struct Case {
        char const* title;
        char const* path;
        int64_t time;
        char const* label;
    };
    Case const cases[] = {
        {"Budget draft.xlsx", "/a/Budget draft.xlsx", january, "[EARLIER • 2026-01-01] Sheet"},
        {"Budget final.xlsx", "/b/Budget final.xlsx", january + 86'400'000, "[LATEST • 2026-01-02] Sheet"},
        {"Prices", "https://shop.example/prices", january / 1000, "[EARLIER • 2026-01-01] Sheet"},
        {"Prices", "https://shop.example/prices", january + 1, "[LATEST • 2026-01-01] Sheet"},
        {"README", "/apollo/README", january, "Sheet"}, {"README", "/boats/README", january + 86'400'000, "Sheet"},
        {"Notes 2025.md", "/a/Notes 2025.md", january, "Sheet"},
        {"notes.md", "/b/notes.md", january, "Sheet"}, // as old
    };
    std::vector<records::ChatCitation> passages;
    for (Case const& one : cases) {
        passages.push_back({.title = one.title, .locator_label = "Sheet", .file_path_or_url = one.path});
        passages.back().timestamp_ms = one.time;
        passages.back().artifact_id = "doc_" + std::to_string(passages.size());
    }
    rag::label_result_versions(passages);
    for (size_t i = 0; i < passages.size(); ++i)
        EXPECT_EQ(passages[i].locator_label, cases[i].label) << cases[i].path;
}
