#pragma once

#include <string_view>

// What pages are about is known by their words, whose page it is by its structure: somebody is signed in, amounts come
// in and go out, values stand beside the range that they should lie in, names beside dates of birth.
namespace vembra::rules {

// Whether a page shows somebody's account, policy or taxes, or what ails them: the reader's own page, or a patient's
// that they look after. Articles, shops, book-keeping and the work on programs for banks and clinics aren't meant.
bool shows_money_or_health_of_somebody(std::string_view address, std::string_view title, std::string_view text);

} // namespace vembra::rules
