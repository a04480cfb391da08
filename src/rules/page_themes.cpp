#include "rules/page_themes.h"

#include "base/text.h"
#include "rules/page_words.h"
#include "rules/spelled_alike.h"

#include <algorithm>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace vembra::rules {

namespace {
using namespace page_words;

struct Theme {
    Side side;
    std::string_view words;
};
constexpr Theme THEMES[] = {
    {Money, SAVINGS},
    {Money, LOANS},
    {Money, DEBTS},
    {Money, INSURANCE},
    {Money, TAXES_AND_BENEFITS},
    {Money, MOVING_MONEY},
    {Money, HOUSEHOLD},
    {Health, FINDINGS},
    {Health, MEDICINES},
    {Health, CARE},
    {Health, APPOINTMENTS},
    {Health, ILLNESSES},
    {Health, BODY},
    {Health, BIRTH},
    {Health, MIND},
    {Messages, MESSAGES},
    {Everybody, PUBLIC_TALK},
    {Everybody, VISITORS},
    {Everybody, LESSONS},
    {Everybody, WORK_ON_PROGRAMS},
    {Everybody, BUSINESS},
    {Everybody, SHOPS},
};

// Words of all themes, each to be found at the places where one can begin.
class Themes {
public:
    Themes()
    {
        for (size_t theme = 0; theme < std::size(THEMES); ++theme) {
            for (std::string_view const written : text::split(THEMES[theme].words, "|")) {
                std::string word = spelled_alike(text::folded(written));
                bool const ends_there = word.ends_with('_');
                if (ends_there)
                    word.pop_back();
                std::string const beginning = word.substr(0, BEGINNING);
                m_words[beginning].push_back({std::move(word), ends_there, theme});
            }
        }
    }

    Points points_of(std::string_view text) const
    {
        std::array<std::set<std::string_view>, std::size(THEMES)> found;
        bool is_within_word = false;
        for (auto const& [character, at, length] : text::characters(text)) {
            bool const begins = !is_within_word || character >= FIRST_JOINED;
            is_within_word = text::is_letter_or_number(character);
            auto const words = begins ? m_words.find(std::string(text.substr(at, BEGINNING))) : m_words.end();
            if (words == m_words.end())
                continue;
            for (Word const& word : words->second) {
                if (text.substr(at).starts_with(word.text)
                    && (!word.ends_there || !continues(text, at + word.text.size())))
                    found[word.theme].insert(word.text);
            }
        }
        Points points {};
        for (size_t theme = 0; theme < std::size(THEMES); ++theme)
            points[THEMES[theme].side] += std::min(MOST_WORDS, int(found[theme].size()));
        return points;
    }

private:
    static constexpr size_t BEGINNING = 2; // bytes
    static constexpr int MOST_WORDS = 2;
    static constexpr char32_t FIRST_JOINED = 0x590; // from here on, scripts join words or put small ones before others
    struct Word {
        std::string text;
        bool ends_there;
        size_t theme;
    };
    static bool continues(std::string_view text, size_t at)
    {
        return at < text.size() && text::is_letter(text::character_at(text, at).value);
    }
    std::unordered_map<std::string, std::vector<Word>> m_words;
};
} // namespace

Points points_of_themes(std::string_view text)
{
    static Themes const themes;
    return themes.points_of(text);
}

} // namespace vembra::rules
