// The dialogs in which values of the configuration are entered. Each function runs one, and gives
// nothing when it is cancelled.
#pragma once

#include <QString>
#include <functional>
#include <map>
#include <optional>

#include "admin/client/administration.h"
#include "svclayer/config/attribute_list.h"

namespace snapin {

class AttributeInformation;
class Diagnostics;
class DataInterface;

// Whether an attribute may be chosen. An empty one accepts all.
using AttributeFilter = std::function<bool(uint32_t id)>;

// "Add Instance": the keys of a new instance, starting from those given.
std::optional<svclayer::AttributeList> askForInstance(const AttributeInformation& information,
                                                      svclayer::AttributeList keys);

// "New Attribute": chooses an attribute, of `category` unless that is empty, and gives a list of
// its one value.
std::optional<svclayer::AttributeList> askForAttribute(const AttributeInformation& information,
                                                       const AttributeFilter& isAddable,
                                                       const QString& category = {});
// The same for another value of a given attribute.
std::optional<svclayer::AttributeList> askForAttribute(const AttributeInformation& information,
                                                       const BREM_Attr* current);
// The first, for a manager that is connected. An access list takes several names, parted by ";",
// and has a button to browse for them; the list has a value for each that isn't empty. `proposed`
// is the attribute that is chosen at first.
std::optional<svclayer::AttributeList> askForUser(DataInterface& data,
                                                  const AttributeFilter& isAddable,
                                                  const QString& category = {},
                                                  const QString& caption = {},
                                                  uint32_t proposed = 0);

enum class Accounts { kUsersAndGroups, kGroups, kUsers };
// Those that an access list takes; nothing for any other attribute.
std::optional<Accounts> accountsOfAttribute(uint32_t id);
// "Add Users": accounts of the agent's machine, as values of kBREM_OSATTRIB_USER and
// kBREM_OSATTRIB_GROUP. Never an empty list.
std::optional<svclayer::AttributeList> browseUsers(DataInterface& data, bool allowsSeveral,
                                                   Accounts accounts);

// Where "Add Users" gets its names from, and those that it has got so far.
struct AccountSource {
  static AccountSource ofAgent(DataInterface& data, Accounts accounts);

  Accounts accounts;
  bool hasDomains;
  // Appends the answer about a domain to `names`, or says why not. A worker calls it.
  std::function<void(admin::AdminVerb verb, const std::string& domain,
                     svclayer::AttributeList& names, Diagnostics& diagnostics)>
      ask;
  // Makes a running `ask` return.
  std::function<void()> cancel;
  std::map<std::string, svclayer::AttributeList> namesByDomain = {};
};
// The same; a later call with that source shows at once what this one has fetched.
std::optional<svclayer::AttributeList> browseUsers(AccountSource& source, bool allowsSeveral);

}  // namespace snapin
