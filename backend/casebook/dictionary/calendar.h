// The clock and the names of the months, for time stamps and date lines.
#pragma once

#include <array>
#include <string_view>

namespace casebook {

inline constexpr std::array<std::string_view, 12> kMonthNames = {
    "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Sets `date` to the local time. In a leap second it stays as it is.
void readLocalTime(double& date);

}  // namespace casebook
