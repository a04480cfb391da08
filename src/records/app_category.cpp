#include "records/app_category.h"

#include "base/text.h"
#include "records/record.h"

#include <array>
#include <string>

namespace vembra::records {

namespace {

struct Category {
    std::string_view name;
    std::array<std::string_view, 5> words; // lower case; the name is always among them
};

constexpr std::array<Category, 12> CATEGORIES = {{
    {"Coding", {"coding", "code", "engineering"}},
    {"Research", {"research", "paper", "reading", "academic"}},
    {"Writing", {"writing", "documentation", "docs", "notes"}},
    {"Communication", {"communication", "comms", "chat", "email"}},
    {"Design", {"design", "creative", "ui/ux"}},
    {"DataAnalytics", {"dataanalytics", "data_analytics", "analytics", "data", "spreadsheets"}},
    {"ProjectManagement", {"projectmanagement", "project_management", "project", "planning"}},
    {"DevOps", {"devops", "infra", "cloud", "terminal"}},
    {"Finance", {"finance", "accounting", "banking", "fintech"}},
    {"Media", {"media", "entertainment", "audio", "video"}},
    {"Browsing", {"browsing", "browser", "web"}},
    {"General", {"general"}},
}};

} // namespace

std::string_view name_of(AppCategory category)
{
    return CATEGORIES[size_t(category)].name;
}

AppCategory parse_app_category(std::string_view text)
{
    std::string const word = text::ascii_lower(text::trim(text));
    for (size_t i = 0; i < CATEGORIES.size() && !word.empty(); ++i) {
        for (std::string_view known : CATEGORIES[i].words) {
            if (known == word)
                return AppCategory(i);
        }
    }
    return AppCategory::General;
}

EnumTexts const& texts_of(AppCategory)
{
    static EnumTexts const texts = [] {
        EnumTexts made {.from_column = [](std::string_view text) { return int(parse_app_category(text)); }};
        for (Category const& category : CATEGORIES)
            made.names.push_back(category.name);
        return made;
    }();
    return texts;
}

} // namespace vembra::records
