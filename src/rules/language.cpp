#include "rules/language.h"

#include "base/text.h"

#include <string>
#include <unordered_map>

namespace vembra::rules {

namespace {
struct Language {
    std::string_view label;
    std::string_view extensions;
};

constexpr Language LANGUAGES[] = {
    {"Rust", "rs"},
    {"TypeScript", "ts mts cts"},
    {"TypeScript (React)", "tsx"},
    {"JavaScript", "js mjs cjs"},
    {"JavaScript (React)", "jsx"},
    {"Python", "py pyi pyw"},
    {"Jupyter Notebook", "ipynb"},
    {"Go", "go"},
    {"C", "c h"},
    {"C++", "cpp cc cxx hpp hxx hh c++ h++"},
    {"C#", "cs"},
    {"Java", "java"},
    {"Kotlin", "kt kts"},
    {"Swift", "swift"},
    {"Ruby", "rb rake gemspec"},
    {"PHP", "php phtml php3 php4 php5 php7 phps"},
    {"SQL", "sql"},
    {"Shell", "sh bash zsh ksh fish"},
    {"HTML", "html htm"},
    {"CSS", "css scss sass less"},
    {"YAML", "yaml yml"},
    {"TOML", "toml"},
    {"JSON", "json jsonc jsonl"},
    {"Dart", "dart"},
    {"Scala", "scala sc"},
    {"Elixir", "elixir ex exs"},
    {"Clojure", "clojure clj cljs cljc edn"},
    {"Haskell", "haskell hs lhs"},
    {"Lua", "lua"},
    {"R", "r rmd"},
    {"Julia", "julia jl"},
    {"Zig", "zig"},
    {"Nim", "nim nims"},
    {"V", "v vsh"},
    {"OCaml", "ocaml ml mli"},
    {"Erlang", "erlang erl hrl"},
    {"Solidity", "solidity sol"},
    {"Terraform", "terraform tf tfvars hcl"},
    {"Dockerfile", "dockerfile"},
    {"PowerShell", "ps1 psm1 psd1"},
    {"Batch", "bat cmd"},
    {"Makefile", "makefile mk"},
    {"CMake", "cmake"},
    {"Protobuf", "proto"},
    {"GraphQL", "graphql gql"},
    {"Vue", "vue"},
    {"Svelte", "svelte"},
    {"Perl", "perl pl pm"},
    {"F#", "fs fsi fsx"},
    {"Groovy", "groovy gvy gradle"},
    {"XML", "xml svg"},
    {"Markdown", "md mdx markdown"},
    {"PDF", "pdf"},
    {"Word", "doc docx"},
    {"Spreadsheet", "xls xlsx csv"},
    {"Presentation", "ppt pptx"},
    {"Plain Text", "txt text rtf"},
};

constexpr std::pair<std::string_view, std::string_view> SPECIAL_NAMES[] = {
    {"dockerfile", "Dockerfile"},
    {"containerfile", "Dockerfile"},
    {"makefile", "Makefile"},
    {"gnumakefile", "Makefile"},
    {"cmakelists.txt", "CMake"},
    {"cargo.toml", "TOML"},
    {"cargo.lock", "TOML"},
    {"gemfile", "Ruby"},
    {"rakefile", "Ruby"},
    {"jenkinsfile", "Groovy"},
};

std::string_view without_title_marks(std::string_view title)
{
    constexpr std::string_view MARKS[] = {"\"", "'", "*", "\u25cf"}; // editors show unsaved changes by the last two
    for (bool stripped = true; stripped;) {
        stripped = false;
        for (std::string_view const mark : MARKS) {
            if (title.starts_with(mark)) {
                title.remove_prefix(mark.size());
                stripped = true;
            }
            if (title.ends_with(mark)) {
                title.remove_suffix(mark.size());
                stripped = true;
            }
        }
    }
    return title;
}

std::unordered_map<std::string_view, std::string_view> const& labels_by_extension()
{
    static auto const labels = [] {
        std::unordered_map<std::string_view, std::string_view> result;
        for (Language const& language : LANGUAGES) {
            for (std::string_view const extension : text::split(language.extensions, " "))
                result.emplace(extension, language.label);
        }
        return result;
    }();
    return labels;
}
} // namespace

std::optional<std::string_view> language_for_path(std::string_view path_or_title)
{
    std::string const lowered = text::lower(text::file_name(without_title_marks(text::trim(path_or_title))));

    for (auto const& [special, label] : SPECIAL_NAMES) {
        if (lowered == special)
            return label;
    }
    if (lowered.starts_with("dockerfile.") || lowered.starts_with("containerfile."))
        return "Dockerfile";

    size_t const dot = lowered.rfind('.');
    if (dot == lowered.npos)
        return std::nullopt;
    auto const found = labels_by_extension().find(std::string_view(lowered).substr(dot + 1));
    if (found == labels_by_extension().end())
        return std::nullopt;
    return found->second;
}

} // namespace vembra::rules
