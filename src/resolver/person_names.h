#pragma once

#include <string_view>

namespace vembra::resolver {

bool is_person_name_word(std::string_view word); // looks like part of a person's name
bool is_non_name_word(std::string_view word); // stands in titles and addresses, whatever its case

} // namespace vembra::resolver
