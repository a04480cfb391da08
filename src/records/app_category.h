#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::records {

struct EnumTexts;

// What kind of work an activity belongs to.
enum class AppCategory : uint8_t {
    Coding,
    Research,
    Writing,
    Communication,
    Design,
    DataAnalytics,
    ProjectManagement,
    DevOps,
    Finance,
    Media,
    Browsing,
    General,
};
std::string_view name_of(AppCategory); // "DataAnalytics": in columns and in JSON
AppCategory parse_app_category(std::string_view); // also everyday words; General for all others
EnumTexts const& texts_of(AppCategory);

} // namespace vembra::records
