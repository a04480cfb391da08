#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// Words that languages share, written in one way: "psychologue", "psykolog", "psicólogo" and "психолог" all begin with
// "psikolog". Takes a folded text. Scripts without an alphabet like the Latin one stay as they are.
std::string spelled_alike(std::string_view folded);

} // namespace vembra::rules
