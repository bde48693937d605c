// Adding and removing snap-ins, and keeping them in a file.
#include <algorithm>

#include "admin/console/console.h"
#include "platform/file.h"

namespace console {

using widgets::Answer;

// ---- Adding and removing ----

bool Console::addManager() {
  // The snap-in isn't mounted yet, so its wizard runs for the object of cookie 0, with no node in
  // the tree.
  const bool isAdded = add([&](SnapIn& snapIn) {
    return showPages({&snapIn, snapIn.scopeObject(0)});
  });
  hasOtherSnapIns_ |= isAdded;
  if (isAdded) showManager(true);
  return isAdded;
}

bool Console::addManager(std::string_view option, const std::string& value, bool isSecure) {
  // Leaves hasOtherSnapIns_ alone, unlike the way through the wizard, and isDirty() relies on
  // that.
  return add([&](SnapIn& snapIn) {
    auto* arguments = snapIn.extension<ISnapinArguments>();
    if (arguments && arguments->Configure(option, value, isSecure) == S_OK) return true;
    const char* wanted = option == "remote" ? "HOST:PORT" : "an existing configuration file";
    showMessage(kConsoleTitle, QString::fromStdString("--" + std::string(option) + " needs " +
                                                      wanted + ", not \"" + value + "\"."));
    return false;
  });
}

bool Console::add(const std::function<bool(SnapIn&)>& configure) {
  bool isAdded = false;
  call([&] {
    auto snapIn = std::make_unique<SnapIn>(*this, SavedSnapIn{kManagerClass, ""});
    // The first step that fails ends the chain. Until mount() the snap-in belongs to this block
    // alone, so a failed one goes with it and leaves nothing in the tree.
    isAdded = snapIn->start(make_, false) && configure(*snapIn) && snapIn->connect();
    if (isAdded) return mount(std::move(snapIn));
    if (!snapIn->failure().isEmpty())
      showMessage(kConsoleTitle, "The manager could not be added.\n" + snapIn->failure());
  });
  return isAdded;
}

void Console::mount(std::unique_ptr<SnapIn> made) {
  // The list takes ownership first, as the items made below refer to the snap-in. The reference
  // stays good when the list grows, because the list holds pointers.
  SnapIn& snapIn = *snapIns_.emplace_back(std::move(made));
  const QString name = QString::fromStdString(snapIn.saved().name);
  if (snapIn.data() && !name.isEmpty())
    snapIn.data()->Notify(snapIn.scopeObject(0).get(), MMCN_RENAME, reinterpret_cast<LPARAM>(&name),
                          0);
  ScopeItem& root = insert(nullptr, snapIn, 0);
  snapIn.root = root.id;
  // A snap-in that failed to load still gets a root and stays in the list, so save() writes its
  // record back. "Production" then shows as "Production (failed to load)".
  if (!snapIn.data()) {
    root.display.name = (name.isEmpty() ? "Manager" : name) + " (failed to load)";
    root.isExpanded = true;
  }
  if (!shown_) pending_.showsAgain = true;
}

void Console::unmount(SnapIn& snapIn) {
  // The copied object goes first, then the tree's items that refer to the snap-in, and last the
  // snap-in itself; after that `snapIn` must not be used.
  if (copied_.snapIn == &snapIn) copied_ = {};
  remove(*tree_->find(snapIn.root));
  std::erase_if(snapIns_, [&](const auto& each) { return each.get() == &snapIn; });
}

namespace {

// A snap-in that failed to load has nobody to ask. The object is null because the question
// concerns the whole snap-in and not an item.
bool mayGo(SnapIn& snapIn) {
  return !snapIn.data() || snapIn.data()->Notify(nullptr, MMCN_QUERY_CLOSE, 0, 0) == S_OK;
}

}  // namespace

void Console::removeManager() {
  settle();
  if (!shownItem()) return;
  call([&] {
    SnapIn& snapIn = shownItem()->snapIn;
    const QString question = "Remove " + tree_->find(snapIn.root)->display.name +
                             " from this console?\nIts Services and its files stay as they are.";
    // The user is asked before the snap-in, so that a No doesn't first make it save its work.
    if (showMessage("Remove Manager", question, widgets::Sign::kQuestion, widgets::Buttons::kYesNo,
                    Answer::kNo) != Answer::kYes ||
        !mayGo(snapIn))
      return;
    unmount(snapIn);
    hasOtherSnapIns_ = true;
  });
}

void Console::showManager(bool isLast) {
  if (isEmpty()) return;
  const HSCOPEITEM root = (isLast ? snapIns_.back() : snapIns_.front())->root;
  const ScopeItem* child = findChild(tree_->find(root), {});
  select(child ? child->id : root);
  if (shownItem()) tree_->expand(shownItem()->index());
}

Ref<IComponentData> Console::sampleSnapIn() try {
  return make_(kManagerClass);
} catch (const std::runtime_error& error) {
  showMessage(kConsoleTitle, error.what());
  return {};
}

// ---- The file ----

bool Console::mayClose() {
  bool may = false;
  // Stops at the first refusal. Those asked before it may have saved by then, but nothing is
  // unmounted.
  call([&] { may = std::ranges::all_of(snapIns_, [](const auto& each) { return mayGo(*each); }); });
  return may;
}

void Console::clear() {
  call([&] {
    while (!isEmpty()) unmount(*snapIns_.back());
    path_.clear();
    hasOtherSnapIns_ = false;
    pending_.showsAgain = true;
  });
}

// A console that was made on the command line and never saved isn't missed.
bool Console::isDirty() const {
  if (path_.empty()) return hasOtherSnapIns_ && !isEmpty();
  return hasOtherSnapIns_ || std::ranges::any_of(snapIns_, [](const auto& snapIn) {
           auto* stream = snapIn->template extension<IPersistStream>();
           return stream && stream->IsDirty() == S_OK;
         });
}

bool Console::hasUnsavedWork() const {
  return std::ranges::any_of(snapIns_, [](const auto& snapIn) {
    return snapIn->data() && snapIn->data()->Notify(nullptr, MMCN_QUERY_MODIFIED, 0, 0) == S_OK;
  });
}

bool Console::open(const std::string& path) {
  std::vector<SavedSnapIn> saved;
  // Kept as textOfFile_, by which save() tells whether somebody else has written the file since.
  const auto text = platform::tryReadFile(path);
  try {
    saved = readConsoleFile(path);
  } catch (const std::runtime_error& error) {
    showMessage(kConsoleTitle, QString("The console file could not be opened.\n") + error.what());
    return false;
  }
  call([&] {
    // Must come before path_ is set, since it empties it. It also resets hasOtherSnapIns_, so the
    // opened console doesn't start as changed.
    clear();
    path_ = path;
    textOfFile_ = text;
    QStringList failures;
    for (const SavedSnapIn& each : saved) {
      auto snapIn = std::make_unique<SnapIn>(*this, each);
      // A failure is noted and the snap-in mounted all the same, so it keeps its place in the
      // file. It isn't in the list yet, hence the + 1: with two mounted, this is manager 3.
      if (!snapIn->start(make_, true) || !snapIn->connect())
        failures << QString("Manager %1 of the console file could not be loaded. %2")
                        .arg(snapIns_.size() + 1)
                        .arg(snapIn->failure());
      mount(std::move(snapIn));
    }
    if (!failures.empty()) showMessage(kConsoleTitle, failures.join('\n'));
  });
  return true;
}

// Each snap-in is asked twice: for its record, and, once the file is written, to count as clean.
bool Console::save(const std::string& path) {
  const auto present = platform::tryReadFile(path);
  // The question comes up when the console's own file is written back and its text is no longer
  // the one remembered. A file that has been deleted is written again unasked.
  if (path == path_ && present && present != textOfFile_ &&
      showMessage(kConsoleTitle,
                  "Somebody else has changed this console file since it was opened. Do you want to "
                  "replace their list of managers?",
                  widgets::Sign::kWarning, widgets::Buttons::kYesNo, Answer::kNo) != Answer::kYes)
    return false;
  const auto ask = [&](bool clearDirty) {
    std::vector<SavedSnapIn> saved;
    for (const auto& snapIn : snapIns_) {
      const auto keep = [&](std::string_view bytes) {
        snapIn->saved().record = toHexadecimal(bytes);
        return true;
      };
      // Without a stream, or if Save() gives nothing to `keep`, the record stays as it was before.
      if (auto* stream = snapIn->extension<IPersistStream>()) stream->Save(keep, clearDirty);
      saved.push_back(snapIn->saved());
    }
    return saved;
  };
  call([&] {
    // A node notes its view mode when it is hidden.
    hide();
    pending_.showsAgain = true;
  });
  try {
    // The snap-ins aren't told to count as clean before the file is written, so a failed write
    // loses no mark.
    writeConsoleFile(path, ask(false));
  } catch (const std::runtime_error& error) {
    showMessage(kConsoleTitle, QString("The console file could not be saved.\n") + error.what());
    return false;
  }
  call([&] {
    ask(true);
    path_ = path;
    textOfFile_ = platform::tryReadFile(path);
    hasOtherSnapIns_ = false;
  });
  return true;
}

}  // namespace console
