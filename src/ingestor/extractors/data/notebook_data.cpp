#include "ingestor/extractors/data/notebook_data.h"

#include "base/json/reader.h"
#include "base/lists.h"
#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"
#include "ingestor/document_file.h"
#include "ingestor/extractors/writing/markdown.h"
#include "ingestor/format_detector.h"
#include "ingestor/sections.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>

namespace vembra::ingestor::extractors::notebook_data {

namespace {
using Kind = json::Reader::Kind;

// A text, or one in pieces.
Result<std::string> notebook_text(json::Reader& json)
{
    std::string text;
    if (json.peek() == Kind::String) {
        TRY(json.read(text));
    } else if (json.peek() == Kind::Array) {
        TRY(json.array([&]() -> Result<void> {
            if (json.peek() != Kind::String)
                return json.skip();
            text += TRY(json.text());
            return {};
        }));
    } else {
        TRY(json.skip());
    }
    return text;
}

struct Cell {
    std::string type = "raw";
    std::string source;
    std::vector<std::string> outputs;
};

// What a step of the program printed, or the plain form of what it gave.
Result<void> read_output(json::Reader& json, Cell& cell)
{
    constexpr size_t MOST_OUTPUTS = 8, MOST_CHARACTERS = 600;
    std::optional<std::string> printed;
    std::optional<std::string> given;
    auto const read_data = [&](std::string_view key) -> Result<void> {
        if (key != "text/plain")
            return json.skip();
        given = TRY(notebook_text(json));
        return {};
    };
    TRY(json.object([&](std::string_view key) -> Result<void> {
        if (key == "text")
            printed = TRY(notebook_text(json));
        else if (key == "data" && json.peek() == Kind::Object)
            TRY(json.object(read_data));
        else
            TRY(json.skip());
        return {};
    }));
    std::string const text = printed ? *printed : given.value_or("");
    if (std::string_view const trimmed = text::trim(text); !trimmed.empty() && cell.outputs.size() < MOST_OUTPUTS)
        cell.outputs.emplace_back(text::first_chars(trimmed, MOST_CHARACTERS));
    return {};
}

Result<Cell> read_cell(json::Reader& json)
{
    Cell cell;
    TRY(json.object([&](std::string_view key) -> Result<void> {
        if (key == "cell_type" && json.peek() == Kind::String)
            return json.read(cell.type);
        if (key == "source")
            cell.source = text::trim(TRY(notebook_text(json)));
        else if (key == "outputs" && json.peek() == Kind::Array)
            TRY(json.array([&] { return json.peek() == Kind::Object ? read_output(json, cell) : json.skip(); }));
        else
            TRY(json.skip());
        return {};
    }));
    return cell;
}

void add_cell(Sections& sections, Cell const& cell, size_t number)
{
    std::vector<std::string> parts;
    if (!cell.source.empty())
        parts.push_back(cell.type == "code" ? "```python\n" + cell.source + "\n```" : cell.source);
    if (!cell.outputs.empty())
        parts.push_back("Output:\n" + text::join(cell.outputs, "\n"));
    if (!parts.empty())
        sections.push_back({fmt::format("Cell {} ({})", number, cell.type), text::join(parts, "\n\n")});
}

// Lines like "server.ports[0]: 80", in the order of the file.
class Flattener {
public:
    // False when the text is no JSON; what stood before the fault is kept.
    bool add(std::string_view text, std::string const& path)
    {
        json::Reader json(text);
        return add_value(json, path) && json.finish();
    }

    void add_line(std::string line)
    {
        m_bytes += line.size();
        m_lines.push_back(std::move(line));
    }
    bool is_full() const { return m_lines.size() >= MOST_LINES || m_bytes >= MOST_BYTES; }
    std::vector<std::string> const& lines() const { return m_lines; }

private:
    static constexpr size_t MOST_LINES = 100'000;
    static constexpr size_t MOST_BYTES = 67'108'864;

    Result<void> add_value(json::Reader& json, std::string path)
    {
        if (is_full())
            return json.skip();
        path.resize(text::char_boundary(path, std::min(path.size(), MAX_HEADING_BYTES)));
        switch (json.peek()) {
        case Kind::Object:
            return json.object([&](std::string_view key) {
                return add_value(json, path + (path.empty() ? "" : ".") + std::string(key));
            });
        case Kind::Array: {
            size_t index = 0;
            return json.array([&] { return add_value(json, fmt::format("{}[{}]", path, index++)); });
        }
        case Kind::String: {
            std::string value;
            TRY(json.read(value));
            if (std::string_view const trimmed = text::trim(value); !trimmed.empty())
                add_line(path + ": " + std::string(trimmed));
            return {};
        }
        case Kind::Null:
            return json.skip();
        default:
            add_line(path + ": " + std::string(TRY(json.raw())));
            return {};
        }
    }

    std::vector<std::string> m_lines;
    size_t m_bytes = 0;
};

ExtractedDocument packed(Flattener const& values, std::string_view title)
{
    ExtractedDocument result(
        pack_entries(std::vector<std::string_view>(values.lines().begin(), values.lines().end()), title));
    if (values.is_full())
        result.warnings.push_back(fmt::format("Only the first {} values were read.", values.lines().size()));
    return result;
}

Flattener flatten_json_lines(std::string_view text)
{
    Flattener values;
    size_t number = 0;
    for (std::string_view line : text::each_line(text)) {
        std::string const path = fmt::format("record[{}]", number++);
        size_t const before = values.lines().size();
        line = text::trim(line);
        if (!line.empty() && !values.add(line, path) && values.lines().size() == before)
            values.add_line(path + ": " + std::string(line));
        if (values.is_full())
            break;
    }
    return values;
}

Sections read_toml(std::string_view text)
{
    Sections sections;
    std::string name = "Root";
    std::vector<std::string_view> lines;
    auto const end_section = [&] {
        if (!lines.empty())
            add_section(sections, {"Section: " + name, text::join(std::exchange(lines, {}), "\n")});
    };
    for (std::string_view line : text::each_line(text)) {
        line = text::trim(line);
        if (line.starts_with('[') && line.ends_with(']')) {
            end_section();
            name = text::trim(text::trim_chars(line, "[]"));
        } else if (!line.empty() && !line.starts_with('#')) {
            lines.push_back(line);
        }
    }
    end_section();
    return sections;
}

Sections read_lines(std::string_view text, std::string_view extension)
{
    std::vector<std::string_view> lines;
    for (std::string_view const line : text::each_line(text)) {
        if (std::string_view const trimmed = text::trim(line); !trimmed.empty() && !trimmed.starts_with('#'))
            lines.emplace_back(text::trim_end(line));
    }
    return lines.empty() ? markdown::extract_markdown(text) : pack_entries(lines, text::ascii_upper(extension));
}

// The names at the end of the file, which are those of its columns.
std::vector<std::string_view> names_in(std::string_view footer)
{
    constexpr size_t MOST_NAMES = 120, SHORTEST = 3, LONGEST = 64;
    std::vector<std::string_view> names;
    for (std::string_view const run : text::runs_of(footer, [](char32_t c) {
             return c < 0x80 && (text::is_ascii_letter_or_digit(char(c)) || text::contains("-./:_", char(c)));
         })) {
        bool const begins_name = text::is_ascii_letter(run.front()) || run.front() == '_';
        auto const letters = std::count_if(run.begin() + 1, run.end(), text::is_ascii_letter);
        if (run.size() >= SHORTEST && run.size() <= LONGEST && begins_name && letters >= 2 && names.size() < MOST_NAMES)
            add_new(names, run);
    }
    return names;
}

Extraction summarize_parquet(ByteView file)
{
    constexpr std::string_view MAGIC = "PAR1";
    std::string_view const raw = text_of(file);
    if (raw.size() < 12 || !raw.starts_with(MAGIC))
        return fail(ErrorCode::Unreadable, "Invalid Apache Parquet file: missing PAR1 header magic");
    char const* const heading = "Parquet Columnar Dataset";
    if (raw.size() >= LARGE_FILE_SAMPLE_BYTES)
        return Sections {{heading, fmt::format("Apache Parquet Columnar Dataset ({} bytes sampled)", raw.size())}};
    if (!raw.ends_with(MAGIC))
        return fail(
            ErrorCode::Unreadable, "Corrupt or truncated Apache Parquet container: missing trailing PAR1 magic");
    size_t const length = formats::little_endian(file, file.size() - 8, 4);
    if (length == 0 || length + 8 > raw.size())
        return fail(ErrorCode::Unreadable, "Corrupt Apache Parquet footer metadata length");
    auto const names = names_in(raw.substr(raw.size() - 8 - length, length));
    return Sections {{heading,
        fmt::format("Apache Parquet Columnar Dataset ({} bytes)\n{}", raw.size(),
            names.empty() ? "No ASCII schema identifiers found in footer."
                          : "Schema & Metadata Identifiers: " + text::join(names, ", "))}};
}
} // namespace

Extraction extract_notebook(ByteView file)
{
    Sections sections;
    std::string const text = formats::decode_text(file).text;
    json::Reader json(text);
    size_t number = 0;
    auto const read = json.object([&](std::string_view key) -> Result<void> {
        if (key != "cells" || json.peek() != Kind::Array)
            return json.skip();
        return json.array([&]() -> Result<void> {
            ++number;
            if (json.peek() != Kind::Object)
                return json.skip();
            add_cell(sections, TRY(read_cell(json)), number);
            return {};
        });
    });
    if (!read)
        return fail(ErrorCode::Unreadable, "Invalid Jupyter Notebook JSON: " + read.error().message);
    return sections;
}

Extraction extract_structured_data(ByteView file, std::string_view path)
{
    std::string extension = format_detector::extension_of(path);
    if (text_of(file).starts_with("PAR1") || extension == "parquet")
        return summarize_parquet(file);
    if (extension.empty())
        extension = "json";
    std::string const text = formats::read_text(file);
    if (is_one_of(extension, {"json", "har"})) {
        Flattener values;
        if (values.add(text, "") && !values.lines().empty())
            return packed(values, text::ascii_upper(extension));
    } else if (extension == "jsonl") {
        if (Flattener const values = flatten_json_lines(text); !values.lines().empty())
            return packed(values, "JSONL");
    } else if (extension == "toml") {
        if (Sections sections = read_toml(text); !sections.empty())
            return sections;
    }
    return read_lines(text, extension);
}

} // namespace vembra::ingestor::extractors::notebook_data
