#pragma once

#include "formats/pdf/text_runs.h"

#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// Puts glyphs together to runs of text. What stands close behind the last glyph goes on with its run; the gaps tell
// where blanks are that nobody wrote.
class GlyphGatherer {
public:
    // `text_budget` is how many bytes of text may still be gathered.
    explicit GlyphGatherer(size_t& text_budget)
        : m_text_budget(text_budget)
    {
    }
    bool is_full() const { return m_text_budget == 0; }

    void add(std::string_view text, double x, double y, double width, double size, int turn);
    std::vector<TextRun> take();

private:
    bool join_accent(std::string_view text, double x, double width, double size);
    bool is_note_mark(std::string_view text, double size) const;
    void finish_run();

    size_t& m_text_budget;
    std::vector<TextRun> m_runs;
    bool m_blank_pending = false;
    struct Blank {
        size_t at;
        double gap;
    };
    std::vector<Blank> m_guessed_blanks; // of the last run, with the gaps that told them
    struct {
        size_t length = 0; // of its text, at the end of the last run
        double middle = 0;
        double size = 0;
        double end_before = 0; // of its run, without it
    } m_last_glyph;
};

} // namespace vembra::formats::pdf
