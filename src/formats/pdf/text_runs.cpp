#include "formats/pdf/text_runs.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/pdf/content.h"
#include "formats/pdf/glyph_gatherer.h"
#include "formats/pdf/right_to_left.h"
#include "formats/pdf/text_string.h"

#include <algorithm>
#include <cmath>

namespace vembra::formats::pdf {

struct Matrix {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    Matrix operator*(Matrix const& m) const
    {
        return {a * m.a + b * m.c, a * m.b + b * m.d, c * m.a + d * m.c, c * m.b + d * m.d, e * m.a + f * m.c + m.e,
            e * m.b + f * m.d + m.f};
    }
};

struct GraphicsState {
    Matrix transformation;
    Font const* font; // never none: one that the page doesn't have takes bytes for text
    double size = 10;
    double leading = 0;
    double character_spacing = 0;
    double word_spacing = 0;
    double stretch = 1;
    double rise = 0;
};

// Follows the operators of a page and of the forms drawn on it.
class Interpreter {
public:
    Interpreter(Document& document, Fonts& fonts, Page const& page, size_t& text_budget, size_t& content_budget)
        : m_document(document)
        , m_fonts(fonts)
        , m_page(page)
        , m_glyphs(text_budget)
        , m_content_budget(content_budget)
    {
    }

    void run(std::string_view content, Object const& resources, Matrix const&);
    void draw(Object const& form, Object const& outer_resources, Matrix const&);
    std::vector<TextRun> take() { return m_glyphs.take(); }

private:
    struct Text {
        Matrix matrix;
        Matrix line;
    };
    bool run_state_operator(ContentReader const&, GraphicsState&, Object const& resources);
    void run_text_operator(ContentReader const&, GraphicsState&, Text&);
    void show(std::string_view shown, GraphicsState const&, Text&);
    void begin_marked(ContentReader const&);

    Document& m_document;
    Fonts& m_fonts;
    Page const& m_page;
    GlyphGatherer m_glyphs;
    size_t& m_content_budget;
    std::vector<ObjectId> m_drawing;

    // A stretch of content may say what its glyphs really mean, a word cut by a hyphen for example.
    std::optional<std::string> m_actual_text;
    int m_marked_depth = 0;
    int m_actual_text_depth = 0;
};

void Interpreter::run(std::string_view content, Object const& resources, Matrix const& transformation)
{
    size_t const cost = std::max<size_t>(content.size(), 256);
    bool const is_affordable = cost <= m_content_budget;
    m_content_budget -= std::min(cost, m_content_budget);
    if (!is_affordable)
        return;

    GraphicsState state {.transformation = transformation, .font = &m_fonts.get(Object::null(), "")};
    std::vector<GraphicsState> saved;
    Text text;
    constexpr size_t MOST_SAVED = 4096;
    for (ContentReader reader(content); !m_glyphs.is_full() && reader.next();) {
        std::string_view const op = reader.op();
        if (op == "q") {
            if (saved.size() < MOST_SAVED)
                saved.push_back(state);
        } else if (op == "Q") {
            if (!saved.empty()) {
                state = saved.back();
                saved.pop_back();
            }
        } else if (op == "Do") {
            Object const& form = m_document.get(m_document.get(resources, "XObject"), reader.name(0));
            draw(form, resources, state.transformation);
        } else if (op == "BT") {
            text = {};
        } else if (op == "BDC" || op == "BMC") {
            begin_marked(reader);
        } else if (op == "EMC") {
            if (m_marked_depth-- == m_actual_text_depth)
                m_actual_text.reset();
        } else if (!run_state_operator(reader, state, resources)) {
            run_text_operator(reader, state, text);
        }
    }
}

void Interpreter::draw(Object const& form, Object const& outer_resources, Matrix const& transformation)
{
    constexpr size_t DEEPEST = 8;
    if (!form.stream() || form.at("Subtype").name() != "Form" || m_drawing.size() >= DEEPEST)
        return;
    ObjectId const id = *form.stream();
    if (is_one_of(id, m_drawing))
        return;
    Result<std::string> const content = m_document.decode(form, m_content_budget);
    if (!content)
        return;
    Matrix matrix;
    if (Object::Array const& numbers = m_document.get(form, "Matrix").elements(); numbers.size() >= 6) {
        double* const values[] = {&matrix.a, &matrix.b, &matrix.c, &matrix.d, &matrix.e, &matrix.f};
        for (size_t i = 0; i < 6; ++i)
            *values[i] = m_document.resolve(numbers[i]).number().value_or(*values[i]);
    }
    Object const& own = m_document.get(form, "Resources");
    m_drawing.push_back(id);
    run(*content, own.is_dictionary() ? own : outer_resources, matrix * transformation);
    m_drawing.pop_back();
}

bool Interpreter::run_state_operator(ContentReader const& reader, GraphicsState& state, Object const& resources)
{
    std::string_view const op = reader.op();
    double value[6];
    if (op == "cm") {
        if (reader.numbers(6, value))
            state.transformation =
                Matrix {value[0], value[1], value[2], value[3], value[4], value[5]} * state.transformation;
        return true;
    }
    if (op == "Tf") {
        state.font = &m_fonts.get(resources, reader.name(0));
        if (reader.operands().size() > 1 && std::fabs(reader.operands()[1].number) > 0.1)
            state.size = reader.operands()[1].number;
        return true;
    }
    struct Setting {
        std::string_view op;
        double GraphicsState::*member;
        double unit;
    };
    static constexpr Setting SETTINGS[] = {{"TL", &GraphicsState::leading, 1},
        {"Tc", &GraphicsState::character_spacing, 1}, {"Tw", &GraphicsState::word_spacing, 1},
        {"Tz", &GraphicsState::stretch, 0.01}, {"Ts", &GraphicsState::rise, 1}};
    for (Setting const& setting : SETTINGS) {
        if (op != setting.op)
            continue;
        if (reader.numbers(1, value))
            state.*setting.member = value[0] * setting.unit;
        return true;
    }
    return false;
}

void Interpreter::run_text_operator(ContentReader const& reader, GraphicsState& state, Text& text)
{
    std::string_view const op = reader.op();
    double value[6];
    auto next_line = [&](double x, double y) {
        text.line = Matrix {1, 0, 0, 1, x, y} * text.line;
        text.matrix = text.line;
    };
    if (op == "Tj") {
        show(reader.string(0), state, text);
    } else if (op == "TJ") {
        using Kind = ContentReader::Operand::Kind;
        for (ContentReader::Operand const& operand : reader.operands()) {
            if (operand.kind == Kind::String)
                show(operand.text, state, text);
            else if (operand.kind == Kind::Number && state.font->is_vertical())
                text.matrix = Matrix {1, 0, 0, 1, 0, -operand.number / 1000 * state.size} * text.matrix;
            else if (operand.kind == Kind::Number)
                text.matrix = Matrix {1, 0, 0, 1, -operand.number / 1000 * state.size * state.stretch, 0} * text.matrix;
        }
    } else if (op == "Td" || op == "TD") {
        if (!reader.numbers(2, value))
            return;
        next_line(value[0], value[1]);
        if (op == "TD")
            state.leading = -value[1];
    } else if (op == "Tm") {
        if (reader.numbers(6, value))
            text.matrix = text.line = {value[0], value[1], value[2], value[3], value[4], value[5]};
    } else if (op == "T*") {
        next_line(0, -state.leading);
    } else if (op == "'") {
        next_line(0, -state.leading);
        show(reader.string(0), state, text);
    } else if (op == "\"") {
        if (reader.numbers(2, value)) {
            state.word_spacing = value[0];
            state.character_spacing = value[1];
        }
        next_line(0, -state.leading);
        show(reader.string(2), state, text);
    }
}

void Interpreter::begin_marked(ContentReader const& reader)
{
    ++m_marked_depth;
    if (m_actual_text)
        return;
    for (size_t i = 0; i + 1 < reader.operands().size(); ++i) {
        if (reader.name(i) == "ActualText") {
            m_actual_text = decode_text_string(reader.string(i + 1));
            m_actual_text_depth = m_marked_depth;
        }
    }
}

// Where a point of the page lies for someone who has turned the page so that the text stands upright.
static std::pair<double, double> turned(double x, double y, int turn, Page const& page)
{
    x -= page.left;
    y -= page.bottom;
    switch (turn) {
    case 1:
        return {y, page.width - x};
    case 2:
        return {page.width - x, page.height - y};
    case 3:
        return {page.height - y, x};
    default:
        return {x, y};
    }
}

void Interpreter::show(std::string_view shown, GraphicsState const& state, Text& text)
{
    if (shown.empty())
        return;
    Matrix const device = text.matrix * state.transformation;
    // The way that the text runs, and how much longer a point is that way.
    bool const vertical = state.font->is_vertical();
    double const sign = state.size < 0 ? -1 : 1;
    double const along_x = (vertical ? -device.c : device.a) * sign;
    double const along_y = (vertical ? -device.d : device.b) * sign;
    double const length = std::hypot(along_x, along_y);
    double const size = std::fabs(state.size) * std::hypot(device.c, device.d);
    if (!std::isfinite(device.e + device.f + length + size))
        return;
    int const turn = std::fabs(along_x) >= std::fabs(along_y) ? (along_x >= 0 ? 0 : 2) : (along_y > 0 ? 1 : 3);
    auto const [x, y] = turned(device.e + state.rise * device.c, device.f + state.rise * device.d, turn, m_page);

    double const font_size = std::fabs(state.size);
    // Letters that are spaced out belong together. Some writers use the same setting for single gaps, in short strings.
    constexpr size_t LONG = 4;
    size_t glyphs_left = state.font->glyph_count(shown);
    double const letter_spacing = glyphs_left >= LONG ? std::clamp(state.character_spacing, 0.0, 0.6 * font_size) : 0;
    double pen = 0;
    state.font->each_glyph(shown, [&](std::string_view glyph, double width, bool is_blank) {
        double const advance = vertical
            ? font_size + state.character_spacing
            : (width * font_size + state.character_spacing + (is_blank ? state.word_spacing : 0)) * state.stretch;
        double const spacing = --glyphs_left > 0 ? letter_spacing : 0;
        double const ink = vertical ? font_size : (width * font_size + spacing) * state.stretch;
        if (m_actual_text) {
            m_glyphs.add(*m_actual_text, x + pen * length, y, ink * length, size, turn);
            m_actual_text->clear();
        } else if (glyph.size() > 3 && has_right_to_left(glyph)) {
            // Several letters in one shape: everything is gathered as it stands from left to right.
            m_glyphs.add(reversed_characters(glyph), x + pen * length, y, ink * length, size, turn);
        } else {
            m_glyphs.add(glyph, x + pen * length, y, ink * length, size, turn);
        }
        pen += advance;
    });
    text.matrix = (vertical ? Matrix {1, 0, 0, 1, 0, -pen} : Matrix {1, 0, 0, 1, pen * sign, 0}) * text.matrix;
}

std::vector<TextRun> TextRunReader::read(Page const& page, std::function<void(Interpreter&)> const& run)
{
    constexpr size_t MOST_ON_PAGE = 4 * 1024 * 1024;
    size_t const text = std::min(m_text_budget, MOST_ON_PAGE);
    size_t const content = std::min(m_content_budget, STREAM_CAP);
    size_t text_left = text;
    size_t content_left = content;
    Interpreter interpreter(m_document, m_fonts, page, text_left, content_left);
    run(interpreter);
    m_text_budget -= text - text_left;
    m_content_budget -= content - content_left;
    return interpreter.take();
}

std::vector<TextRun> TextRunReader::read_page(Page const& page)
{
    std::string content;
    Object const& contents = m_document.get(page.dictionary, "Contents");
    Object::Array const single {contents};
    for (Object const& part : contents.is_array() ? contents.elements() : single) {
        Object const& stream = m_document.resolve(part);
        if (!stream.stream() || m_text_budget == 0 || m_content_budget == 0)
            continue;
        Result<std::string> const decoded = m_document.decode(stream, STREAM_CAP - content.size());
        if (!decoded)
            break;
        if (content.empty())
            content = std::move(*decoded);
        else
            (content += '\n') += *decoded;
        if (content.size() >= STREAM_CAP)
            break;
    }
    return read(page, [&](Interpreter& interpreter) { interpreter.run(content, page.resources, {}); });
}

std::vector<TextRun> TextRunReader::read_form(Object const& form, Page const& page)
{
    return read(page, [&](Interpreter& interpreter) { interpreter.draw(form, page.resources, {}); });
}

} // namespace vembra::formats::pdf
