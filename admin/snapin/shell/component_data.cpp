// The console holds each data object during its call, so a node may be used throughout.
#include "admin/snapin/shell/component_data.h"

#include <QDir>
#include <QTimer>

#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/root_node.h"
#include "admin/snapin/shell/texts.h"
#include "platform/paths.h"

namespace snapin {
namespace {

// Runs `action` on the item's node, if that is a `Node`; else the answer is S_FALSE. An action
// without an answer gives S_OK.
template <typename Node = DataObject, typename Action>
HRESULT onNode(IDataObject* item, Action action) {
  return guarded([&] {
    // A cast of null gives null, so an item that isn't ours and a node of another type than `Node`
    // leave by the same S_FALSE.
    auto* node = dynamic_cast<Node*>(DataObject::getNodeFromDataObject(item));
    if (!node) return S_FALSE;
    // The branch not taken is never instantiated. That lets one template serve actions without a
    // value, whose call could not be returned as an HRESULT.
    if constexpr (std::is_void_v<decltype(action(*node))>)
      return action(*node), S_OK;
    else
      return action(*node);
  });
}

HRESULT unhandled(const char* text) {
  writeDebugOutput(text);
  return S_FALSE;
}

// Reinterprets the bits and adjusts nothing, so T must be the very type whose pointer was stored:
// a base or derived class of the same object may begin at another address. That is why nodeOf
// reads a DataObject first and casts down to ScopeNode afterwards.
template <typename T>
T* pointerIn(LPARAM parameter) {
  return reinterpret_cast<T*>(parameter);
}

}  // namespace

// ---- The component data ----

HRESULT ComponentData::Initialize(IConsole& console) {
  // Both lines stand before the guarded part, so that Destroy finds a console to detach even after
  // an initialization that failed.
  console_ = &console;
  attachConsole(console);
  return guarded([&] {
    if (!initClient()) {
      showMessage(textOf(Text::kManager), textOf(Text::kCannotInitialize), Sign::kStop);
      return E_UNEXPECTED;
    }
    std::vector<QString> icons;
    icons.reserve(size_t(Image::kCount));
    // An icon's place in the list is the value of its Image. GetDisplayInfo relies on this when it
    // hands out int(images.closed) as an index, so no image may be left out or moved here.
    for (int image = 0; image < int(Image::kCount); ++image)
      icons.push_back(iconName(Image{image}));
    console.SetImageList(std::move(icons));
    TraceStream(TraceStream::kInformation) << "Snap-In Initialized successfully";
    return S_OK;
  });
}

HRESULT ComponentData::Destroy() {
  // The root leaves the tree while this object still holds it. The timer goes before the
  // configuration node, which its callback uses, and before the reset of the configuration. The
  // console is detached last, and not at all if Initialize was never called.
  if (root_) root_->leaveTree();
  root_ = {};
  sessionTimer_.reset();
  configurationNode_ = {};
  reset();
  if (console_) detachConsole(*console_);
  return S_OK;
}

HRESULT ComponentData::CreateComponent(Ref<IComponent>& component) {
  return guarded([&] {
    // Without a kind of manager there is nothing to show: the component is null and the answer
    // S_FALSE. Otherwise the new component holds a reference to this object and so keeps it alive.
    component = getManagerKind() == ManagerKind::kNone ? nullptr : new Component(*this);
    return component ? S_OK : S_FALSE;
  });
}

// Cookie 0 stands for the root, which is null until QueryDataObject has made it. Any other cookie
// is taken for the address of a living node, so whoever can't be sure of that must ask first, as
// GetDisplayInfo does.
ScopeNode* ComponentData::nodeOf(MMC_COOKIE cookie) const {
  return cookie ? static_cast<ScopeNode*>(pointerIn<DataObject>(cookie)) : root_.get();
}

HRESULT ComponentData::QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) {
  return guarded([&] {
    // While no kind is chosen, each query gets a root of its own and root_ stays null. The lasting
    // root is thus made from settings that exist.
    if (getManagerKind() == ManagerKind::kNone) {
      item = makeRef<RootNode>(*this);
      return S_OK;
    }
    // Made once and kept until Destroy. The settings are completed first, so that the root is
    // built on the full ones.
    if (!root_) {
      completeManagerSettings();
      root_ = makeRef<RootNode>(*this);
    }
    item = nodeOf(cookie);
    return S_OK;
  });
}

HRESULT ComponentData::GetDisplayInfo(MMC_COOKIE cookie, SCOPEDATAITEM& item) {
  // Zero passes untested, since nodeOf turns it into the root. Any other cookie is checked before
  // nodeOf may follow it, so a node that is gone gives an error here instead of a stray read.
  if (cookie && !ScopeNode::isLiving(cookie)) {
    // The code of the access violation that following this cookie would be.
    TraceStream(TraceStream::kError) << "Microsoft Exception: 0xc0000005";
    return E_UNEXPECTED;
  }
  return onNode<ScopeNode>(nodeOf(cookie), [&](ScopeNode& node) {
    const Images images = node.getImages();
    item = {node.getDisplayName(), node.getKey(), int(images.closed), int(images.open)};
  });
}

HRESULT ComponentData::Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) {
  // Closing and the question for edits concern the whole manager, so both are answered before
  // `item` is looked at. Behind onNode, an item that is no scope node would get S_FALSE without
  // the edits having been considered.
  if (event == MMCN_QUERY_CLOSE)
    return guarded([&] {
      // offerToSave is also true when nothing was modified or the user answered No, so its result
      // doesn't tell of a save. Modified before and unmodified after does: with No the edits are
      // still there, and the refresh is left out.
      const bool wasModified = isModified();
      if (!offerToSave(textOf(Text::kManager))) return S_FALSE;
      // A save brings in the changes of others, and a later question may keep the window open.
      if (wasModified && !isModified()) configurationNode_->refresh();
      return S_OK;
    });
  if (event == MMCN_QUERY_MODIFIED) return guarded([&] { return isModified() ? S_OK : S_FALSE; });
  return onNode<ScopeNode>(item, [&](ScopeNode& node) {
    switch (event) {
      case MMCN_EXPAND:
        node.item_ = param;  // the root learns it here
        node.onExpand();
        return S_OK;
      // For this event `arg` is the address of a QString with the new name. It is read during the
      // call.
      case MMCN_RENAME: return node.onRename(*pointerIn<const QString>(arg));
      case MMCN_DELETE:
        // Anything but S_OK, an error included, becomes S_FALSE and leaves the tree as it is. The
        // parent drops the child only after the node itself has agreed.
        if (node.onDelete() != S_OK) return S_FALSE;
        if (node.parent_) node.parent_->deleteChild(node);
        return S_OK;
      default: return unhandled("CComponentData::Notify: unhandled event ");
    }
  });
}

HRESULT ComponentData::AddMenuItems(IDataObject* item, IContextMenuCallback& menu) {
  return onNode(item, [&](DataObject& node) { node.addMenuItems(menu); });
}

HRESULT ComponentData::Command(int command, IDataObject* item) {
  // The number is the one that addMenuItem put into the menu as int(command), so the cast brings
  // back the same CommandId. What to do with it is left to the node.
  return onNode(item, [&](DataObject& node) { return node.onMenuCommand(CommandId{command}); });
}

HRESULT ComponentData::QueryPagesFor(IDataObject* item) {
  return onNode(item, [](DataObject& node) { return node.queryPagesFor(); });
}

HRESULT ComponentData::CreatePropertyPages(IPropertySheetCallback& sheet, IDataObject* item) {
  return onNode(item, [&](DataObject& node) { node.createPropertyPages(sheet); });
}

HRESULT ComponentData::Save(const std::function<bool(std::string_view)>& write, bool clearDirty) {
  // The record goes out in one piece. If that fails, the dirty flag stays, so the settings still
  // count as unsaved; it also stays when the caller asks for that by `clearDirty`.
  if (!write(recordBytes())) return E_FAIL;
  if (clearDirty) isDirty_ = false;
  return S_OK;
}

QString ComponentData::GetSnapinDescription() { return "Lumenforge SDK Manager"; }
QString ComponentData::GetProvider() { return textOf(Text::kProvider); }
QString ComponentData::GetSnapinVersion() { return kSnapInVersion; }

QString ComponentData::GetHelpTopic() { return fromUtf8(ModuleEnvironment::get().helpFilePath); }

// "remote" takes host:port, any other option a file; of these "local" makes a local manager and
// the rest an offline one. The kind is set last in both branches, so a refused value leaves it as
// it was. `isSecure` matters for a remote manager alone.
HRESULT ComponentData::Configure(std::string_view option, const std::string& value, bool isSecure) {
  const QString text = fromUtf8(value);
  if (option != "remote") {
    // A relative path is resolved now, against the current directory, and stays right if that
    // changes later. In /home/a the value "../b.ini" becomes "/home/b.ini". An empty value would
    // become the directory itself, hence the test for it below.
    const std::string file = QDir::cleanPath(QDir().absoluteFilePath(text)).toStdString();
    if (value.empty() || !platform::isFile(file) || !setConfigFile(file)) return E_INVALIDARG;
    setManagerKind(option == "local" ? ManagerKind::kLocal : ManagerKind::kOffline);
    return S_OK;
  }
  // The last colon counts, since an IPv6 host has some of its own.
  const QString host = text.section(':', 0, -2).remove('[').remove(']');
  // "[::1]:7000" gives the host "::1" and the port 7000. A text without a colon has no host part,
  // and a port such as "70000" or "x" doesn't fit 16 bits or isn't a number and gives 0; both are
  // refused below.
  const uint16_t port = text.section(':', -1).toUShort();
  if (host.isEmpty() || port == 0 || !setHost(host.toStdString())) return E_INVALIDARG;
  // Written anew from the number, so "0700" is stored as "700" and later comparisons of ports as
  // text hold.
  setPort(std::to_string(port));
  setSecure(isSecure);
  setManagerKind(ManagerKind::kRemote);
  return S_OK;
}

// ---- The component ----

HRESULT Component::Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) {
  if (event == MMCN_SHOW && !DataObject::getNodeFromDataObject(item))
    return unhandled("CCvxComponent::Notify: unhandled event ");
  if (event == MMCN_SHOW)
    return onNode<ScopeNode>(item, [&](ScopeNode& node) {
      // Set before show(), because rowOf finds no rows without it and the console may ask for them
      // while the pane is being filled. A zero `arg` means that the node is being hidden.
      shownNode_ = arg ? &node : nullptr;
      arg ? node.show() : node.hide();
    });
  if (event == MMCN_DELETE)
    return onNode<ResultRow>(item, [](ResultRow& row) {
      // This handles rows of the result pane; a scope node gets S_FALSE here and is deleted
      // through ComponentData::Notify. The row leaves its parent's list only after its own
      // onDelete has agreed.
      if (row.onDelete() != S_OK) return S_FALSE;
      row.onViewChange(Hint::kRemoved, nullptr);
      return S_OK;
    });
  return onNode(item, [&](DataObject& node) {
    switch (event) {
      case MMCN_SELECT:
        // A zero `arg` is a deselection, which needs no work but still counts as handled.
        if (arg) node.onSelect(data_->console().QueryConsoleVerb());
        return S_OK;
      case MMCN_DBLCLICK: return node.onDoubleClick();
      case MMCN_REFRESH: return node.onRefresh();
      case MMCN_QUERY_PASTE:
      case MMCN_PASTE:
        // `arg` is the data object being pasted, so it has to pass through onNode as well: one
        // from elsewhere has no node and gives S_FALSE, both for the question and for the paste.
        return onNode(pointerIn<IDataObject>(arg), [&](DataObject& copied) {
          return event == MMCN_PASTE ? node.onPaste(copied) : node.onQueryPaste(copied);
        });
      case MMCN_VIEW_CHANGE:
        // The reverse of DataInterface::updateAllViews: the row travels in `arg` and may be null,
        // the hint in `param`.
        node.onViewChange(Hint(param), pointerIn<DataObject>(arg));
        return S_OK;
      default: return unhandled("CComponent::Notify: unhandled event ");
    }
  });
}

Ref<DataObject> Component::rowOf(MMC_COOKIE cookie) const {
  if (!shownNode_) return {};
  // In a virtual list the cookie isn't an address, and the node itself must say which row it
  // means. The cast below is right only for the other lists.
  if (shownNode_->isVirtualList_) return shownNode_->virtualRow(cookie);
  return pointerIn<DataObject>(cookie);
}

HRESULT Component::QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) {
  return guarded([&] {
    // The assignment is meant: it fills the answer and tests it in one step. On failure `item` is
    // left null.
    if ((item = rowOf(cookie))) return S_OK;
    writeDebugOutput("Failure retrieving dataobject from the cookie");
    return E_UNEXPECTED;
  });
}

HRESULT Component::GetDisplayInfo(RESULTDATAITEM& item) {
  return guarded([&] {
    const Ref<DataObject> row = item.isScopeItem ? data_->nodeOf(item.cookie) : rowOf(item.cookie);
    if (!row) return E_UNEXPECTED;
    item.text = row->getColumnText(item.column);
    // Only the first column carries an icon. For the others `item.image` keeps what the caller had
    // in it.
    if (item.column == 0) item.image = int(row->getImages().closed);
    return S_OK;
  });
}

HRESULT Component::Compare(MMC_COOKIE first, MMC_COOKIE second, int column, int& order) {
  // Without two rows there is no order: S_FALSE, and `order` is untouched.
  if (!first || !second) return S_FALSE;
  return guarded([&] {
    return pointerIn<DataObject>(first)->compareResultItem(*pointerIn<DataObject>(second), column,
                                                           order);
  });
}

HRESULT Component::GetResultViewType(IDataObject* item, ResultView& view) {
  return onNode<ScopeNode>(item, [&](ScopeNode& node) { view = node.getResultViewType(); });
}

HRESULT Component::GetTaskpad(IDataObject* item, Taskpad& taskpad) {
  return onNode<ScopeNode>(item, [&](ScopeNode& node) { taskpad = node.getTaskpad(); });
}

HRESULT Component::SetControlbar(IToolbar& toolbar, IDataObject*) {
  using enum CommandId;
  return guarded([&] {
    std::vector<Task> buttons = {
        {"Save", textOf(Text::kSaveConfigurationStatus), "document-save", int(kSave), "Ctrl+S"},
        {"Reload", textOf(Text::kReloadStatus), "document-revert", int(kReload)},
        {"Add Service", textOf(Text::kAddServiceStatus), "list-add", int(kAddService)}};
    if (data_->getManagerKind() != ManagerKind::kOffline)
      buttons.push_back(
          {"Start/Stop", textOf(Text::kStartStopStatus), "system-run", int(kStartStopServices)});
    toolbar.AddButtons(std::move(buttons));
    // The states are set after the buttons have been added, since they refer to them by their
    // command numbers.
    toolbar.SetButtonState(int(kSave), data_->isConnected());
    for (const CommandId command : {kAddService, kStartStopServices})
      toolbar.SetButtonState(int(command), data_->canManageServices());
    // Each rebuilding of the toolbar is also an occasion to notice a lost or renewed session. The
    // refresh runs from a timer, so it doesn't begin inside this call.
    data_->followSession();
    return S_OK;
  });
}

}  // namespace snapin
