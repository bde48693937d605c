// One manager's configuration: what its attributes mean, and a working copy of its entities that is
// edited at once and reaches the manager only with `save`.
//
// The engine keeps the entities twice, as they were read and as they are now. `save` sends their
// difference, so it writes exactly what the window shows, whatever edits led there. It is one list,
// which takes effect whole or not at all; after a failure the edits are still pending.
//
// A key is a list of an entity's key attributes; an index counts the values of one attribute from
// 0. Pointers into the working copy last until the next edit, save or opening. Edits answer false
// when they are refused, and have then changed nothing. They drop the blanks around a text.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "admin/client/attribute_information.h"
#include "admin/snapin/shell/agent_connection.h"
#include "admin/snapin/shell/changes.h"

namespace admin {
struct PROFGEN_Generator;
}

namespace snapin {

using admin::BRADMCLT_AttrInfo;
using admin::Entities;

class AttributeInformation {
 public:
  // In the order of the configuration; empty until it is loaded.
  const admin::BRADMCLT_AttrInfoMap& getAttributeDefinitions() const { return definitions_; }
  // With its name, category (displayGroup), type, size, validation and cardinality. Null if
  // unknown.
  const BRADMCLT_AttrInfo* getAttributeDefinition(uint32_t id) const;
  // Also of an event's and a counter's attributes. Empty when there is none.
  QString getAttributeDisplayName(uint32_t id) const;
  // The same, or else the number.
  QString getAttributeLabel(uint32_t id) const;
  bool attributeDescriptionEquals(const QString& category, uint32_t id) const;

 protected:
  admin::BRADMCLT_AttrInfoMap definitions_;
};

class AdminEngine : public ManagerEngine, public AttributeInformation {
 public:
  explicit AdminEngine(ProgressCallback progress = {}) : ManagerEngine(std::move(progress)) {}

  // ---- The manager. Nodes use DataInterface's openManager, closeManager and saveConfiguration.
  // ----

  bool openFile(const std::string& path);
  // `logon` is as for AgentConnection::connect.
  bool openRemote(const AgentAddress& address, AttributeList& logon);
  // Closes the manager and drops the edits.
  void reset();
  bool isLoaded() const { return isLoaded_; }
  bool isModified() const;
  // Whether a request has found the agent gone or frozen. The edits stay, and `save` connects anew.
  bool isSessionLost() const;
  // Afterwards the working copy is what the manager has.
  bool save();
  // Writes the working copy of an offline manager to another file. The edits stay pending.
  bool saveAs(const std::string& path);

  AdminHandle& getAdminHandle() { return manager_; }
  // The service that answered; empty for a file.
  const std::string& getAgentName() const { return agentName_; }
  // Nothing for a file.
  std::optional<int32_t> getAgentOsType() const { return agentSystem_; }
  bool hasGlobalSettings() const;
  // One request about the manager's machine, at once. It shows nothing, so a worker may call it.
  BRADMCLT_Result executeSubVerb(admin::AdminVerb subVerb, const AttributeList& request,
                                 AttributeList& result);

  // ---- The working copy ----

  // Null for a type that is not loaded.
  const Entities* getInstanceList(int32_t type) const;
  // Reads a further type from the manager, at once. One that is loaded stays as it is.
  bool loadEntityType(int32_t type);
  // Null when there is none.
  const AttributeList* findInstance(int32_t type, const AttributeList& key) const;
  const BREM_Attr* getInstanceAttribute(int32_t type, const AttributeList& key, uint32_t id,
                                        int32_t index = 0) const;
  const AttributeList* getTypeDefinition(int32_t type) const;
  // In the order of the type's definition.
  std::vector<uint32_t> getKeyAttributes(int32_t type) const;
  bool isKeyAttribute(int32_t type, uint32_t id) const;
  bool isAttributeAllowed(int32_t type, uint32_t id) const;
  // The key of an entity with these attributes.
  AttributeList getKey(int32_t type, const AttributeList& attributes) const;

  // ---- Edits. Only the first two say why they refuse. ----

  bool addInstance(int32_t type, const AttributeList& attributes);
  // Also makes its data source "Default". `values` has the name. The port comes with `save`.
  bool createServiceFromTemplate(const AttributeList& templateKey, const AttributeList& values);
  // A service takes its data sources along, is taken off its profiles and is unregistered by
  // `save`. A profile takes its entries along.
  bool deleteInstance(int32_t type, const AttributeList& key);
  // As the last of its attribute. Refused for a second value of one that has only one.
  bool addKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* value);
  bool deleteKeyValue(int32_t type, const AttributeList& key, uint32_t id, int32_t index);
  // Refused when it would give the entity the key of another, in any case.
  bool replaceKeyValue(int32_t type, const AttributeList& key, const BREM_Attr* value,
                       int32_t index);
  // Replaces the entries of the profile, whose list needs only its number.
  bool saveProfile(const AttributeList& profile, const admin::PROFGEN_Generator& generator);
  bool isServiceInProfile(const AttributeList& profileKey, const AttributeList& service) const;
  bool setServiceInProfile(const AttributeList& profileKey, const AttributeList& service, bool add);
  // Whether it starts with the agent: changed `now`, or by `save`.
  bool registerService(const AttributeList& serviceKey, bool now = false);
  bool unregisterService(const AttributeList& serviceKey, bool now = false);

  // ---- What differs from the manager ----

  // Whether the manager has an entity with that key at all.
  bool isSaved(int32_t type, const AttributeList& key) const;
  bool isInstanceChanged(int32_t type, const AttributeList& key) const;
  bool hasTypeChanges(int32_t type) const;
  // The service, its data sources or its profiles.
  bool isServiceChanged(const AttributeList& serviceKey) const;

 private:
  bool finishOpening(bool isOpen, Progress state, Diagnostics& diagnostics);
  bool load(Diagnostics& diagnostics);
  std::optional<admin::EntityStore> read(const std::vector<int32_t>& types,
                                         Diagnostics& diagnostics);
  bool execute(admin::BRADMCLT_AdminList& list, Diagnostics& diagnostics);
  bool isEditable(int32_t type) const;
  bool setRegistered(const AttributeList& serviceKey, bool isWanted, bool now);
  std::vector<int32_t> loadedTypes() const;
  std::optional<std::string> findRunningDeleted(const admin::EntityStore& present,
                                                const admin::EntityStore& wanted,
                                                const std::set<std::string>& mayRun);
  // Asks which; false if the user wants neither, or the service cannot be stopped.
  bool stopOrLeave(const std::string& name, std::set<std::string>& mayRun);

  AdminHandle manager_;
  bool isLoaded_ = false;
  std::string agentName_;
  std::optional<int32_t> agentSystem_;
  admin::EntityStore saved_;
  admin::BRADMCLT_Admin working_;
  EditHistory history_;
};

}  // namespace snapin
