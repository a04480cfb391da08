#pragma once

#include <string>
#include <string_view>

// Letters differ from pages: somebody sends them to somebody. So who that is counts first, then what they say.
namespace vembra::rules {

bool is_mail_page(std::string_view address); // "https://mail.google.com/mail/u/0/"

// Whether the letter or chat that is open in a window or page is one of a bank, an insurer, a doctor or an office to
// the reader. Work with and for these, invoices to companies and newsletters aren't meant. Programs have no address.
bool shows_private_letter(std::string_view address, std::string_view title, std::string_view text);

// Lists show the subjects and first lines of many letters. Gives the rest.
std::string without_private_letters_of_list(std::string_view text);

} // namespace vembra::rules
