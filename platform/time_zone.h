// The time zone of this machine, as other programs are told of it.
#pragma once

#include <ctime>
#include <string>

namespace platform {

// "Europe/Berlin". What TZ says is given as it stands.
std::string timeZoneName();
// The hour and the minute there at `time`, as "1305".
std::string localClock(time_t time);
// By how much they are now ahead of UTC, as "+01:00".
std::string presentUtcOffset();

}  // namespace platform
