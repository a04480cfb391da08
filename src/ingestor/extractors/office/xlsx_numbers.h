#pragma once

#include <string>
#include <string_view>

// Numbers of a spreadsheet as people see them.
namespace vembra::ingestor::extractors::xlsx {

// What a cell's format shows of a number that stands for a day and a part of it.
struct NumberFormat {
    bool date = false;
    bool time = false;
    bool duration = false; // hours go on beyond 24

    bool operator==(NumberFormat const&) const = default;
};
NumberFormat built_in_format(unsigned id);
NumberFormat read_format_code(std::string_view); // "dd/mm/yy hh:mm" shows both, "0.00" neither

// 45000.75 is "2023-03-15", "18:00" or "2023-03-15 18:00".
std::string number_text(std::string_view value, NumberFormat, bool counts_from_1904);

} // namespace vembra::ingestor::extractors::xlsx
