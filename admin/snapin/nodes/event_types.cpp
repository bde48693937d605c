// Names are asked for whenever a row is painted, so each is looked up only once.
#include "admin/snapin/nodes/event_types.h"

#include <algorithm>
#include <map>

#include "admin/management/attributes.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"

namespace snapin {
namespace {

const EventType* findType(int32_t id) {
  const auto found = std::ranges::find(kEventTypes, id, &EventType::id);
  return found == kEventTypes.end() ? nullptr : found;
}

}  // namespace

QString nameOfEvent(int32_t id) {
  if (!findType(id)) return QString::number(id);
  static std::map<int32_t, QString> names;
  QString& name = names[id];
  if (name.isEmpty())
    name = fromUtf8(admin::MAM_Event_GetName(ModuleEnvironment::get().messages, id));
  return name;
}

QString descriptionOfEvent(int32_t id) {
  return findType(id)
             ? fromUtf8(admin::MAM_Event_GetDescription(ModuleEnvironment::get().messages, id))
             : textOf(Text::kNotAvailableField);
}

EventCategory categoryOfEvent(int32_t id) {
  const EventType* type = findType(id);
  return type ? type->category : EventCategory::kOthers;
}

}  // namespace snapin
