#include "resolver/document_path.h"
#include "resolver/document_title.h"

#include <gtest/gtest.h>

using namespace vembra::resolver;

TEST(DocumentPath, tells_documents_from_what_programs_keep)
{
    struct Case {
        char const* path;
        bool is_document;
    };
    constexpr Case CASES[] = {
        {"C:\\Users\\ann\\AppData\\Local\\Temp\\report.docx", true},
        {"C:\\Users\\ann\\AppData\\Local\\Notes\\report.docx", false},
        {"C:/Users/ann/AppData/Roaming/note.txt", false},
        {"/home/ann/~$budget.xlsx", false},
        {"/home/ann/.~lock.budget.ods#", false},
        {"/home/ann/.config/Code/notes.txt", false},
        {"/home/ann/.local/share/Trash/files/report.odt", false},
        {"/home/ann/logs/a.txt", false},
        {"/home/ann/photo.JPG", false},
        {"/home/ann/drawing.svg", true},
        {"/home/ann/yarn.lock", false},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(is_document_path(c.path), c.is_document) << c.path;
}

TEST(DocumentTitle, is_made_from_the_file_name)
{
    EXPECT_EQ(document_title_from_path("/a/q3__budget-review.xlsx"), "Q3: Budget Review");
    EXPECT_EQ(document_title_from_path("C:\\a\\iPhone_notes"), "iPhone Notes");
    EXPECT_EQ(document_title_from_path("/a/brief-an-den-vermieter.pdf"), "Brief an den Vermieter");
    EXPECT_EQ(document_title_from_path("/a/2026-03-12 Notizen  zum Umbau.odt"), "2026-03-12 Notizen zum Umbau");
    EXPECT_EQ(document_title_from_path("/a/b/"), "B");
    EXPECT_EQ(document_title_from_path("/a/.bashrc"), ".bashrc");
    EXPECT_EQ(document_title_from_path("/a/---.txt"), "---");
    EXPECT_EQ(document_title_from_path(""), "Untitled Document");
}

TEST(DocumentTitle, is_read_out_of_the_window_that_shows_it)
{
    EXPECT_EQ(title_from_viewer_window("report.pdf - Adobe Acrobat Reader (64-bit)", "report"), std::nullopt);
    EXPECT_EQ(title_from_viewer_window("Quarterly Results 2024.pdf - Adobe Acrobat Reader DC - Google Chrome", "q4"),
        "Quarterly Results 2024");
    EXPECT_EQ(title_from_viewer_window("\u25cf The  plan - Visual Studio Code", "a"), "The plan");
    for (auto const* window : {"plan.md (~/notes) - gedit", "~/notes/plan.md - Mousepad", "plan.py — KWrite",
             "*plan.md - /home/ada/notes - Geany", "plan.md — Kate", "Xpdf: /home/ada/plan.pdf"})
        EXPECT_EQ(title_from_viewer_window(window, "plan"), std::nullopt) << window;
    EXPECT_EQ(title_from_viewer_window("Tide tables — Mozilla Firefox", "tides"), "Tide tables");
    EXPECT_EQ(title_from_viewer_window("План проекта — LibreOffice Writer", "отчёт"), "План проекта");
    EXPECT_EQ(title_from_viewer_window("report Properties", "a"), std::nullopt);
    EXPECT_EQ(title_from_viewer_window("https://example.org/a - Google Chrome", "a"), std::nullopt);
}

TEST(DocumentTitle, that_a_document_gives_itself_may_be_in_any_script)
{
    for (auto const* title : {"Quarterly results", "Отчёт за март", "会議の議事録", "תקציב"})
        EXPECT_TRUE(is_meaningful_title(title, "scan0001")) << title;
    for (auto const* title : {"Untitled", "Scan 0001", "2026-03-12", "Microsoft Word - plan.docx"})
        EXPECT_FALSE(is_meaningful_title(title, "scan0001")) << title;
}
