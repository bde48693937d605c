// The right pane: a description bar, and below it the list of an item's children and rows, as icons
// or with details, or else a taskpad or an HTML page.
//
// A cookie may die the moment the pane is told to delete it. So any change empties the list at
// once, and it is built again when it is next needed, with the selection and scroll position it
// had.
#pragma once

#include <QWidget>
#include <map>

#include "admin/console/interfaces.h"

class QAbstractItemModel;
class QAbstractItemView;
class QLabel;
class QListView;
class QScrollArea;
class QStackedWidget;
class QTableView;
class QTextBrowser;

namespace console {

class ScopeItem;

class ResultPane : public QWidget, public IResultData {
 public:
  struct Row {
    MMC_COOKIE cookie;
    HSCOPEITEM scopeItem = 0;  // if it is one
  };

  ResultPane();

  // Empties the pane for an item, which must live until the next call, or for none. Unless it is
  // the same as before, the selection and the scroll position are forgotten.
  void begin(const ScopeItem* item, bool isSameAsBefore);
  void showList();
  void showTaskpad(const Taskpad& taskpad);
  void showPage(const QString& address);
  // The item's children, or its name, have changed.
  void invalidate();
  // Builds the list if it has changed.
  void bringUpToDate();

  void SetColumns(std::vector<Column> columns) override;
  void InsertItem(MMC_COOKIE cookie) override;
  void DeleteItem(MMC_COOKIE cookie) override;
  void DeleteAllRsltItems() override;
  void UpdateItems() override;
  void SetItemCount(int count, int added) override;
  void SelectItem(MMC_COOKIE cookie) override;
  bool IsPainting() override;
  void SetDescBarText(const QString& text) override;
  void SetViewMode(ViewMode mode) override;
  ViewMode GetViewMode() override { return mode_; }

  // Whether the list is in front, and could be shown as icons.
  bool hasViewModes() const;
  // The list's rows and columns, also while something else is in front.
  QAbstractItemModel& table();
  // The one of the two views that shows it.
  QAbstractItemView& view() const;
  std::optional<Row> selectedRow();

  // What the user has done.
  std::function<void()> onRowSelected;
  std::function<void()> onRowActivated;
  std::function<void(int command)> onTask;
  std::function<void(const QPoint& onScreen)> onContextMenu;

 private:
  class Model;
  // What the user has made of one set of columns.
  struct Arrangement {
    std::map<int, int> widths;
    int sortColumn = -1;
    Qt::SortOrder order = Qt::AscendingOrder;
  };
  struct Place {
    int row = -1;  // the selected one
    QString text;
    QPoint scroll;
  };

  void setUpView(QAbstractItemView& view, const QString& name);
  void attachView();
  void noteSelection();
  void sortRows(std::vector<Row>& rows);
  void arrangeColumns();
  void restorePlace();
  void updateDescription();
  Arrangement& arrangement();
  void selectOnTab(Qt::FocusReason reason);
  bool eventFilter(QObject* watched, QEvent* event) override;

  const ScopeItem* item_ = nullptr;
  std::vector<Column> columns_;
  std::vector<MMC_COOKIE> cookies_;
  std::optional<int> virtualCount_;
  ViewMode mode_ = MMCLV_VIEWSTYLE_REPORT;
  QString description_;
  bool isStale_ = false;
  bool isBuilding_ = false;
  Place place_;
  std::map<QString, Arrangement> arrangements_;

  Model* model_;
  QLabel* title_;
  QLabel* descriptionBar_;
  QStackedWidget* stack_;
  QTableView* details_;
  QListView* icons_;
  QScrollArea* taskpad_;
  QTextBrowser* page_ = nullptr;
};

// An HTML page from a "res://" address or a file.
void loadPage(QTextBrowser& browser, const QString& address);

}  // namespace console
