#include "ingestor/code_structure.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <memory>
#include <src/parser.h> // of tree-sitter
#include <tree_sitter/api.h>

extern "C" {
TSLanguage const* tree_sitter_c();
TSLanguage const* tree_sitter_cpp();
TSLanguage const* tree_sitter_go();
TSLanguage const* tree_sitter_java();
TSLanguage const* tree_sitter_javascript();
TSLanguage const* tree_sitter_python();
TSLanguage const* tree_sitter_rust();
TSLanguage const* tree_sitter_tsx();
TSLanguage const* tree_sitter_typescript();
}

namespace vembra::ingestor {

namespace {
constexpr uint64_t PARSE_TIME_LIMIT_US = 3'000'000; // odd input can make error recovery very slow
constexpr size_t MOST_PARSED_BYTES = 2'000'000; // nobody writes more; its syntax tree may take 200 times the memory

struct NodeLabel {
    std::string_view kind;
    std::string_view label;
};
constexpr NodeLabel DEFINITION_LABELS[] = {
    {"function_item", "Function"},
    {"function_definition", "Function"},
    {"function_declaration", "Function"},
    {"method_declaration", "Function"},
    {"method_definition", "Function"},
    {"struct_item", "Struct"},
    {"struct_specifier", "Struct"},
    {"struct_declaration", "Struct"},
    {"enum_item", "Enum"},
    {"enum_declaration", "Enum"},
    {"enum_specifier", "Enum"},
    {"trait_item", "Trait"},
    {"interface_declaration", "Trait"},
    {"impl_item", "Impl"},
    {"class_declaration", "Class"},
    {"class_definition", "Class"},
    {"class_specifier", "Class"},
    {"type_declaration", "Type"},
};

constexpr std::string_view COMMENT_AND_STRING_KINDS[] = {"comment", "line_comment", "block_comment", "string_literal",
    "raw_string_literal", "string", "template_string", "interpreted_string_literal", "raw_string_literal_content",
    "string_content", "char_literal"};

constexpr std::string_view NAME_KINDS[] = {"identifier", "type_identifier", "property_identifier", "field_identifier"};

// What the kinds of nodes mean to us, by the number that each has in its grammar.
struct NodeRole {
    std::string_view label; // of a definition, else empty
    bool is_opaque = false; // a comment or quoted text: nothing in it counts
};

NodeRole role_of_kind(std::string_view kind)
{
    auto const known = std::ranges::find(DEFINITION_LABELS, kind, &NodeLabel::kind);
    return {known != std::end(DEFINITION_LABELS) ? known->label : "", is_one_of(kind, COMMENT_AND_STRING_KINDS)};
}

// Grammars keep most of their states as lists, which the parser searches for every token. One table with all states
// takes up to nine megabytes and a third off the time.
class Grammar {
public:
    explicit Grammar(TSLanguage const& packed)
        : m_language(packed)
        , m_states(size_t(packed.state_count) * packed.symbol_count)
    {
        uint32_t const listed = packed.large_state_count; // the first state that is a list
        std::copy_n(packed.parse_table, size_t(listed) * packed.symbol_count, m_states.begin());
        for (size_t state = listed; state < packed.state_count; ++state) {
            uint16_t* const by_symbol = &m_states[state * packed.symbol_count];
            uint16_t const* at = packed.small_parse_table + packed.small_parse_table_map[state - listed];
            for (size_t groups = *at++; groups > 0; --groups) {
                uint16_t const value = *at++;
                for (size_t symbols = *at++; symbols > 0; --symbols)
                    by_symbol[*at++] = value;
            }
        }
        m_language.parse_table = m_states.data();
        m_language.large_state_count = packed.state_count;
        for (size_t symbol = 0; symbol < packed.symbol_count; ++symbol)
            m_roles.push_back(role_of_kind(packed.symbol_names[symbol]));
    }
    Grammar(Grammar const&) = delete;

    TSLanguage const* language() const { return &m_language; }
    NodeRole role_of(TSNode node) const
    {
        TSSymbol const symbol = ts_node_symbol(node);
        return symbol < m_roles.size() ? m_roles[symbol] : NodeRole(); // a syntax error has a number of its own
    }

private:
    TSLanguage m_language;
    std::vector<uint16_t> m_states;
    std::vector<NodeRole> m_roles;
};

template <TSLanguage const* (*packed)()> Grammar const& grammar()
{
    static Grammar const& grammar = *new Grammar(*packed()); // threads that end last still need it
    return grammar;
}

struct LanguageGrammar {
    std::string_view language;
    Grammar const& (*grammar)();
};
constexpr LanguageGrammar GRAMMARS[] = {
    {"rust", grammar<tree_sitter_rust>},
    {"typescript", grammar<tree_sitter_typescript>},
    {"typescript (react)", grammar<tree_sitter_tsx>},
    {"javascript", grammar<tree_sitter_javascript>},
    {"javascript (react)", grammar<tree_sitter_javascript>},
    {"python", grammar<tree_sitter_python>},
    {"go", grammar<tree_sitter_go>},
    {"java", grammar<tree_sitter_java>},
    {"c", grammar<tree_sitter_c>},
    {"c++", grammar<tree_sitter_cpp>},
};

std::string_view text_of(TSNode node, std::string_view code)
{
    if (ts_node_is_null(node))
        return {};
    uint32_t const start = ts_node_start_byte(node);
    return text::trim(code.substr(start, ts_node_end_byte(node) - start));
}

TSNode field(TSNode node, std::string_view name)
{
    return ts_node_child_by_field_name(node, name.data(), uint32_t(name.size()));
}

// C and C++ wrap a function's name: "int *f(void)" holds it in a function declarator inside a pointer declarator.
TSNode declared_name(TSNode definition)
{
    TSNode node = field(definition, "declarator");
    while (!ts_node_is_null(node) && std::string_view(ts_node_type(node)).ends_with("_declarator")) {
        TSNode const inner = field(node, "declarator");
        node = ts_node_is_null(inner) ? ts_node_named_child(node, 0) : inner;
    }
    return node;
}

std::optional<std::string> definition_name(TSNode definition, std::string_view code)
{
    // Go keeps the name of "type Config struct" one level deeper.
    TSNode const specified = ts_node_named_child(definition, 0);
    for (TSNode const node : {field(definition, "name"), declared_name(definition), field(definition, "type"),
             ts_node_is_null(specified) ? specified : field(specified, "name")}) {
        if (std::string_view const name = text_of(node, code); !name.empty())
            return std::string(name);
    }
    for (uint32_t i = 0; i < ts_node_child_count(definition); ++i) {
        TSNode const child = ts_node_child(definition, i);
        if (!is_one_of(std::string_view(ts_node_type(child)), NAME_KINDS))
            continue;
        if (std::string_view const name = text_of(child, code); !name.empty())
            return std::string(name);
    }
    return std::nullopt;
}

using Tree = std::unique_ptr<TSTree, decltype([](TSTree* tree) { ts_tree_delete(tree); })>;

Grammar const* grammar_of(std::optional<std::string_view> language)
{
    if (!language)
        return nullptr;
    auto const found =
        std::ranges::find(GRAMMARS, text::ascii_lower(text::trim(*language)), &LanguageGrammar::language);
    return found == std::end(GRAMMARS) ? nullptr : &found->grammar();
}

Tree parse(std::string_view code, TSLanguage const* language)
{
    thread_local std::unique_ptr<TSParser, decltype([](TSParser* parser) { ts_parser_delete(parser); })> const parser(
        ts_parser_new());
    if (code.size() > MOST_PARSED_BYTES || !ts_parser_set_language(parser.get(), language))
        return nullptr;
    ts_parser_set_timeout_micros(parser.get(), PARSE_TIME_LIMIT_US);
    Tree tree(ts_parser_parse_string(parser.get(), nullptr, code.data(), uint32_t(code.size())));
    if (!tree)
        ts_parser_reset(parser.get()); // or the next text would go on where this one stopped
    return tree;
}

// A place in a syntax tree. Trees of hostile text are deep, so nothing here recurses.
class Cursor {
public:
    explicit Cursor(Tree const& tree)
        : m_cursor(ts_tree_cursor_new(ts_tree_root_node(tree.get())))
    {
    }
    ~Cursor() { ts_tree_cursor_delete(&m_cursor); }
    Cursor(Cursor const&) = delete;
    TSNode node() const { return ts_tree_cursor_current_node(&m_cursor); }
    bool to_first_child() { return ts_tree_cursor_goto_first_child(&m_cursor); }
    bool to_next_sibling() { return ts_tree_cursor_goto_next_sibling(&m_cursor); }
    bool to_next_outside()
    {
        while (!to_next_sibling()) {
            if (!ts_tree_cursor_goto_parent(&m_cursor))
                return false;
        }
        return true;
    }

private:
    TSTreeCursor m_cursor;
};
} // namespace

std::optional<std::vector<Definition>> collect_definitions(
    std::string_view code, std::optional<std::string_view> language, size_t most)
{
    Grammar const* const grammar = grammar_of(language);
    Tree const tree = grammar ? parse(code, grammar->language()) : nullptr;
    if (!tree)
        return std::nullopt;

    std::vector<Definition> definitions;
    Cursor cursor(tree);
    for (bool more = cursor.to_first_child(); more && definitions.size() < most;) {
        TSNode const node = cursor.node();
        NodeRole const role = grammar->role_of(node);
        if (!role.label.empty())
            definitions.push_back(
                {role.label, definition_name(node, code), ts_node_start_point(node).row, ts_node_end_point(node).row});
        more = (!role.is_opaque && cursor.to_first_child()) || cursor.to_next_outside();
    }
    return definitions;
}

CodeDefinition named(Definition const& definition)
{
    return {definition.label, definition.name.value_or(std::string(definition.label))};
}

std::vector<CodeDefinition> name_definitions(std::string_view code, std::optional<std::string_view> language)
{
    std::vector<CodeDefinition> names;
    if (auto const definitions = collect_definitions(code, language, MOST_NAMED_DEFINITIONS))
        std::ranges::transform(*definitions, std::back_inserter(names), named);
    return names;
}

std::vector<std::string> collect_identifiers(std::string_view code, std::string_view language)
{
    constexpr std::string_view KINDS[] = {"identifier", "type_identifier", "field_identifier", "property_identifier",
        "shorthand_property_identifier", "shorthand_property_identifier_pattern", "namespace_identifier",
        "scoped_identifier", "scoped_type_identifier", "member_expression"};
    constexpr size_t SHORTEST = 2, LONGEST = 96;
    std::vector<std::string> names;
    Grammar const* const grammar = grammar_of(language);
    Tree const tree = grammar ? parse(code, grammar->language()) : nullptr;
    if (!tree)
        return names;
    Cursor cursor(tree);
    for (bool more = cursor.to_first_child(); more;) {
        TSNode const node = cursor.node();
        std::string_view const name =
            is_one_of(std::string_view(ts_node_type(node)), KINDS) ? text_of(node, code) : std::string_view();
        if (name.size() >= SHORTEST && name.size() <= LONGEST) {
            names.emplace_back(name);
            for (std::string_view part : text::runs_of(name, [](char32_t c) { return c != ':' && c != '.'; })) {
                if (part.size() >= SHORTEST && part != name)
                    names.emplace_back(part);
            }
        }
        more = (!grammar->role_of(node).is_opaque && cursor.to_first_child()) || cursor.to_next_outside();
    }
    return names;
}

int bracket_balance(std::string_view line)
{
    int balance = 0;
    char quote = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        char const c = line[i];
        if (quote) {
            if (c == '\\')
                ++i;
            else if (c == quote)
                quote = 0;
        } else if (c == '"' || c == '\'') {
            quote = c;
        } else if (c == '{') {
            ++balance;
        } else if (c == '}') {
            --balance;
        }
    }
    return balance;
}

} // namespace vembra::ingestor
