// The commands for installers and developers, which work on the data model itself.
#include <algorithm>
#include <thread>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "admin/management/attributes.h"
#include "admin/management/running_services.h"
#include "admin/management/services.h"
#include "platform/paths.h"

namespace admin {
namespace {

using namespace std::chrono_literals;

// ---- The placeholders of a fresh file ----

// In the order of the command's arguments.
constexpr struct {
  std::string_view text;
  Message argument;
  bool endsInSlash = false;
} kPlaceholders[] = {{"${CVXHost}", Message::kHost},
                     {"${CVXBinaryLocation}", Message::kBinaryFolder, true},
                     {"${CVXEventTraceLocation}", Message::kTraceFolder},
                     {"${CVXDebugLogPath}", Message::kLogFolder},
                     {"${CVXExeExt}", Message::kProgramExtension},
                     {"${CVXMsgExt}", Message::kMessageExtension},
                     {"${CVXSharedLibPrefix}", Message::kLibraryPrefix},
                     {"${CVXSharedLibExt}", Message::kLibraryExtension},
                     {"${CVXAdministrator}", Message::kAdministrator},
                     {"${CVXIPELocation}", Message::kProviderEngineFolder},
                     {"${CVXIPLocation}", Message::kProviderLocation, true}};

using Replacements = std::map<std::string_view, std::string>;

// What has been put in is not looked at again.
std::string filledIn(std::string_view text, const Replacements& replacements) {
  std::string result;
  while (!text.empty()) {
    const auto found = replacements.find(text.substr(0, text.find('}') + 1));
    const bool isPlaceholder = found != replacements.end();
    result += isPlaceholder ? found->second : text.substr(0, 1);
    text.remove_prefix(isPlaceholder ? found->first.size() : 1);
  }
  return result;
}

void queueReplacements(const MAM_Handle& mam, Exchange& exchange, int32_t type,
                       const Replacements& replacements) {
  const std::vector<uint32_t> keyIds = MAM_EntityType_GetKeyAttributes(mam, type);
  for (const BRADM_Entity& entity : MAM_Entity_Find(mam, type, true)) {
    std::map<uint32_t, int32_t> seen;
    for (const BREM_Attr* value : entity.attributes) {
      const std::string_view text = BREM_Attr_GetString(value);
      const ValueEdit edit{ValueEdit::kReplace, value->id, filledIn(text, replacements),
                           seen[value->id]++};
      if (edit.text != text)
        queueEdit(mam, exchange, type, MAM_Entity_CollectKeys(entity.attributes, keyIds), edit);
    }
  }
}

// ---- Removing all that was made from a template ----

// Tells what it does on the error stream. A step that fails says so and throws.
class ServerDeletion {
 public:
  explicit ServerDeletion(ClaContext& context)
      : context_(context), mam_(context.mam), services_(MAM_Service_List(mam_)) {}

  void deleteServersOf(const std::string& id) try {
    say(0, "Deleting server(s) with template id %s\n", {id});
    for (const auto& [type, service] : services_)
      if (service.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION) == id)
        deleteService({service.text(kBREM_ATTRIB_BREMSERVICE_NAME)});
    say(1, "Removing service template from server configuration file...");
    finishLine([&] { MAM_ServiceTemplate_Delete(mam_, id); });
    say(0, "Deleting server(s) with template id %s was successful\n", {id});
  } catch (const Failure& failure) {
    context_.report(failure);
    say(0, "Deleting server(s) with template id %s failed.\n", {id});
    throw Failure({});
  }

 private:
  void say(int level, std::string_view text, std::initializer_list<std::string> inserts = {}) {
    context_.output.diagnose(withInserts(text, inserts), level);
  }

  // `ifFailed` takes the service's name and the number of the error.
  template <typename Step>
  auto attempt(Step step, std::string_view ifFailed, const std::string& name = {},
               int level = 2) try {
    return step();
  } catch (const Failure& failure) {
    say(level, ifFailed, {name, std::to_string(failure.records.back().number)});
    throw;
  }

  template <typename Step>
  void finishLine(Step step) {
    attempt(step, "failed\n", "", 0);
    say(0, "ok\n");
  }

  void deleteService(const ServiceNames& service) {
    const std::string& name = service.name;
    say(1, "Deleting service %s\n", {name});
    const bool isActive = attempt([&] { return MAM_Service_HasProcess(mam_, service); },
                                  "Checking service %s activity failed.\n", name);
    say(2, "Service %s is %s.\n", {name, isActive ? "active" : "not active"});
    if (isActive) {
      say(2, "Stopping service %s.\n", {name});
      attempt([&] { MAM_Service_Stop(mam_, service); }, "Stopping service %s failed.\n", name);
      say(2, "Stopping service %s was successful.\n", {name});
      waitUntilStopped(service);
    }
    say(2, "Unregistering service %s...", {name});
    finishLine([&] { MAM_Service_Unregister(mam_, service); });
    say(2, "Removing service %s from server configuration file...", {name});
    finishLine([&] { MAM_Service_Delete(mam_, service); });
  }

  void waitUntilStopped(const ServiceNames& service) {
    constexpr int kMostQuestions = 61;
    constexpr char kStopPending[] = "3";
    // Once the manager itself has stopped, there is nobody to ask.
    const auto hasProcess = [&] {
      return MAM_GetMode(mam_) != MAM_Mode::kNone && MAM_Service_HasProcess(mam_, service);
    };
    for (int question = 0; question < kMostQuestions; ++question) {
      if (!attempt(hasProcess, "Query NT service %s failed (err=%d).\n", service.name))
        return say(2, "NT service %s stopped.\n", {service.name});
      say(2, "NT service %s not stopped yet (status=%d). Waiting 1 sec...\n",
          {service.name, kStopPending});
      std::this_thread::sleep_for(1s);
    }
    say(2, "NT service %s failed to stop (status=%d).\n", {service.name, kStopPending});
    throw Failure({});
  }

  ClaContext& context_;
  MAM_Handle& mam_;
  const Entities services_;
};

}  // namespace

Handler listAttributes(ClaContext& context) {
  return [&, name = readArgument(context, {Message::kEntityType})] {
    const std::optional<int32_t> type = MAM_EntityType_GetNumber(context.mam, name);
    if (!type) throw context.failure(Message::kNoEntityType, {name});
    const std::vector<uint32_t> keys = MAM_EntityType_GetKeyAttributes(context.mam, *type);
    ClaTable table{{"Attribute name", "ID", "PK"}};
    for (const uint32_t id : MAM_EntityType_GetAttributes(context.mam, *type))
      table.rows.push_back({MAM_Attribute_GetName(context.mam, id), std::to_string(id),
                            std::ranges::count(keys, id) > 0 ? "yes" : "no"});
    std::ranges::sort(table.rows);
    printTable(context.output, table);
  };
}

Handler showAttribute(ClaContext& context) {
  return [&, name = readArgument(context, {Message::kAttribute})] {
    describeAttribute(context, MAM_Attribute_GetId(context.mam, name));
  };
}

Handler initialiseDataModel(ClaContext& context) {
  Replacements replacements;
  for (const auto& [text, argument, endsInSlash] : kPlaceholders) {
    const std::string value = readArgument(context, {argument, kLongestPath, Argument::kOptional});
    replacements[text] = endsInSlash ? platform::withTrailingSlash(value) : value;
  }
  return [=, &context] {
    Exchange exchange(context.mam);
    for (const int32_t type : {kBREM_ENTITY_SERVICETEMPLATE, kBREM_ENTITY_MECHANISM})
      queueReplacements(context.mam, exchange, type, replacements);
    exchange.commit();
  };
}

Handler verifyDataModel(ClaContext& context) {
  return [&] { MAM_DataModel_Verify(context.mam); };
}

// With the last other template, the agent and its template go too. A manager cannot do that to
// itself, so it is refused before anything is deleted.
Handler deleteServers(ClaContext& context) {
  return [&, id = readArgument(context, {Message::kTemplate})] {
    std::vector<std::string> ids{id};
    if (const Entities templates = MAM_ServiceTemplate_List(context.mam); templates.size() == 2)
      for (const auto& [type, other] : templates)
        if (const char* otherId = other.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION);
            otherId != id && isAgent(other))
          ids.push_back(otherId);
    for (const auto& [type, service] : MAM_Service_List(context.mam))
      if (context.mam.active().endpointService == service.text(kBREM_ATTRIB_BREMSERVICE_NAME) &&
          std::ranges::count(ids, service.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION)) > 0)
        throw context.failure(Message::kDeletingManager);
    ServerDeletion deletion(context);
    for (const std::string& each : ids) deletion.deleteServersOf(each);
  };
}

}  // namespace admin
