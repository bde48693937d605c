// Every item that the snap-in shows is one counted object: the console's data object for it, and
// the node that carries its behaviour. Its cookie is its address. This file has the base of all of
// them, with a default for each thing that the console may ask, and the base of result rows.
//
// The console holds an item during each of its calls, so an item may remove itself from the tree.
// A sheet holds its item likewise. Make items with makeRef.
#pragma once

#include "admin/console/interfaces.h"
#include "admin/snapin/shell/numbers.h"

namespace snapin {

using namespace console;

class ScopeNode;

inline constexpr GUID CLSID_CvxComponentData{
    0x7B1E5C52, 0x3A94, 0x4D6F, {0x9C, 0x08, 0x5E, 0x2F, 0x41, 0xA7, 0xD3, 0x60}};
inline constexpr std::string_view kClassText = "{7B1E5C52-3A94-4D6F-9C08-5E2F41A7D360}";

class DataObject : public IDataObject {
 public:
  const QString& getDisplayName() const { return displayName_; }
  // The console sees it after updateScopeItem, or `refresh`.
  void setDisplayName(QString name) { displayName_ = std::move(name); }
  MMC_COOKIE cookie() { return reinterpret_cast<MMC_COOKIE>(this); }
  // Null for null, and for the item of another snap-in.
  static DataObject* getNodeFromDataObject(IDataObject* item);

  HRESULT GetDataHere(std::string_view format, std::string& bytes) override;

  // ---- Its row in a result pane. These are called while it is painted: open no dialog. ----

  virtual QString getTypeText() { return {}; }
  // By default the name, then the type.
  virtual QString getColumnText(int column);
  virtual Images getImages() { return {Image::kFolder, Image::kOpenFolder}; }
  // S_FALSE leaves the order to the console.
  virtual HRESULT compareResultItem(DataObject& /*other*/, int /*column*/, int& /*order*/) {
    return S_FALSE;
  }

  // ---- What the user does with it ----

  // It has become the item that verbs and menus are for: enable its verbs. This is repeated after
  // every command, so it should be cheap.
  virtual void onSelect(IConsoleVerb&) {}
  virtual void addMenuItems(IContextMenuCallback&) {}
  // Of a menu item, a task or a button. S_FALSE when it isn't this item's.
  virtual HRESULT onMenuCommand(CommandId) { return S_FALSE; }
  // Asked only when the verb Properties is enabled; S_FALSE shows no sheet.
  virtual HRESULT queryPagesFor() { return S_OK; }
  virtual void createPropertyPages(IPropertySheetCallback&) {}
  // S_FALSE runs the default verb.
  virtual HRESULT onDoubleClick() { return S_FALSE; }
  virtual HRESULT onRefresh() { return S_OK; }
  // S_OK when it took the name, and has set its display name.
  virtual HRESULT onRename(const QString& /*name*/) { return S_FALSE; }
  // S_OK when what it stands for is gone. It is then taken out of the tree or the pane, unless it
  // has done that itself.
  virtual HRESULT onDelete() { return S_FALSE; }
  virtual HRESULT onQueryPaste(DataObject& /*copied*/) { return S_FALSE; }
  virtual HRESULT onPaste(DataObject& /*copied*/) { return S_FALSE; }
  virtual void onViewChange(Hint, DataObject* /*row*/) {}

 protected:
  explicit DataObject(QString name) : displayName_(std::move(name)) {}

 private:
  QString displayName_;
};

// A row with a name, an image and two further columns. Its menu, its commands and refresh are its
// parent's.
class ResultRow : public DataObject {
 public:
  explicit ResultRow(QString name = {}, Image image = Image::kFolder, QString first = {},
                     QString second = {});

  // The node whose pane shows it; null while none does.
  ScopeNode* getParentNode() const { return parent_; }

  QString getTypeText() override { return firstColumn_; }
  QString getColumnText(int column) override;
  Images getImages() override { return {image_}; }
  // By compareResultTexts, on the first three columns.
  HRESULT compareResultItem(DataObject& other, int column, int& order) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  HRESULT onRefresh() override;
  void onViewChange(Hint hint, DataObject* row) override;

 protected:
  Image image_;
  QString firstColumn_;
  QString secondColumn_;

 private:
  friend ScopeNode;
  ScopeNode* parent_ = nullptr;
};

// -1, 0 or 1. Numbers come first, by value, then dotted addresses, then the rest by code units:
// 9, 10, 10.0.0.2, 10.0.0.10, Zoo, abc.
int compareResultTexts(const QString& first, const QString& second);

// `name` may hold text from outside only if it went through menuText.
void addMenuItem(IContextMenuCallback& menu, int insertionPoint, CommandId command,
                 const QString& name, const QString& statusText, unsigned flags = 0);
void addMenuSeparator(IContextMenuCallback& menu,
                      int insertionPoint = CCM_INSERTIONPOINTID_PRIMARY_TOP);
// The text with each "&" doubled.
QString menuText(QString text);
constexpr unsigned greyedUnless(bool isEnabled) { return isEnabled ? 0U : MF_GRAYED; }
constexpr unsigned checkedIf(bool isChecked) { return isChecked ? MF_CHECKED : 0U; }

}  // namespace snapin
