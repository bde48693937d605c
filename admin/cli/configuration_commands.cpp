// The commands that activate a configuration, and those that list, show and change its entities.
#include <algorithm>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "admin/management/activation.h"
#include "admin/management/attributes.h"
#include "admin/management/mainframe.h"
#include "admin/management/running_services.h"
#include "admin/management/services.h"
#include "platform/text.h"

namespace admin {
namespace {

std::string readFileName(ClaContext& context) {
  return readArgument(context, {Message::kConfigurationFile, kLongestPath});
}

Handler activation(ClaContext& context, MAM_Mode mode, std::string address) {
  return [=, &context] { activate(context, mode, address); };
}

std::string readAddress(ClaContext& context) {
  constexpr size_t kLongestAddress = 260;
  return readArgument(context, {Message::kAddress, kLongestAddress});
}

// Tries every service that has a type, the agent last, and then throws all that went wrong.
void forAllServices(ClaContext& context, const std::function<void(const ServiceNames&)>& action) {
  Entities services = MAM_Service_List(context.mam);
  std::ranges::stable_partition(services, std::not_fn(isAgent), &BRADM_Entity::attributes);
  Failure failures({});
  for (const auto& [type, service] : services) {
    try {
      action({service.text(kBREM_ATTRIB_BREMSERVICE_NAME)});
    } catch (const Failure& failure) {
      failures = failures.causing(failure);
    }
  }
  if (!failures.records.empty()) throw failures;
}

// Empty when it cannot be found out.
const char* statusOf(ClaContext& context, const std::string& service) try {
  return MAM_Service_IsActive(context.mam, {service}) ? "active" : "inactive";
} catch (const Failure&) {
  return "";
}

void printServices(ClaContext& context) {
  constexpr size_t kGap = 2, kStatusWidth = 10;
  const Entities services = MAM_Service_List(context.mam);
  const auto widthOf = [&](std::string_view title, uint32_t id) {
    size_t width = title.size();
    for (const BRADM_Entity& service : services)
      width = std::max(width, countCharacters(service.attributes.text(id)));
    return width;
  };
  const size_t nameWidth = widthOf("Name", kBREM_ATTRIB_BREMSERVICE_NAME) + kGap,
               hostWidth = widthOf("Host", kBREM_ATTRIB_BREMSERVICE_HOST) + kGap;
  const std::string rule(nameWidth + hostWidth + kStatusWidth +
                             widthOf("Description", kBREM_ATTRIB_BREMSERVICE_DESCRIPTION),
                         '-');
  const auto printRow = [&](const char* name, const char* host, const char* status,
                            const char* description) {
    context.output.line(leftAligned(name, nameWidth) + leftAligned(host, hostWidth) +
                        leftAligned(status, kStatusWidth) + description);
  };
  context.output.line(rule);
  printRow("Name", "Host", "Status", "Description");
  context.output.line(rule);
  for (const auto& [type, service] : services) {
    const char* name = service.text(kBREM_ATTRIB_BREMSERVICE_NAME);
    printRow(name, service.text(kBREM_ATTRIB_BREMSERVICE_HOST), statusOf(context, name),
             service.text(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION));
  }
}

void printTemplates(ClaContext& context) {
  printEntityTable(context, MAM_ServiceTemplate_List(context.mam),
                   {kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION, kBREM_ATTRIB_BREMSERVICE_DESCRIPTION});
  printRule(context.output);
}

// `names` are what both operations take behind the handle.
template <typename Read, typename Edit, typename... Names>
Target target(ClaContext& context, std::string title, Read read, Edit edit, Names... names) {
  return {std::move(title), [=, &context] { return read(context.mam, names...); },
          [=, &context](const ValueEdit& change) { edit(context.mam, names..., change); }};
}

}  // namespace

// ---- Activation ----

void activate(ClaContext& context, MAM_Mode mode, const std::string& address) {
  const auto credentials = [&](MAM_Credentials& wanted) { readCredentials(context, wanted); };
  if (mode == MAM_Mode::kSecureRemote)
    MAM_ActivateSecure(context.mam, address, credentials);
  else
    MAM_Activate(context.mam, mode, address, credentials);
  if (MAM_HasKosGlobal(context.mam)) context.set(Setting::kKosAdmin, "on");
}

Handler activateOffline(ClaContext& context) {
  return activation(context, MAM_Mode::kOffline,
                    context.dataModelFile.empty() ? readFileName(context) : context.dataModelFile);
}

Handler activateLocal(ClaContext& context) { return activation(context, MAM_Mode::kLocal, ""); }

Handler activateRemote(ClaContext& context) {
  return activation(context, MAM_Mode::kRemote, readAddress(context));
}

Handler activateSecure(ClaContext& context) {
  return activation(context, MAM_Mode::kSecureRemote, readAddress(context));
}

Handler closeConfiguration(ClaContext& context) {
  return [&] { MAM_Close(context.mam); };
}

Handler saveConfiguration(ClaContext& context) {
  return [&] {
    if (context.isOn(Setting::kAutoSave)) throw context.failure(Message::kSavedAlready);
    MAM_Save(context.mam);
  };
}

// ---- Any kind of entity ----

Target ofService(ClaContext& context) {
  const ServiceNames service = readService(context);
  return target(context, service.name, MAM_Service_GetAttributes, MAM_Service_EditValue, service);
}

Target ofTemplate(ClaContext& context) {
  const std::string name = readArgument(context, {Message::kTemplate});
  return target(context, "service ID " + name, MAM_ServiceTemplate_GetAttributes,
                MAM_ServiceTemplate_EditValue, name);
}

Target ofDataSource(ClaContext& context) {
  const ServiceNames service = readService(context);
  const std::string name = readArgument(context, {Message::kDataSource});
  return target(context, name, MAM_DataSource_GetAttributes, MAM_DataSource_EditValue, service,
                name);
}

Target ofKosGlobal(ClaContext& context) {
  return target(context, "KOSGlobal", MAM_KosGlobal_GetAttributes, MAM_KosGlobal_EditValue);
}

Target ofInterface(ClaContext& context) {
  const std::string name = readArgument(context, {Message::kInterface});
  return target(context, name, MAM_RdxInterface_GetAttributes, MAM_RdxInterface_EditValue, name);
}

Target ofUserMap(ClaContext& context) {
  const std::string name = platform::toUpper(readArgument(context, {Message::kUserMap}));
  return target(context, name, MAM_UserIdMap_GetAttributes, MAM_UserIdMap_EditValue, name);
}

Handler showEntity(ClaContext& context, Target target) {
  return [&context, target] {
    const AttributeList attributes = target.attributes();
    printHeading(context.output, context.text(Message::kEntityHeading, {target.title}));
    printAttributeGroups(context, attributes);
  };
}

Handler editEntity(ClaContext& context, Target target, ValueEdit::Kind kind) {
  return [&context, target, edit = readValueEdit(context, kind)] {
    target.edit(edit);
    if (edit.attribute != kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS) return;
    const std::string warning = warningAboutMethods(target.attributes());
    if (!warning.empty()) context.warn(warning);
  };
}

// ---- Services ----

Handler listServices(ClaContext& context) {
  return [&] { printServices(context); };
}

Handler createService(ClaContext& context) {
  constexpr size_t kLongestPort = 10;
  const ServiceNames service = readService(context);
  const std::string source =
      readArgument(context, {.name = Message::kTemplate, .help = [&] { printTemplates(context); }});
  const std::string port =
      context.localInstall ? "1025" : readArgument(context, {Message::kPort, kLongestPort});
  return [=, &context] { MAM_Service_Create(context.mam, service, source, port); };
}

Handler stopService(ClaContext& context) {
  return [&, named = readServiceOrAll(context)] {
    if (named) return MAM_Service_Stop(context.mam, *named);
    forAllServices(context, [&](const ServiceNames& service) {
      if (MAM_Service_HasProcess(context.mam, service)) MAM_Service_Stop(context.mam, service);
    });
  };
}

Handler unregisterService(ClaContext& context) {
  const auto named = context.isOn(Setting::kDbg) ? readServiceOrAll(context) : readService(context);
  return [=, &context] {
    const auto unregister = [&](const ServiceNames& one) {
      MAM_Service_Unregister(context.mam, one);
    };
    named ? unregister(*named) : forAllServices(context, unregister);
  };
}

// ---- Templates ----

Handler listTemplates(ClaContext& context) {
  return [&] { printTemplates(context); };
}

Handler deleteTemplate(ClaContext& context) {
  return [&, name = readArgument(context, {Message::kTemplate})] {
    if (!meansAll(name)) return MAM_ServiceTemplate_Delete(context.mam, name);
    for (const auto& [type, each] : MAM_ServiceTemplate_List(context.mam))
      MAM_ServiceTemplate_Delete(context.mam, each.text(kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION));
  };
}

Handler copyTemplate(ClaContext& context) {
  const std::string name = readArgument(context, {Message::kTemplate});
  const std::string source = readFileName(context), destination = readFileName(context);
  return [=, &context] { MAM_ServiceTemplate_Copy(context.mam, source, destination, name); };
}

// ---- Data sources and the mainframe's entities ----

Handler listDataSources(ClaContext& context) {
  return [&] {
    printEntityTable(context, MAM_DataSource_List(context.mam),
                     {kBREM_ATTRIB_BREMSERVICE_NAME, kBREM_ATTRIB_BREMDATASOURCE_NAME});
  };
}

Handler createDataSource(ClaContext& context) {
  const ServiceNames service = readService(context);
  const std::string name = readArgument(context, {Message::kDataSource});
  const std::string original =
      readArgument(context, {.name = Message::kDataSource, .need = Argument::kUnprompted});
  return [=, &context] { MAM_DataSource_Create(context.mam, service, name, original); };
}

Handler deleteDataSource(ClaContext& context) {
  const ServiceNames service = readService(context);
  const std::string name = readArgument(context, {Message::kDataSource});
  return [=, &context] { MAM_DataSource_Delete(context.mam, service, name); };
}

Handler listInterfaces(ClaContext& context) {
  return [&] {
    printEntityTable(context, MAM_RdxInterface_List(context.mam),
                     {kBREM_ATTRIB_KOS_SERVICERDXINTERFACEID});
  };
}

Handler listUserMaps(ClaContext& context) {
  return [&] {
    printEntityTable(context, MAM_UserIdMap_List(context.mam), {kBREM_ATTRIB_KOS_SERVICEUIDMAP});
  };
}

}  // namespace admin
