// A page writes only what differs from the working copy, so applying it twice does no harm.
#include "admin/snapin/nodes/service_pages.h"

#include <QFormLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QShortcut>
#include <QTreeWidget>

#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/value_editor.h"
#include "svclayer/config/mechanisms.h"
#include "widgets/forms.h"
#include "widgets/icons.h"

namespace snapin {
namespace {

// ---- General ----

QString serviceTypeText(const BREM_Attr* type) {
  // Several numbers share the plain text "Service". A number that isn't listed gives an empty
  // text: 5 is "Sybase Service", 7 is "". A service without a type is shown as not available
  // instead.
  static const std::map<int32_t, const char*> texts = {
      {0, "Agent Service"},      {1, "ODBC Socket Service"},
      {2, "Oracle Service"},     {3, "RDX Service"},
      {4, "Quillmere Service"},  {5, "Sybase Service"},
      {8, "SQL Server Service"}, {9, "JDBC Socket Service"},
      {10, "Service"},           {11, "Service"},
      {12, "Service"},           {13, "Service"}};
  if (!type) return textOf(Text::kNotAvailable);
  const auto found = texts.find(BREM_Attr_GetInteger(type));
  return found == texts.end() ? "" : found->second;
}

// ---- Advanced ----

struct Setting {
  const char* label;
  // The object name of the field, by which apply finds it again, so it must be unique on the page.
  const char* name;
  uint32_t id;
  // Decides whether the text is parsed as a 32-bit integer or stored as a string after a check of
  // its length.
  bool isNumber;
};
// The fields appear, and are stored, in this order. The page is built and applied from this table
// alone, so a further setting needs only a row here.
constexpr Setting kSettings[] = {
    {"&Min Threads:", "min threads", kBREM_ATTRIB_BREMSERVICE_MINTHREADS, true},
    {"Ma&x Threads:", "max threads", kBREM_ATTRIB_BREMSERVICE_MAXTHREADS, true},
    {"&Executable Path:", "executable path", kBREM_ATTRIB_BREMSERVICE_EXECPATH, false},
    {"Message &File:", "message file", kBREM_ATTRIB_BREMSERVICE_MESSAGEFILE, false}};

// One field for each row of kSettings, filled from the working copy. An empty field stands for an
// attribute that isn't there.
class ServiceAdvancedPage : public NodePage {
 public:
  ServiceAdvancedPage(DataObject& node, ServiceNode& service)
      : NodePage(&node), service_(&service) {
    auto* form = new QFormLayout(this);
    for (const Setting& setting : kSettings) {
      QLineEdit* edit =
          widgets::addEdit(*form, setting.label, setting.name, storedText(setting), INT16_MAX);
      if (setting.isNumber) limitEditText(*edit, INT32_MIN, INT32_MAX);
    }
    form->addRow(widgets::plainLabel(
        "An empty field means the default. Changes take effect when they have been saved and the "
        "Service is started again."));
    // Called when the fields exist and have been filled.
    watchFields();
  }

  bool apply() override {
    for (const Setting& setting : kSettings) {
      auto* edit = findChild<QLineEdit*>(setting.name);
      const QString text = edit->text().trimmed();
      // Unchanged fields are skipped, and the first refusal ends the loop with the cursor in its
      // field. Fields above it have been stored by then: if Max Threads is refused, a new Min
      // Threads is already in the working copy and counts as unchanged the next time.
      if (text == storedText(setting) || store(setting, text)) continue;
      edit->setFocus();
      return false;
    }
    service_->showChangedSettings();
    return true;
  }

 private:
  QString storedText(const Setting& setting) const {
    // Looked up anew on each call, so that it gives the new value right after a store.
    return attrValueToString(service_->instance().getCurrentAttributes().find(setting.id));
  }

  bool store(const Setting& setting, const QString& text) {
    InstanceInterface& instance = service_->instance();
    // Clearing a field removes the attribute instead of storing an empty value. Only a field that
    // had a value gets here, since apply skips one that was empty before.
    if (text.isEmpty())
      return instance.deleteAttribute(setting.id, 0) || instance.reportRefusal(setting.id);
    AttributeList value;
    if (!setting.isNumber) {
      // Without a definition there is no length to check against, and the instance alone decides.
      const BRADMCLT_AttrInfo* definition = instance.data().getAttributeDefinition(setting.id);
      if (definition && !checkLength(*definition, text)) return false;
      value.add(setting.id, text.toStdString());
    } else if (const std::optional<int32_t> number = parseInteger(text)) {
      value.add(setting.id, *number);
    } else {
      // This message takes the place of reportRefusal, since the instance was never asked.
      // Returning false leaves the page open on the field.
      showMessage("Advanced", textOf(Text::kOutOfRange, {INT32_MIN, INT32_MAX}), Sign::kStop);
      return false;
    }
    return instance.setAttributes(value) || instance.reportRefusal(setting.id);
  }

  Ref<ServiceNode> service_;
};

// ---- Security ----

struct Audience {
  // The attributes that hold the methods, the single accounts and the groups. An account's
  // attribute is also what tells a user from a group in the table.
  uint32_t methods, users, groups;
  const char* label;
  const char* browserTitle;
  Image image;
  // Shown beneath the methods whenever there is no warning about the ticked ones.
  const char* withoutMethods;
  const char* withoutAccounts;
};
// For the agent, whose clients are administrators. showNotice tells the two audiences apart by
// address, so they must be passed by reference and not copied.
constexpr Audience kAdministrators{
    kBREM_ATTRIB_BREMSERVICE_ADMINAUTHMETHODS,
    kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORACL,
    kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORGROUPACL,
    "Administrators:",
    "Add Administrators",
    Image::kAdministrationSession,
    "With no method ticked, only integrated_os is offered: nobody can administer from another "
    "machine.",
    "With an empty list, only root and the account that the Agent runs as may administer. These "
    "two always may."};
constexpr Audience kUsers{
    kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS,
    kBREM_ATTRIB_BREMSERVICE_USERACL,
    kBREM_ATTRIB_BREMSERVICE_USERGROUPACL,
    "&Users:",
    "Add Users",
    Image::kClientSession,
    "With no method ticked, only Anonymous is offered: applications on this machine need no logon.",
    "With an empty list, every application on this machine is admitted; over the network, only "
    "root and the account that the Service runs as."};

// Edits who may log on to a service and how. The widgets hold the wanted state, and apply brings
// the working copy into line with it, value by value, so that values which stay aren't written
// again.
class ServiceSecurityPage : public NodePage {
 public:
  ServiceSecurityPage(DataObject& node, ServiceNode& service)
      : NodePage(&node),
        service_(&service),
        instance_(service.instance()),
        audience_(admin::isAgent(instance_.getCurrentAttributes()) ? kAdministrators : kUsers) {
    auto* form = new QFormLayout(this);
    addMethods(*form);
    addAccounts(*form);
    watchFields();
  }

  bool apply() override {
    // An untouched page writes nothing.
    if (!isModified()) return true;
    // Stops at the first list that is refused; lists before it stay stored. That is why the
    // settings are refreshed below whatever the result.
    const bool isStored = store(audience_.methods, wantedMethods()) &&
                          storeAccounts(audience_.groups) && storeAccounts(audience_.users);
    service_->showChangedSettings();
    return isStored;
  }

 private:
  QStringList stored(uint32_t id) const {
    QStringList texts;
    // The order matters: store uses a text's position in this list as the index of the value to
    // delete.
    for (const BREM_Attr* value : admin::valuesOf(instance_.getCurrentAttributes(), id))
      texts << attrValueToString(value);
    return texts;
  }

  void addMethods(QFormLayout& form) {
    methods_ = new QListWidget;
    methods_->setObjectName("authentication");
    methods_->setMaximumHeight(9 * fontMetrics().height());
    const QStringList allowed = stored(audience_.methods);
    // Without a definition the list stays empty, and wantedMethods then gives back just what is
    // stored.
    if (const auto* definition = instance_.data().getAttributeDefinition(audience_.methods))
      for (const BREM_Attr* method : definition->validationValues) {
        const QString name = attrValueToString(method);
        // Case is ignored, so a stored "Anonymous" ticks an entry "anonymous".
        addCheckItem(*methods_, name, allowed.contains(name, Qt::CaseInsensitive));
      }
    addWideRow(form, "Authentication:", methods_);
    notice_ = widgets::plainLabel({}, "authentication notice");
    form.addRow(notice_);
    // Connected only after the list is filled and notice_ exists: adding items could otherwise
    // call showNotice while the pointer has no value. The call below shows the first state.
    connect(methods_, &QListWidget::itemChanged, this, [this] { showNotice(); });
    showNotice();
  }

  void showNotice() {
    std::vector<std::string> methods;
    for (const QString& method : wantedMethods()) methods.push_back(method.toStdString());
    // Only the users' methods are checked for a warning; administrators see the fixed text at all
    // times.
    const std::string warning =
        &audience_ == &kUsers ? svclayer::warningAbout(methods) : std::string();
    notice_->setText(warning.empty() ? audience_.withoutMethods : fromUtf8(warning));
  }

  void addAccounts(QFormLayout& form) {
    accounts_ = makeTable("accounts", {textOf(Text::kName), textOf(Text::kType)});
    accounts_->setMaximumHeight(11 * fontMetrics().height());
    accounts_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    accounts_->header()->setStretchLastSection(false);
    accounts_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    for (const uint32_t id : {audience_.groups, audience_.users})
      for (const QString& name : stored(id)) addAccount(id, name);
    addWideRow(form, audience_.label, accounts_);

    auto* row = new QHBoxLayout;
    row->addStretch();
    addButton(*row, "&Add", [this] { askForAccounts(); });
    QPushButton* remove = addButton(*row, "&Delete", [this] {
      // Deleting an item also takes it out of the table. selectedItems returns a list of its own,
      // so the loop isn't disturbed.
      qDeleteAll(accounts_->selectedItems());
      setModified();
    });
    form.addRow(row);
    form.addRow(widgets::plainLabel(audience_.withoutAccounts));
    remove->setEnabled(false);
    // The button is enabled only while something is selected.
    connect(accounts_, &QTreeWidget::itemSelectionChanged, remove,
            [this, remove] { remove->setEnabled(!accounts_->selectedItems().empty()); });
    // Works through the button, and a disabled button ignores click, so the key does nothing
    // without a selection. It applies only while the table has the focus.
    new QShortcut(QKeySequence::Delete, accounts_, remove, &QPushButton::click, Qt::WidgetShortcut);
  }

  void addAccount(uint32_t id, const QString& name) {
    // Duplicates are looked for among rows of the same attribute, so one name can be listed both
    // as a user and as a group.
    if (listed(id).contains(name)) return;
    auto* row = new QTreeWidgetItem(
        accounts_, {name, textOf(id == audience_.groups ? Text::kGroup : Text::kUser)});
    row->setIcon(0, widgets::icon(iconName(audience_.image)));
    // The attribute travels with the row; the text in the second column is only for display.
    row->setData(0, Qt::UserRole, id);
  }

  QStringList listed(uint32_t id) const {
    QStringList names;
    for (int row = 0; row < accounts_->topLevelItemCount(); ++row)
      if (const auto* account = accounts_->topLevelItem(row); account->data(0, Qt::UserRole) == id)
        names << account->text(0);
    return names;
  }

  void askForAccounts() {
    const auto isAccessList = [this](uint32_t id) {
      // Limits the choice to the two lists of this audience.
      return id == audience_.users || id == audience_.groups;
    };
    const auto values =
        askForUser(instance_.data(), isAccessList, {}, audience_.browserTitle, audience_.users);
    // No values means that nothing was chosen, and the page isn't marked as modified.
    if (!values) return;
    for (const BREM_Attr* value : *values) addAccount(value->id, attrValueToString(value));
    setModified();
  }

  // A stored method that the list doesn't offer stays.
  QStringList wantedMethods() const {
    // Begins with what is stored, takes out what is unticked and adds what is ticked. With A and X
    // stored, A and B offered and only B ticked, the result is X and B. A ticked method keeps its
    // stored spelling, so a difference in case alone causes no write.
    QStringList wanted = stored(audience_.methods);
    for (int row = 0; row < methods_->count(); ++row) {
      const QString name = methods_->item(row)->text();
      if (methods_->item(row)->checkState() != Qt::Checked)
        wanted.removeIf(
            [&](const QString& each) { return !each.compare(name, Qt::CaseInsensitive); });
      else if (!wanted.contains(name, Qt::CaseInsensitive))
        wanted << name;
    }
    return wanted;
  }

  bool storeAccounts(uint32_t id) { return store(id, listed(id)); }

  bool store(uint32_t id, const QStringList& wanted) {
    const QStringList had = stored(id);
    // Backwards, because a deletion moves the later values down. With a, b, c stored and only b
    // wanted, indexes 2 and 0 are deleted; forwards, c would have moved to 1 before its turn came.
    for (int index = had.size() - 1; index >= 0; --index)
      if (!wanted.contains(had[index]) && !instance_.deleteAttribute(id, index))
        return instance_.reportRefusal(id);
    // Runs after the deletions and adds only what wasn't stored before. An empty list therefore
    // leaves the attribute without values.
    for (const QString& text : wanted)
      if (!had.contains(text) &&
          !instance_.addAttribute(*AttributeList().add(id, text.toStdString()).begin()))
        return instance_.reportRefusal(id);
    return true;
  }

  // Keeps the node alive while the page is open, and with it the instance that instance_ refers
  // to.
  Ref<ServiceNode> service_;
  // Must stay declared before audience_, whose initializer reads it: members are initialized in
  // the order of their declaration.
  InstanceInterface& instance_;
  const Audience& audience_;
  // This and the next two have no value until addMethods and addAccounts have run in the
  // constructor.
  QListWidget* methods_;
  QLabel* notice_;
  QTreeWidget* accounts_;
};

}  // namespace

// `node` is the object that the page belongs to and `service` the one whose attributes it shows;
// ServiceNode passes itself as both. The facts are gathered when the sheet is built.
void addServiceGeneralPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service) {
  const AttributeList& attributes = service.instance().getCurrentAttributes();
  sheet.AddPage(
      textOf(Text::kGeneral),
      new FactsPage(&node,
                    {{"Name:", attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME)},
                     {"Type:", serviceTypeText(attributes.find(kBREM_ATTRIB_BREMSERVICE_TYPE))},
                     {"Description:", attributes.text(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION)},
                     {"&Connect Info:", attributes.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO)}}));
}

void addServiceAdvancedPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service) {
  sheet.AddPage("Advanced", new ServiceAdvancedPage(node, service));
}

void addServiceSecurityPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service) {
  sheet.AddPage("Security", new ServiceSecurityPage(node, service));
}

}  // namespace snapin
