// The pages write into one record, which outlives them.
#include "admin/snapin/nodes/add_service_wizard.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QValidator>

#include "admin/management/services.h"
#include "admin/snapin/shell/pages.h"
#include "svclayer/config/service_names.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

// Asks for a template and a name, and creates a Service from them. runAddServiceWizard decides
// which pages are needed, and the pages fill an AddServiceWizard record that it reads once the
// wizard is finished. The configuration is changed only after that, so cancelling leaves it as it
// was. An empty result stands alike for a refusal, a cancelled wizard and a failed creation.
constexpr const char* kCaption = "Create Service";
constexpr int kUsualNameLength = 64;

struct AddServiceWizard {
  DataInterface& data;
  Entities templates = {};  // those on offer
  AttributeList templateKey = {};
  std::string name = {};
};

// Refuses a typed character and a pasted text alike.
struct NameValidator : QValidator {
  using QValidator::QValidator;
  // Invalid makes the line edit drop the change altogether. Whether the name is blank is left to
  // isComplete, so that the field can be cleared while typing.
  State validate(QString& name, int&) const override {
    return svclayer::hasForbiddenCharacter(name.toStdString()) ? Invalid : Acceptable;
  }
};

class ServiceTypePage : public WizardPage {
 public:
  explicit ServiceTypePage(AddServiceWizard& wizard)
      : WizardPage("Select Service type",
                   "Select the type of Service you want to create and click Next."),
        wizard_(wizard) {
    // Items are added in the order of the templates, so the index in the box is also the index in
    // the list.
    for (const BRADM_Entity& each : wizard.templates)
      types_->addItem(each.attributes.text(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION));
    widgets::addRow(*new QFormLayout(this), "Service &Type:", "service type", types_);
  }

  bool validatePage() override {
    // The list can't be empty here, since runAddServiceWizard refuses before it makes this page.
    wizard_.templateKey = wizard_.data.getKey(kBREM_ENTITY_SERVICETEMPLATE,
                                              wizard_.templates[types_->currentIndex()].attributes);
    return true;
  }

 private:
  AddServiceWizard& wizard_;
  QComboBox* types_ = new QComboBox;
};

class ServiceNamePage : public WizardPage {
 public:
  explicit ServiceNamePage(AddServiceWizard& wizard)
      : WizardPage("Service information", "Provide a name for your Local Service."),
        wizard_(wizard) {
    auto* form = new QFormLayout(this);
    form->addRow(widgets::plainLabel(
        "Choose a name for this Local Service. This Service Name must be unique for the "
        "installation."));
    const auto* definition = wizard.data.getAttributeDefinition(kBREM_ATTRIB_BREMSERVICE_NAME);
    // The length limit is the size from the attribute's definition, or kUsualNameLength where
    // there is no definition.
    name_ = widgets::addEdit(*form, "Service N&ame:", "service name", {},
                             definition ? definition->size : kUsualNameLength);
    name_->setValidator(new NameValidator(name_));
    // QWizard asks isComplete again only on this signal; without it the button would not follow
    // what is typed.
    connect(name_, &QLineEdit::textChanged, this, &QWizardPage::completeChanged);
    form->addRow(widgets::plainLabel(
        "A name cannot hold a dot, a comma, a slash or a double quote. The Service gets its port "
        "when you save the configuration."));
  }

  bool isComplete() const override {
    // A name of blanks only passes the validator but is stopped here.
    return !name_->text().trimmed().isEmpty() && name_->hasAcceptableInput();
  }

  bool validatePage() override {
    // The trimmed name is what gets compared and stored, so " Mail " collides with an existing
    // "mail".
    const QString name = name_->text().trimmed();
    const auto hasName = [&](const BRADM_Entity& service) {
      return name.compare(service.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME),
                          Qt::CaseInsensitive) == 0;
    };
    if (std::ranges::any_of(instancesOf(wizard_.data, kBREM_ENTITY_SERVICE), hasName)) {
      showMessage(kCaption,
                  withInserts("Cannot create Service %1.\nA Service with the name you specified "
                              "already exists.\nSpecify a different name for this Service.",
                              {name}),
                  Sign::kStop);
      return false;
    }
    if (svclayer::isWordOfCommands(name.toStdString())) {
      showMessage(kCaption,
                  withInserts("Cannot create Service %1.\nCommands of the administration tool take "
                              "this name for something else.\nSpecify a different name for this "
                              "Service.",
                              {name}),
                  Sign::kStop);
      return false;
    }
    // Stored only once both checks have passed; returning false above keeps the wizard on this
    // page with the text still there to correct.
    wizard_.name = name.toStdString();
    return isComplete();
  }

 private:
  AddServiceWizard& wizard_;
  QLineEdit* name_;
};

// Returns nullopt so that a caller can show the reason and leave in one statement.
std::nullopt_t refuse(const char* why) {
  showMessage(kCaption, why, Sign::kInformation);
  return std::nullopt;
}

}  // namespace

std::optional<std::string> runAddServiceWizard(DataInterface& data,
                                               const AttributeList* templateKey) {
  // True for an agent's template when the configuration already has an agent Service.
  const auto isSecondAgent = [&](const AttributeList& model) {
    return admin::isAgent(model) && data.getAgentServiceAttributes();
  };
  AddServiceWizard wizard{data};
  std::vector<QWizardPage*> pages;
  // A caller that names the template skips the type page. If the key finds no template, there is
  // no refusal here, and createServiceFromTemplate gets the key as it is.
  if (templateKey) {
    const AttributeList* model = data.findInstance(kBREM_ENTITY_SERVICETEMPLATE, *templateKey);
    if (model && isSecondAgent(*model))
      return refuse(
          "Cannot create Agent Service.\nOnly one Agent may exist on the same installation.");
    wizard.templateKey = *templateKey;
  } else {
    // Templates without a description are left out, as the type page would have nothing to show
    // for them. A second agent is not offered at all, rather than refused after the choice.
    for (const BRADM_Entity& model : instancesOf(data, kBREM_ENTITY_SERVICETEMPLATE))
      if (model.attributes.find(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION) &&
          !isSecondAgent(model.attributes))
        wizard.templates.push_back(model);
    if (wizard.templates.empty())
      return refuse(
          "Cannot create a Service.\nThe configuration has no Service Template to make one from.");
    pages.push_back(new ServiceTypePage(wizard));
  }
  // Comes last, so that the type page, where there is one, is seen first.
  pages.push_back(new ServiceNamePage(wizard));
  if (!runWizard("Add Service", pages)) return std::nullopt;

  const AttributeList key = keyOfService(wizard.name);
  // The Service must exist before it is registered, so a failure here ends the work.
  if (!data.createServiceFromTemplate(wizard.templateKey, key)) return std::nullopt;
  // With an offline manager the Service is created in the configuration but not registered.
  if (data.getManagerKind() != ManagerKind::kOffline) data.registerService(key);
  return wizard.name;
}

}  // namespace snapin
