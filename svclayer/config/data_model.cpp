// Reads a configuration file into a model and writes it back. Nothing in the file is passed over in
// silence: a setting with a typing error could otherwise leave a service open that was meant to be
// guarded.
#include "svclayer/config/data_model.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "platform/access_list.h"
#include "platform/accounts.h"
#include "platform/file.h"
#include "platform/file_properties.h"
#include "platform/file_status.h"
#include "platform/ini_file.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"
#include "platform/trusted_file.h"
#include "svclayer/config/section.h"

// Turns the text of a configuration file into sections that together hold every line of it,
// answers queries for entities, and writes the sections back as text. Loading runs the text
// through `ModelReader`; saving joins the sections, reads the result again as a check, and
// replaces the file under a lock. `fileText` ties the two together: it is the text last read or
// saved, and a save in place is refused if the file no longer matches it. The C functions at the
// end wrap these steps and report errors through a stack. Saving through a handle takes three
// calls: open, save, close.
struct BREMDM_File {
  std::string path;
  // Empty until a model is saved to the handle; closing it then writes nothing.
  std::optional<BREMDM_Handle> content = {};
};

namespace svclayer {
namespace {

using platform::equalsIgnoreCase;
using platform::IniFile;

constexpr std::chrono::seconds kPatienceWithOtherWriters(10);
// A colleague's file with a hole of a terabyte must not fill its users' memory.
constexpr size_t kMostBytes = 4 << 20;

// The attributes that identify an entity, in the order of its definition. A type without a
// definition falls back on the two keys above, and a key that the entity lacks is left out.
AttributeList keysOf(const BRADM_Entity& entity) {
  static constexpr uint32_t kDefinitionKeys[] = {kBREM_ATTRIB_ATTRIBUTEID, kBREM_ATTRIB_ENTITYTYPE};
  const EntityDefinition* definition = findEntityDefinition(entity.type);
  AttributeList keys;
  for (uint32_t id : definition ? definition->keys : kDefinitionKeys)
    if (const BREM_Attr* key = entity.attributes.find(id)) keys.add(key);
  return keys;
}

// As in "Service Local".
std::string describe(int32_t type, const BREM_AttrList* keys) {
  const EntityDefinition* definition = findEntityDefinition(type);
  // An unknown type still gets a readable text, such as "entity type 77".
  std::string text = definition ? definition->name : "entity type " + std::to_string(type);
  for (const BREM_Attr* key : AttributeList(keys))
    text += ' ' + (key->type == kBREM_TYPE_STRING ? BREM_Attr_GetString(key)
                                                  : std::to_string(BREM_Attr_GetInteger(key)));
  return text;
}

// Fills the sections of a model from its `fileText`.
class ModelReader {
 public:
  // Needs `fileText` to be set. Each line keeps its own end: "a\nb" becomes "a\n" and "b", and
  // only the last one is completed below. An empty text gives no lines. The path is kept by
  // reference and must outlive the reader.
  ModelReader(const std::string& path, BREMDM_Handle& model) : path_(path), model_(model) {
    for (std::string_view rest = *model.fileText; !rest.empty();) {
      const size_t end = std::min(rest.find('\n'), rest.size() - 1) + 1;
      lines_.emplace_back(rest.substr(0, end));
      rest.remove_prefix(end);
    }
    // Every line gets an end, so that another can be added behind it. `textOf` takes this one off
    // again.
    if (!lines_.empty() && !lines_.back().ends_with('\n')) lines_.back() += lineEndOf(model);
  }

  // Any fault ends the reading, and the handler below adds the path and the line. So each step has
  // to set `line_` before it can throw.
  void read() try {
    const IniFile file = IniFile::parse(*model_.fileText);
    if ((line_ = file.firstSkippedLine()))
      throw AdminError(kBREMDM_ERR_SYNTAX, "expected [Section], or Key=Value inside a section");
    // The first round closes what stands above the first header, so the model begins with a
    // section that has no definition.
    for (const IniFile::Section& section : file.sections()) {
      // The blank line above a header comes and goes with its section.
      const bool followsBlank =
          section.line > taken_ + 1 && platform::trim(lines_[section.line - 2], " \t\r\n").empty();
      endSectionBefore(section.line - followsBlank);
      checkEndOfHeader(section);
      if (equalsIgnoreCase(section.name, "DataModel"))
        readVersion(section);
      else
        readEntity(section);
    }
    // One past the last line, so that comments at the end of the file go to the last section.
    endSectionBefore(lines_.size() + 1);
    // A missing version belongs to no line, so it is put down to the first.
    line_ = 1;
    if (!hasVersion_)
      throw AdminError(kBREMDM_ERR_VERSION, "the section [DataModel] with its Version is missing");
  } catch (const AdminError& error) {
    throw AdminError(BREMDM_Message(error.number),
                     path_ + ", line " + std::to_string(line_) + ": " + error.what());
  }

 private:
  void takeOtherLinesBefore(size_t line) {
    while (taken_ + 1 < line) section_.addOtherLine(std::move(lines_[taken_++]));
  }

  void endSectionBefore(size_t line) {
    takeOtherLinesBefore(line);
    // The exchange leaves an empty section behind. [DataModel] stays in that state, so its lines
    // are kept as they are and it never counts as an entity.
    model_.sections.push_back(std::make_shared<Section>(std::exchange(section_, {})));
  }

  void checkEndOfHeader(const IniFile::Section& section) {
    // Must run after the previous section has ended, which stops short of the header, and before
    // this section takes its lines; otherwise the text would already be moved out.
    const std::string_view header = lines_[(line_ = section.line) - 1];
    const std::string_view rest = platform::trim(header.substr(header.find(']') + 1), " \t\r\n");
    if (!rest.empty() && !rest.starts_with(';') && !rest.starts_with('#'))
      throw AdminError(kBREMDM_ERR_SYNTAX, "only a comment may follow [" + section.name + "]");
  }

  void readVersion(const IniFile::Section& section) {
    for (const IniFile::Entry& entry : section.entries) {
      line_ = entry.line;
      if (!equalsIgnoreCase(entry.key, "Version"))
        throw AdminError(kBREMDM_ERR_UNKNOWN_ATTRIBUTE, "[DataModel] has no key " + entry.key);
      // A value that is no number gives an empty optional, which differs from the version too and
      // is refused here.
      if (parseInteger(entry.value) != kBREMDM_VERSION)
        throw AdminError(kBREMDM_ERR_VERSION, "Version is " + entry.value + ", but must be " +
                                                  std::to_string(kBREMDM_VERSION));
      // Only set by a key, so a [DataModel] without one still counts as missing its version.
      hasVersion_ = true;
    }
  }

  // The header is the entity's type and a number, as in [DataSource_2]. The number identifies
  // nothing: the key attributes do.
  void readEntity(const IniFile::Section& section) {
    const std::string_view name = section.name;
    // Without an underscore the number stays empty and the section is refused below.
    const size_t separator = name.rfind('_');
    const std::string_view number = separator == name.npos ? "" : name.substr(separator + 1);
    const EntityDefinition* definition = findEntityDefinition(name.substr(0, separator));
    line_ = section.line;
    if (!definition || number.empty() || number.find_first_not_of("0123456789") != number.npos)
      throw AdminError(kBREMDM_ERR_SYNTAX, "unknown section [" + section.name + "]");

    // A number that can't be parsed becomes 0 without an error, which is harmless to lookups as
    // only the keys identify an entity.
    section_ = Section(*definition, parseInteger(number).value_or(0));
    for (const IniFile::Entry& entry : section.entries) {
      // The header and any comments go first, so the next line to take is this entry's. Setting
      // `line_` here puts a fault in the value down to its own line.
      takeOtherLinesBefore(line_ = entry.line);
      section_.addValueLine(std::move(lines_[taken_++]), entry.key, entry.value);
    }
    // Faults in the key concern the section as a whole, so they are reported at its header.
    line_ = section.line;
    try {
      const std::string key = section_.key();
      // The type is part of the entry, so entities of different types may share a name.
      if (!keys_.emplace(definition->type, key).second)
        throw AdminError(kBREMDM_ERR_DUPLICATE_ENTITY,
                         "repeats the name " + key.substr(key.rfind('\n') + 1));
    } catch (const AdminError& error) {
      throw AdminError(BREMDM_Message(error.number), '[' + section.name + "] " + error.what());
    }
  }

  const std::string& path_;
  BREMDM_Handle& model_;
  std::vector<std::string> lines_;
  size_t taken_ = 0;  // of `lines_`
  size_t line_ = 0;   // that a fault is put down to, from 1
  // Still being filled; it reaches the model only when the next section or the end of the file
  // closes it.
  Section section_;
  std::set<std::pair<int32_t, std::string>> keys_;
  bool hasVersion_ = false;
};

// The model as the text of a file. It is read back first, so that nothing is saved that wouldn't
// load.
std::shared_ptr<const std::string> textOf(const BREMDM_Handle& model) {
  std::string text;
  for (const auto& section : model.sections) section->appendTextTo(text);
  // `fileText` is still the text as it was loaded, and tells whether the reader completed the last
  // line. Two characters go for "\r\n", otherwise one.
  if (!model.fileText->ends_with('\n')) text.resize(text.size() - 1 - text.ends_with("\r\n"));

  BREMDM_Handle check;
  check.fileText = std::make_shared<const std::string>(std::move(text));
  // The check model is thrown away apart from its text. A fault names a line of the text about to
  // be saved, which may differ from that in the file.
  ModelReader(model.path, check).read();
  return check.fileText;
}

// Whoever can open the lock can hold up every save. So it is made for those who may write the file,
// and for its owner also when root makes it.
platform::File openLockOf(const std::string& path) {
  constexpr unsigned kOwnerOnly = S_IRUSR | S_IWUSR, kOtherWriters = S_IWGRP | S_IWOTH;
  const std::string lockPath = path + ".lock";
  // O_EXCL tells whether this call made the lock. Only then are its owner and mode set below; an
  // existing lock keeps what it has.
  platform::File lock = platform::File::tryOpen(lockPath, O_WRONLY | O_CREAT | O_EXCL, kOwnerOnly);
  if (!lock) {
    lock = platform::tryOpenShared(lockPath, O_WRONLY | O_CREAT, kOwnerOnly);
    if (!lock) throw std::system_error(errno, std::generic_category(), lockPath);
    return lock;
  }
  if (const auto file = platform::FileStatus::of(path)) {
    // Only root may give a file away; others can still give it the group.
    if (fchown(lock.descriptor(), file.st_uid, file.st_gid) != 0)
      std::ignore = fchown(lock.descriptor(), uid_t(-1), file.st_gid);
    // Comes after the change of owner, so that no wrong group gets the right to write. A file with
    // mode 0664 gives a lock with 0620, one with 0644 a lock with 0600. Unlike the mode given on
    // opening, this one isn't cut by the umask.
    fchmod(lock.descriptor(), kOwnerOnly | (file.st_mode & kOtherWriters));
  }
  return lock;
}

// Callers must keep the result until the new file is in place. Only a refusal of access ends it
// early here: a file that doesn't exist yet passes, as a copy may be saved to a new place.
platform::File lockAgainstOtherWriters(const std::string& path) {
  // Renaming a new file over it would ask only for the right to write the folder.
  if (faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0 && errno == EACCES)
    throw std::system_error(EACCES, std::generic_category(), path);
  platform::File lock = openLockOf(path);
  if (!lock.tryLock(platform::File::Lock::kExclusive, kPatienceWithOtherWriters))
    throw AdminError(kBREMDM_ERR_CANNOT_WRITE, "someone else holds " + lock.path());
  return lock;
}

}  // namespace

// With `known`, an unchanged text isn't parsed again: the known model is copied and only what was
// found out about the file's writers is renewed.
BREMDM_Handle loadDataModel(const std::string& path, const BREMDM_Handle* known) {
  BREMDM_Handle model;
  try {
    bool isMisled = false;
    platform::File file = platform::tryOpenChosen(path, isMisled);
    if (!file) throw std::system_error(errno, std::generic_category());
    // Asks about the open file rather than the path, so the answer holds for the very file whose
    // text is read below.
    const bool isWrittenByOthers = !platform::isWrittenByTrusted(file);
    model.isForeign = isWrittenByOthers || isMisled;
    // True only if others couldn't write the file but the way to it was misleading.
    model.isOnlyChosen = model.isForeign && !isWrittenByOthers;
    if (model.isForeign) model.writers = platform::writersOf(file.descriptor());
    model.fileText = std::make_shared<const std::string>(file.readRest(kMostBytes));
  } catch (const std::system_error& error) {
    throw AdminError(kBREMDM_ERR_CANNOT_READ, path + ": " + error.code().message());
  }
  // The rights may have changed while the text didn't, so these three fields come from the fresh
  // look at the file.
  if (known && *known->fileText == *model.fileText) {
    BREMDM_Handle same = *known;
    same.isForeign = model.isForeign;
    same.isOnlyChosen = model.isOnlyChosen;
    same.writers = model.writers;
    return same;
  }
  model.path = model.isForeign ? platform::canonicalPath(path) : platform::trustedPath(path);
  model.folder = platform::folderOf(model.path);
  // Messages name the path as the caller gave it, while saving uses the resolved one in the model.
  ModelReader(path, model).read();
  // Has to follow the reading, as it collects the mechanisms from the sections.
  renewDefinitions(model);
  return model;
}

void saveDataModel(BREMDM_Handle& model) try {
  // Built before the lock is taken, so a model that wouldn't load again fails without holding up
  // others or touching the file.
  const auto text = textOf(model);
  const platform::File lock = lockAgainstOtherWriters(model.path);
  // The edits were made to the text as we read it. Saving them over another would undo a change.
  platform::File old = platform::File::tryOpen(model.path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  // Compared under the lock, so that no other writer who respects it can slip in between this
  // check and the replacement. A file that has vanished counts as changed too.
  if (!old || old.readRest(kMostBytes) != *model.fileText)
    throw AdminError(kBREMDM_ERR_FILE_CHANGED, model.path);
  if (*text != *model.fileText) {
    // Whoever may write the folder may have laid links there, which mustn't be followed.
    platform::Successor backup(-1, model.path + ".bak"), successor(old.descriptor(), model.path);
    // Asked before anything is written, so a refusal leaves both the file and its backup as they
    // were.
    if (successor.losesReaders())
      throw AdminError(kBREMDM_ERR_CANNOT_WRITE,
                       model.path +
                           ": this sandbox doesn't know the users whom its access control "
                           "list names, who could no longer read it");
    // The backup gets the old file's properties before its text, which may hold passwords.
    platform::adoptProperties(backup.file().descriptor(), old.descriptor());
    backup.file().write(*model.fileText);
    // The backup takes its place first. If a later step fails, the configuration file still has
    // its old text.
    backup.takeOver();
    successor.file().write(*text);
    successor.takeOver();
  }
  // Without this the next save would compare the file with the text from before and report a
  // change by someone else.
  model.fileText = text;
  model.hasUnsavedChanges = false;
} catch (const std::system_error& error) {
  throw AdminError(kBREMDM_ERR_CANNOT_WRITE, error.what());
}

// Overwrites whatever is at `path`, without a comparison or a backup. The model keeps its own
// path, text and mark of unsaved changes.
void saveDataModelAs(const BREMDM_Handle& model, const std::string& path) try {
  const auto text = textOf(model);
  const auto place = platform::tryFindToWrite(path);
  if (!place) throw std::system_error(errno, std::generic_category(), path);
  // The lock is named after the place that was found, not after the path as given.
  const platform::File lock =
      lockAgainstOtherWriters(platform::joinPath(place->folder.path(), place->name));
  // A copy is as private as the original, which may hold passwords.
  platform::replaceFile(path, *text, platform::pathExists(path) ? path : model.path);
} catch (const std::system_error& error) {
  throw AdminError(kBREMDM_ERR_CANNOT_WRITE, error.what());
}

// Does nothing for a model that isn't foreign. Otherwise it throws at the first value that its
// definition doesn't call harmless.
void requireHarmless(const BREMDM_Handle& model) {
  if (!model.isForeign) return;
  for (const auto& section : model.sections) {
    // Templates are only copied, into sections that are judged in their turn.
    if (!section->definition() || section->entity().type == kBREM_ENTITY_SERVICETEMPLATE) continue;
    for (const BREM_Attr* value : section->entity().attributes) {
      const AttributeDefinition& attribute = *findAttributeDefinition(value->id);
      const std::string text = BREM_Attr_GetType(value) == kBREM_TYPE_INTEGER
                                   ? std::to_string(BREM_Attr_GetInteger(value))
                                   : BREM_Attr_GetString(value);
      if (attribute.isHarmless(text)) continue;
      // Only chooses the message: if the owner can't be told apart here, advice about ownership
      // would mislead.
      if (platform::standsForUnmappedUsers(platform::FileStatus::of(model.path).st_uid))
        throw AdminError(kBREMDM_ERR_CANNOT_READ,
                         model.path + ": this sandbox hides whether the file is root's, and its " +
                             attribute.name +
                             " could harm you. If it is root's, use a copy of your own here");
      // The value isn't shown: it may hold a password.
      throw AdminError(kBREMDM_ERR_CANNOT_READ,
                       model.path +
                           ": others than you and root can write this file or choose it, and its " +
                           attribute.name +
                           " could harm you. Have root own the file and its folder, or yourself, "
                           "and nobody else write either or lay a link to it");
    }
  }
}

std::string_view lineEndOf(const BREMDM_Handle& model) {
  const std::string_view text = *model.fileText;
  // The first line decides for the whole file: "a\r\nb\n" gives "\r\n". A text without any line
  // end gives "\n".
  return text.substr(0, text.find('\n')).ends_with('\r') ? "\r\n" : "\n";
}

// Has to be called again when the mechanisms change. The work is deferred to the first query that
// needs the definitions; the names are copied now, as the entities may be gone by then.
void renewDefinitions(BREMDM_Handle& model) {
  std::vector<std::string> mechanisms;
  for (const BRADM_Entity* mechanism : findEntities(model, kBREM_ENTITY_MECHANISM))
    mechanisms.emplace_back(mechanism->attributes.text(kBREM_ATTRIB_BREMVGSSMECH_NAME));
  model.definitions = std::async(std::launch::deferred, describeDefinitions, std::move(mechanisms));
}

// The pointers lead into the model's sections and definitions, and are valid only as long as those
// are. A filter without attributes lets every entity of the type through.
std::vector<const BRADM_Entity*> findEntities(const BREMDM_Handle& model, int32_t type,
                                              const BREM_AttrList* filter) {
  std::vector<const BRADM_Entity*> found;
  const auto consider = [&](const BRADM_Entity& entity) {
    if (entity.type == type &&
        (BREM_AttrList_GetCount(filter) <= 0 || BRADM_Entity_Matches(&entity, filter)))
      found.push_back(&entity);
  };
  // Other types don't touch the definitions, so they never set off the deferred work.
  // `renewDefinitions` relies on that when it looks for mechanisms.
  if (type == kBREM_ENTITY_ATTRIBUTEDEFINITION || type == kBREM_ENTITY_TYPEDEFINITION)
    std::ranges::for_each(model.definitions.get(), consider);
  for (const auto& section : model.sections)
    if (section->definition()) consider(section->entity());
  return found;
}

const BRADM_Entity& findUniqueEntity(const BREMDM_Handle& model, int32_t type,
                                     const BREM_AttrList* keys) {
  const auto found = findEntities(model, type, keys);
  // None and several are different errors, and both name the keys that were asked for.
  if (found.size() != 1)
    throw AdminError(found.empty() ? kBREMDM_ERR_ENTITY_NOT_FOUND : kBREMDM_ERR_DUPLICATE_ENTITY,
                     describe(type, keys));
  return *found[0];
}

const BRADM_Entity* findService(const BREMDM_Handle& model, const std::string& name) {
  const auto found = findEntities(model, kBREM_ENTITY_SERVICE,
                                  AttributeList().add(kBREM_ATTRIB_BREMSERVICE_NAME, name).get());
  return found.empty() ? nullptr : found[0];
}

// Goes by the type of the service, not by its name; of several agents the first in the file is
// taken.
const BRADM_Entity* findAgent(const BREMDM_Handle& model) {
  const auto found = findEntities(
      model, kBREM_ENTITY_SERVICE,
      AttributeList().add(kBREM_ATTRIB_BREMSERVICE_TYPE, kBREM_SERVICETYPE_AGENT).get());
  return found.empty() ? nullptr : found[0];
}

void listEntities(const BREMDM_Handle& model, int32_t type, const BREM_AttrList* filter,
                  bool allAttributes, BRADM_EntityList* result) {
  for (const BRADM_Entity* entity : findEntities(model, type, filter)) {
    AttributeList copy = allAttributes ? entity->attributes : keysOf(*entity);
    if (BRADM_EntityList_Add(result, type, copy.get()) != 0) throw std::bad_alloc();
    // The list owns the attributes only after a successful addition. Until then the copy frees
    // them, also when the line above throws.
    copy.release();
  }
}

}  // namespace svclayer

using namespace svclayer;

// The result is null after a failed load. On success the caller owns the model and frees it with
// `BREMDM_Destroy`.
int BREMDM_INI_Open(BREMDM_Handle** model, const char* path, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && path);
    *model = nullptr;
    *model = std::make_unique<BREMDM_Handle>(loadDataModel(path)).release();
  });
}

int BREMDM_Destroy(BREMDM_Handle* model, ERRLIB_ErrorStack*) {
  std::unique_ptr<BREMDM_Handle> owned(model);
  return 0;
}

int32_t BREMDM_GetDmVersion(const BREMDM_Handle* model) { return model ? model->version : 0; }

// The entity found still belongs to the model and mustn't be freed by the caller.
int BREMDM_FindUniqueEntity(const BREMDM_Handle* model, int32_t type, const BREM_AttrList* wanted,
                            const BRADM_Entity** entity, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && entity);
    *entity = nullptr;
    *entity = &findUniqueEntity(*model, type, wanted);
  });
}

int BRADM_Admin_FindEntities(const BREMDM_Handle* model, int32_t type, const BREM_AttrList* filter,
                             BRADM_EntityList* result, bool allAttributes,
                             ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && result);
    listEntities(*model, type, filter, allAttributes, result);
  });
}

// Only remembers the path, so a place that can't be written shows no sooner than on closing.
// Asking for anything but writing is refused as a bad argument.
int BREMDM_OpenHandle(const char* path, bool forWriting, BREMDM_File** file,
                      ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(path && forWriting && file);
    *file = std::make_unique<BREMDM_File>(path).release();
  });
}

int BREMDM_INI_SaveFromHandle(const BREMDM_Handle* model, BREMDM_File* file,
                              ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && file);
    // Nothing is written yet, and a second call replaces the content of the first.
    file->content = *model;
  });
}

int BREMDM_CloseHandle(BREMDM_File* file, ERRLIB_ErrorStack* errors) {
  // The handle is gone afterwards even if writing fails, so closing can't be tried again. A null
  // handle succeeds.
  const std::unique_ptr<BREMDM_File> owned(file);
  return reportingAdminErrors(errors, [&] {
    if (file && file->content) saveDataModelAs(*file->content, file->path);
  });
}
