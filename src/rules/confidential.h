#pragma once

#include "rules/own_affairs.h"

#include <string>
#include <string_view>

// Pages on which people look after their money and their health.
namespace vembra::rules {

// Banks, brokers and payment services; doctors, hospitals and health insurers: those of the lists, and whoever says so
// in its name, in many languages.
bool is_money_or_health_site(std::string_view address);
bool is_patients_address(std::string_view address); // "http://emr.local/patient/7"
// Also by the page's title, and by what can be read on it.
bool is_confidential_page(std::string_view address, std::string_view title);
bool is_confidential_page(std::string_view address, std::string_view title, std::string_view text);
// That somebody was there may be known, but not why.
void tell_place_only(std::string& title, std::string& address);

// What programs tell of a field that people type into: its label and the names that its page gave it.
bool asks_for_money(std::string_view field);
bool asks_for_health(std::string_view field);
bool asks_for_secrets(std::string_view field);

} // namespace vembra::rules
