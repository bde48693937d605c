// The dialogs in which values of the configuration are entered. Each function runs one, and gives
// nothing when it is cancelled.
#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "svclayer/config/attribute_list.h"

namespace snapin {

class AttribInfoInfce;
class DataInterface;

// Whether an attribute may be chosen. An empty one accepts all.
using AttributeFilter = std::function<bool(uint32_t id)>;

// "Add Instance": the keys of a new instance, starting from those given.
std::optional<svclayer::AttributeList> CDlgAddInstance(const AttribInfoInfce& information,
                                                       svclayer::AttributeList keys);

// "New Attribute": chooses an attribute, of `category` unless that is empty, and gives a list of
// its one value.
std::optional<svclayer::AttributeList> CDlgAddAttrib(const AttribInfoInfce& information,
                                                     const AttributeFilter& isAddable,
                                                     const QString& category = {});
// The same for another value of a given attribute.
std::optional<svclayer::AttributeList> CDlgAddAttrib(const AttribInfoInfce& information,
                                                     const BREM_Attr* current);
// The first, for a manager that is connected. An access list takes several names, parted by ";",
// and has a button to browse for them; the list has a value for each that isn't empty.
std::optional<svclayer::AttributeList> CDlgAddUser(DataInterface& data,
                                                   const AttributeFilter& isAddable,
                                                   const QString& category = {},
                                                   const QString& caption = {});

enum class Accounts { kUsersAndGroups, kGroups, kUsers };
// Those that an access list takes; nothing for any other attribute.
std::optional<Accounts> accountsOfAttribute(uint32_t id);
// "Add Users": accounts of the agent's machine, as values of kBREM_OSATTRIB_USER and
// kBREM_OSATTRIB_GROUP. Never an empty list.
std::optional<svclayer::AttributeList> CDlgBrowseUser(DataInterface& data, bool allowsSeveral,
                                                      Accounts accounts);

}  // namespace snapin
