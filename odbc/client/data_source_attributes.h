// The keywords that a data source is set up with. SQLBrowseConnect asks for them, and the setup
// library writes them in this order.
#pragma once

#include "odbc/framework/connection/connection_settings.h"

namespace odbc::client {

struct DataSourceAttribute {
  BrowseAttribute keyword;
  std::u16string_view defaultValue;
  int longest;  // characters that a user can type
};

inline constexpr DataSourceAttribute kDataSourceAttributes[] = {
    {{u"Description", u"", 0, true}, u"", 255},
    {{u"Host", u"HST", 0, false}, u"", 512},
    {{u"Port", u"PRT", 0, false}, u"", 512},
    {{u"ServerDataSource", u"SDSN", 0, true}, u"", 512},
    {{u"LoadBalancing", u"LB", 1, true}, u"0", 1},
    {{u"ConnectionRetryCount", u"CRC", 1, true}, u"0", 10},
    {{u"ConnectionRetryDelay", u"CRD", 1, true}, u"3", 10},
    {{u"AlternateServers", u"ASRV", 1, true}, u"", 1000},
    {{u"DriverCompatibility", u"DCOMP", 0, true}, u"0", 1},
    {{u"CustomProperties", u"CUPS", 1, true}, u"", 1000},
};

}  // namespace odbc::client
