#include "rules/language.h"

#include <gtest/gtest.h>

using vembra::rules::language_for_path;

TEST(Language, reads_paths_titles_and_special_names)
{
    struct Case {
        char const* path;
        char const* label; // null for none
    };
    constexpr Case CASES[] = {
        {"/src/Dockerfile", "Dockerfile"},
        {"Dockerfile.dev", "Dockerfile"},
        {"dev.dockerfile", "Dockerfile"},
        {"CMakeLists.txt", "CMake"},
        {"Cargo.lock", "TOML"},
        {"C:\\work\\main.RS", "Rust"},
        {"\u25cf main.rs", "Rust"},
        {" \"REPORT.PDF\"* ", "PDF"},
        {"a.c++", "C++"},
        {"README", nullptr},
        {".env", nullptr},
        {"name.", nullptr},
        {"folder.rs/", nullptr},
        {"https://example.org/a.js?v=2", nullptr},
        {" *'\u25cf ", nullptr},
        {"", nullptr},
    };
    for (Case const& c : CASES) {
        auto const label = language_for_path(c.path);
        EXPECT_EQ(label.value_or("none"), c.label ? c.label : "none") << c.path;
    }
}
