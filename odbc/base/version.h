// The driver's version, as applications and the setup dialog show it.
#pragma once

namespace odbc {

inline constexpr char kDriverVersion[] = "6.0.00.0063";
inline constexpr char16_t kWideDriverVersion[] = u"6.0.00.0063";

}  // namespace odbc
