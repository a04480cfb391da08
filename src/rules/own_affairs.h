#pragma once

#include <string_view>

// What pages are about is known by their words, whose page it is by its structure: somebody is signed in, two people
// write to each other, names stand beside dates of birth. What people use has a short title and a name of its own, and
// no long sentences.
namespace vembra::rules {

// Whether a page shows somebody's account, policy, debts or taxes, or what ails them: the reader's own page, or that of
// somebody they look after. Articles, shops, book-keeping and the work on programs for banks and clinics aren't meant.
bool shows_money_or_health_of_somebody(std::string_view address, std::string_view title, std::string_view text);

} // namespace vembra::rules
