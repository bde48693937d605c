// All that the console and a snap-in know of each other. The console shows a tree of scope items
// and, for the selected one, a result pane; it knows no node. A snap-in names each item by a cookie
// and hands out a data object for it, with which the console sends the user's actions back.
//
// A snap-in's objects are counted, always through Ref. The console's own interfaces are borrowed:
// they live from Initialize to Destroy. Everything happens on the window's thread, and there is one
// view. A snap-in may change the tree at any moment; the console brings the selection, the open
// branches and the result pane up to date when its outermost call to the snap-in has returned.
#pragma once

#include <QString>
#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "widgets/message_box.h"

class QDialog;
class QWidget;
class QWizardPage;
namespace widgets {
class PropertyPage;
}

namespace console {

// ---- Results, identifiers and counted objects ----

enum HRESULT : uint32_t {
  S_OK = 0,
  S_FALSE = 1,  // no, or not handled
  E_NOINTERFACE = 0x80004002,
  E_POINTER = 0x80004003,
  E_FAIL = 0x80004005,
  E_UNEXPECTED = 0x8000FFFF,
  E_OUTOFMEMORY = 0x8007000E,
  E_INVALIDARG = 0x80070057,
  CLASS_E_CLASSNOTAVAILABLE = 0x80040111,
};
constexpr bool failed(HRESULT result) { return result > S_FALSE; }

struct GUID {
  uint32_t first;
  uint16_t second, third;
  std::array<uint8_t, 8> rest;
  bool operator==(const GUID&) const = default;
};
inline constexpr GUID IID_IClassFactory{1, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

// An object ends with its last Ref. Ask for another of its interfaces with dynamic_cast.
class IUnknown {
 public:
  IUnknown(const IUnknown&) = delete;

 protected:
  IUnknown() = default;
  virtual ~IUnknown() = default;

 private:
  template <typename T>
  friend class Ref;
  void AddRef() { ++count_; }
  void Release() {
    if (--count_ == 0) delete this;
  }
  int count_ = 0;
};

// Holds one count. Any plain pointer to a living object may be made a Ref, but not `this` in a
// constructor: nobody holds the object yet, so it would end with that Ref.
template <typename T>
class Ref {
 public:
  Ref(T* object = nullptr) : object_(object) {
    if (object_) object_->AddRef();
  }
  Ref(const Ref& other) : Ref(other.object_) {}
  template <std::derived_from<T> Derived>
  Ref(const Ref<Derived>& other) : Ref(other.get()) {}
  Ref& operator=(Ref other) {
    std::swap(object_, other.object_);
    return *this;
  }
  [[gnu::noinline]] ~Ref() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const Ref&) const = default;

 private:
  T* object_;
};

template <typename T, typename... Arguments>
Ref<T> makeRef(Arguments&&... arguments) {
  return new T(std::forward<Arguments>(arguments)...);
}

struct IDataObject : virtual IUnknown {
  // The item in one of the clipboard formats. An unknown format leaves `bytes` alone.
  virtual HRESULT GetDataHere(std::string_view format, std::string& bytes) = 0;
};

// ---- Items ----

using LPARAM = intptr_t;
using MMC_COOKIE = intptr_t;  // 0 is a snap-in's root; in a virtual list it is the row's index
using HSCOPEITEM = int64_t;   // 0 is none; a number is never used twice

enum DATA_OBJECT_TYPES { CCT_SCOPE = 0x8000, CCT_RESULT };
enum ViewMode : int32_t { MMCLV_VIEWSTYLE_ICON, MMCLV_VIEWSTYLE_REPORT };

struct SCOPEDATAITEM {
  QString name;
  // Tells the item from its siblings. One that is deleted and inserted again with the same key
  // stays selected and open.
  QString key;
  int image = 0;
  int openImage = 0;
};

struct RESULTDATAITEM {
  MMC_COOKIE cookie;
  bool isScopeItem;
  int column;
  QString text = {};  // the answer
  int image = 0;
};

struct Column {
  QString title;
  int width;  // in pixels
};

// ---- Verbs, menus and taskpads ----

enum MMC_CONSOLE_VERB {
  MMC_VERB_OPEN = 0x8000,
  MMC_VERB_COPY,
  MMC_VERB_PASTE,
  MMC_VERB_DELETE,
  MMC_VERB_PROPERTIES,
  MMC_VERB_RENAME,
  MMC_VERB_REFRESH,
};

// The places of a menu: its top, and the submenus New, All Tasks and View. Any other number is the
// command of a submenu that was added before.
enum InsertionPoint : int {
  CCM_INSERTIONPOINTID_PRIMARY_TOP = -1,
  CCM_INSERTIONPOINTID_PRIMARY_NEW = -2,
  CCM_INSERTIONPOINTID_PRIMARY_TASK = -3,
  CCM_INSERTIONPOINTID_PRIMARY_VIEW = -4,
};

enum MenuFlag : unsigned {
  MF_GRAYED = 0x1,
  MF_CHECKED = 0x8,
  MF_POPUP = 0x10,
  MF_SEPARATOR = 0x800,
};

struct CONTEXTMENUITEM {
  QString name;  // "&" marks its key; write "&&" for the character
  QString statusText;
  int command;
  int insertionPoint;
  unsigned flags = 0;
};

// A task of a taskpad, or a button of the toolbar.
struct Task {
  QString text;
  QString help;
  QString icon;  // its freedesktop.org name
  int command;
  QString key = {};  // of a button: "Ctrl+S"
};

struct Taskpad {
  QString title;
  QString description;
  std::vector<Task> tasks;
};

// ---- What the console offers ----

// The verbs of the selected item. At each selection all are off.
struct IConsoleVerb {
  virtual void SetVerbState(MMC_CONSOLE_VERB verb, bool isEnabled) = 0;
  // What a double click and Enter do.
  virtual void SetDefaultVerb(MMC_CONSOLE_VERB verb) = 0;
};

struct IContextMenuCallback {
  // Separators that part nothing are left out.
  virtual void AddItem(const CONTEXTMENUITEM& item) = 0;
};

// Takes the pages over.
struct IPropertySheetCallback {
  virtual void AddPage(const QString& title, widgets::PropertyPage* page) = 0;
  // For a snap-in that is being added.
  virtual void AddWizardPage(QWizardPage* page) = 0;
  // Without this it is the item's name and "Properties".
  virtual void SetTitle(const QString& title) = 0;
};

struct IToolbar {
  virtual void AddButtons(std::vector<Task> buttons) = 0;
  virtual void SetButtonState(int command, bool isEnabled) = 0;
};

struct IConsoleNameSpace {
  // As the last child. 0 when the parent doesn't exist.
  virtual HSCOPEITEM InsertItem(HSCOPEITEM parent, MMC_COOKIE cookie) = 0;
  // With all below it. The console is done with their cookies when this returns.
  virtual void DeleteItem(HSCOPEITEM item) = 0;
  // Its name, images or row have changed.
  virtual void SetItem(HSCOPEITEM item) = 0;
  // Whether it has been sent MMCN_EXPAND, and sending that unless it has.
  virtual bool IsExpanded(HSCOPEITEM item) = 0;
  virtual void Expand(HSCOPEITEM item) = 0;
};

// The result pane, for the snap-in whose item is shown. It lists the item's children, then the
// rows. MMCN_SHOW finds it empty.
struct IResultData {
  virtual void SetColumns(std::vector<Column> columns) = 0;
  virtual void InsertItem(MMC_COOKIE cookie) = 0;
  virtual void DeleteItem(MMC_COOKIE cookie) = 0;
  virtual void DeleteAllRsltItems() = 0;
  // The texts of some rows have changed.
  virtual void UpdateItems() = 0;
  // Makes it a virtual list: rows are asked for by index, as they come into sight, and not sorted.
  // The first `added` are new since it was last filled, and moved the others down.
  virtual void SetItemCount(int count, int added) = 0;
  // Selects a row and scrolls to it.
  virtual void SelectItem(MMC_COOKIE cookie) = 0;
  // While it asks for texts to paint them, nothing may wait.
  virtual bool IsPainting() = 0;
  virtual void SetDescBarText(const QString& text) = 0;
  virtual void SetViewMode(ViewMode mode) = 0;
  virtual ViewMode GetViewMode() = 0;
};

struct IConsole {
  virtual IConsoleNameSpace& QueryNameSpace() = 0;
  virtual IResultData& QueryResultData() = 0;
  virtual IConsoleVerb& QueryConsoleVerb() = 0;
  // Image numbers index these freedesktop.org names.
  virtual void SetImageList(std::vector<QString> iconNames) = 0;

  // Sends MMCN_VIEW_CHANGE to the component, at once.
  virtual void UpdateAllViews(IDataObject* item, LPARAM data, LPARAM hint) = 0;
  // These take effect when the console's call has returned. Selecting the selected item shows it
  // anew, with the same selection, widths and scroll position.
  virtual void SelectScopeItem(HSCOPEITEM item) = 0;
  virtual void BeginRename() = 0;
  // Shows at once what the call has changed so far, for a message that is about to come.
  virtual void ShowChanges() = 0;
  // "Loading|%40" also shows a progress bar at 40 percent.
  virtual void SetStatusText(const QString& text) = 0;

  // Null when the console only prints. Messages then go to standard error, a question gets the
  // answer of Escape, and every dialog counts as cancelled.
  virtual QWidget* GetMainWindow() = 0;
  virtual widgets::Answer MessageBox(const QString& text, const QString& caption,
                                     widgets::Sign sign, widgets::Buttons buttons,
                                     widgets::Answer preferred) = 0;
  // These are modal, and true when accepted. The wizard takes its pages over.
  virtual bool RunDialog(QDialog& dialog) = 0;
  virtual bool RunWizard(const QString& title, std::vector<QWizardPage*> pages) = 0;
  // Does `work`, which must touch no widget, while the window is painted but takes no input.
  virtual void RunInBackground(const std::function<void()>& work) = 0;
  // A dialog, a menu, an edit in place or a call is open: no time for a timer's work.
  virtual bool IsBusy() = 0;
};

// ---- What a snap-in offers ----

// With the meaning of `arg` and `param`. The first five go to the component data.
enum MMC_NOTIFY_TYPE {
  MMCN_EXPAND,          // -, its HSCOPEITEM. Once for an item, before its children are first needed
  MMCN_RENAME,          // the new name, a const QString*. S_OK accepts it
  MMCN_DELETE,          // also to the component, for a row
  MMCN_QUERY_CLOSE,     // the snap-in is about to go. S_FALSE keeps it
  MMCN_QUERY_MODIFIED,  // S_OK while it has unsaved work of its own
  MMCN_SHOW,            // whether it is shown or hidden
  MMCN_SELECT,          // whether it is selected or deselected, whether it is the shown item
  MMCN_DBLCLICK,        // S_FALSE runs the default verb
  MMCN_REFRESH,
  MMCN_QUERY_PASTE,  // the copied item, an IDataObject*
  MMCN_PASTE,        // the same
  MMCN_VIEW_CHANGE,  // data, hint
};

// What the result pane is for an item: the list, unless it is one of these.
struct ResultView {
  bool isTaskpad = false;
  QString page = {};  // an HTML page: "res://" and a Qt resource, or the path of a file
};

// The snap-in's side of the result pane.
struct IComponent : virtual IUnknown {
  virtual HRESULT Initialize(IConsole& console) = 0;
  virtual HRESULT Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) = 0;
  // Of a row.
  virtual HRESULT QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) = 0;
  virtual HRESULT GetResultViewType(IDataObject* item, ResultView& view) = 0;
  // Called while the pane is painted.
  virtual HRESULT GetDisplayInfo(RESULTDATAITEM& item) = 0;
};

struct IComponentData : virtual IUnknown {
  virtual HRESULT Initialize(IConsole& console) = 0;
  // S_FALSE, and none, while the snap-in is not configured.
  virtual HRESULT CreateComponent(Ref<IComponent>& component) = 0;
  virtual HRESULT Notify(IDataObject* item, MMC_NOTIFY_TYPE event, LPARAM arg, LPARAM param) = 0;
  virtual HRESULT Destroy() = 0;
  // Of a scope item.
  virtual HRESULT QueryDataObject(MMC_COOKIE cookie, Ref<IDataObject>& item) = 0;
  virtual HRESULT GetDisplayInfo(MMC_COOKIE cookie, SCOPEDATAITEM& item) = 0;
};

// The component data has these, for scope items and rows alike.

struct IExtendContextMenu : virtual IUnknown {
  virtual HRESULT AddMenuItems(IDataObject* item, IContextMenuCallback& menu) = 0;
  // Also of a task and of a button.
  virtual HRESULT Command(int command, IDataObject* item) = 0;
};

struct IExtendPropertySheet : virtual IUnknown {
  virtual HRESULT QueryPagesFor(IDataObject* item) = 0;
  virtual HRESULT CreatePropertyPages(IPropertySheetCallback& sheet, IDataObject* item) = 0;
};

struct IPersistStream : virtual IUnknown {
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT Load(std::string_view bytes) = 0;
  // `write` says whether the bytes are safe; only then does `clearDirty` count.
  virtual HRESULT Save(const std::function<bool(std::string_view bytes)>& write,
                       bool clearDirty) = 0;
};

struct ISnapinAbout : virtual IUnknown {
  virtual QString GetSnapinDescription() = 0;
  virtual QString GetProvider() = 0;
  virtual QString GetSnapinVersion() = 0;
  virtual QString GetSnapinImage() = 0;  // an icon's name
};

struct ISnapinHelp : virtual IUnknown {
  // The path of an HTML file.
  virtual QString GetHelpTopic() = 0;
};

// In place of the wizard, for the console's command line. `option` is "offline", "local" or
// "remote". E_INVALIDARG when the snap-in can't make sense of them.
struct ISnapinArguments : virtual IUnknown {
  virtual HRESULT Configure(std::string_view option, const std::string& value, bool isSecure) = 0;
};

// The component has these.

struct IExtendControlbar : virtual IUnknown {
  // Whenever an item of the snap-in is shown or has done something. The toolbar is empty.
  virtual HRESULT SetControlbar(IToolbar& toolbar, IDataObject* shownItem) = 0;
};

struct IExtendTaskPad : virtual IUnknown {
  virtual HRESULT GetTaskpad(IDataObject* item, Taskpad& taskpad) = 0;
};

struct IResultDataCompare : virtual IUnknown {
  // Two rows, or two scope items. With S_FALSE the console compares their texts.
  virtual HRESULT Compare(MMC_COOKIE first, MMC_COOKIE second, int column, int& order) = 0;
};

// ---- A snap-in's library ----

struct IClassFactory : virtual IUnknown {
  virtual HRESULT CreateInstance(Ref<IComponentData>& instance) = 0;
};

// The types of its four exports. The factory belongs to the library.
using GetClassObject = HRESULT(const GUID& classId, const GUID& interfaceId, void** factory);
using ModuleRequest = HRESULT();  // DllCanUnloadNow, DllRegisterServer, DllUnregisterServer

}  // namespace console
