#include "graph/workspace/manifests.h"
#include "graph/workspace/workspace_scan.h"

#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::graph;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Manifests, name_the_packages_that_a_project_needs)
{
    using Parse = std::vector<std::string> (*)(std::string_view);
    struct Case {
        Parse parse;
        std::string_view text;
        std::vector<std::string> names;
    };
    Case const cases[] = {
        {parse_cargo_dependencies,
            "[package]\nname = \"x\"\n[dependencies]\nalpha = { version = \"1\",\n  features = [\"deep = 1\"] }\n"
            "beta.workspace = true # gamma = 1\n[target.'cfg(windows)'.dependencies.gamma-sys]\nversion = \"2\"\n",
            {"alpha", "beta", "gamma-sys"}},
        {parse_cargo_members, "[workspace]\nmembers = [\"crates/*\", 'tools/cli/']\nresolver = \"2\"\n",
            {"crates/*", "tools/cli"}},
        {parse_package_json_dependencies,
            R"({"name":"x","devDependencies":{"vite":"5"},"dependencies":{"react":"18","d3":"7"}})",
            {"d3", "react", "vite"}},
        {parse_package_json_dependencies, R"({"dependencies":["react"]})", {}},
        {parse_package_json_dependencies, "{", {}},
        {parse_pyproject_dependencies,
            "[project]\ndependencies = [\n  \"requests>=2.31\",\n  \"numpy[extra]~=1.26\" ]\nname = \"x\"\n",
            {"requests", "numpy"}},
        {parse_pyproject_dependencies, "[tool.poetry.dependencies]\nPython = \"^3\"\nDjango = \"5\"\n", {"Django"}},
    };
    for (Case const& one : cases)
        EXPECT_EQ(one.parse(one.text), one.names) << one.text;
}

TEST(SourceModules, tell_what_others_can_call)
{
    struct Case {
        std::string_view path, text, module;
        std::vector<std::string> functions;
    };
    Case const cases[] = {
        {"crates/core/src/graph/mod.rs",
            "/* pub fn old() {} */\n#[inline] pub fn walk<T>(x: T) {}\n    pub fn new() {}\nfn inner() {}\n", "graph",
            {"walk", "new"}},
        {"src/lib.rs", "", "lib", {}},
        {"src/components/index.tsx",
            "export const run = async () => {}\nexport const LIMIT = 5\nexport default function App() {}\n",
            "components", {"run", "App"}},
        {"app/__init__.py", "def open_it(path):\n    def inner():\ndef _hidden():\nasync def close():\n", "app",
            {"open_it", "close"}},
    };
    for (Case const& one : cases) {
        auto const modules = modules_of(one.path, one.text);
        ASSERT_EQ(modules.size(), 1u) << one.path;
        EXPECT_EQ(modules[0].name, one.module);
        EXPECT_EQ(modules[0].functions, one.functions) << one.path;
    }
    EXPECT_EQ(modules_of("src/a.rs", "mod walls;\n").back().name, "walls");
}

TEST(WorkspaceScan, never_leaves_the_project)
{
    test::TemporaryHome const home;
    auto const write = [&](std::filesystem::path const& path, std::string_view text) {
        std::filesystem::create_directories((home.path() / path).parent_path());
        std::ofstream(home.path() / path) << text;
    };
    write("secret/Cargo.toml", "[dependencies]\nsecret = \"1\"\n");
    write("secret/src/lib.rs", "pub fn secret() {}\n");
    write("work/Cargo.toml",
        "[workspace]\nmembers = [\"crates/*\", \"../secret\", \"link\"]\n[dependencies]\nserde = \"1\"\n");
    write("work/crates/core/Cargo.toml", "[dependencies]\nSerde = \"1\"\nregex = \"1\"\n");
    write("work/crates/core/src/lib.rs", "pub fn open() {}\n");
    write("work/target/made.rs", "pub fn made() {}\n");
    std::filesystem::create_directory_symlink(home.path() / "secret", home.path() / "work/link");

    WorkspaceScan const scan = scan_workspace(home.path() / "work");
    EXPECT_THAT(scan.dependencies, ElementsAre("serde", "regex"));
    ASSERT_EQ(scan.modules.size(), 1u);
    EXPECT_THAT(scan.modules[0].functions, ElementsAre("open"));

    std::string const before = workspace_fingerprint(home.path() / "work");
    EXPECT_EQ(workspace_fingerprint(home.path() / "work"), before);
    write("work/crates/core/src/lib.rs", "pub fn open_it() {}\n");
    EXPECT_NE(workspace_fingerprint(home.path() / "work"), before);
    EXPECT_THAT(scan_workspace(home.path() / "nowhere").modules, IsEmpty());
}
