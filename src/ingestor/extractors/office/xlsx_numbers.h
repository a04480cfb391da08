#pragma once

#include <string>
#include <string_view>

// Numbers of a spreadsheet as people see them.
namespace vembra::ingestor::extractors::xlsx {

// What a cell's format makes of a number.
struct NumberFormat {
    bool date = false; // the number stands for a day and a part of it
    bool time = false;
    bool duration = false; // hours go on beyond 24
    bool percent = false;
    size_t digits = 0; // at least so many, as postal codes have

    bool operator==(NumberFormat const&) const = default;
};
NumberFormat built_in_format(unsigned id);
NumberFormat read_format_code(std::string_view); // of its form for positive numbers

// 45000.75 is "2023-03-15", "18:00" or "2023-03-15 18:00", and 0.07 is "7%".
std::string number_text(std::string_view value, NumberFormat, bool counts_from_1904);

} // namespace vembra::ingestor::extractors::xlsx
