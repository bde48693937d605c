#include "engine/entry/environment.h"

#include <clocale>

#include "engine/base/strings.h"
#include "engine/csv/csv_provider.h"
#include "engine/provider/capabilities.h"

namespace engine {
namespace {

constexpr char kBuildDate[] = "Mar 16 2011";

const char* enabledText(bool on) { return on ? "Enabled" : "Disabled"; }

// A provider of this family expects the message library to be in the process for good.
void loadMessageLibrary(const Settings& settings) {
  if (settings.runMode != LFDS_MODE_LOCAL || settings.messageFile.empty() ||
      settings.ipModulePath.find("lfdamipnet") == std::string::npos) {
    return;
  }
  const auto library = platform::Library::load(settings.messageFile);
  if (library) library.pin();
  TRACE(TM_INFORMATION, "sMessageFile:<%s> %s", settings.messageFile,
        library ? "loaded successfully." : "could not be loaded");
}

}  // namespace

Environment::Environment(Settings settings, const TraceOptions& trace)
    : settings_(std::move(settings)) {
  const ContextScope scope(context_);
  lfds_trace_setup(trace);
  applyLocale();
  traceSettings();
  try {
    initialiseEngine();
  } catch (...) {
    providers_.reset();
    throw;
  }
  loadMessageLibrary(settings_);
  TRACE(TM_CALL, "LFDS_init() exit. RetCode=0");
}

Environment::~Environment() {
  const ContextScope scope(context_);
  TRACE(TM_CALL, "LFDS_exit() called.");
  TRACE(TM_CALL, "sqldrv_exit() called.");
  schemaServer_.entries.disconnect(nullptr, schemaServer_.hdbc);
  providers_.reset();
}

void Environment::applyLocale() {
  if (!platform::equalsIgnoreCase(settings_.locale, "None")) {
    const char* name = lfsetlocale(LC_ALL, settings_.locale.c_str());
    if (settings_.locale.empty()) settings_.locale = name ? name : "C";
    TRACE(TM_INFORMATION, "Setting Locale to <%s>", settings_.locale);
  }
  TRACE(TM_INFORMATION, "Current Locale is <%s>", lfsetlocale(LC_ALL, nullptr));
  settings_.decimalPoint = localeDecimalPoint();
}

void Environment::traceSettings() {
  if (settings_.messageFile.empty()) {
    TRACE(TM_INFORMATION, "ICU Message resources will not be used.");
  } else {
    TRACE(TM_INFORMATION, "ICU Message resources from MessageFile:<%s> will be used.",
          settings_.messageFile);
    const std::string probe = translatedText(Message::NoError);
    TRACE(TM_INFORMATION,
          probe.empty() ? "Message#0 was not found in ICU resource."
                        : "Message#0 was found in ICU resource. Message String=<%ls>",
          probe);
  }
  TRACE(TM_CALL, "LFDS_init() called.");
  TRACE(TM_INFORMATION, "Version  built on:%s", kBuildDate);
  TRACE(TM_INFORMATION, "LFDS_init - ServiceID:%s", settings_.serviceId);
  TRACE(TM_INFORMATION, "Unicode Encoding is Disabled");
  TRACE(TM_INFORMATION, "Mode:%s", settings_.runMode == LFDS_MODE_SERVER ? "Server" : "Local");
  TRACE(TM_INFORMATION, "Install Path = %ls", settings_.installPath);
  TRACE(TM_INFORMATION, "Configuration File = %ls", settings_.configurationFile);
  TRACE(TM_INFORMATION, "IPModulePath = %ls", settings_.ipModulePath);
  TRACE(TM_INFORMATION, "ConnectionModel = %d", settings_.connectionModel);
}

void Environment::initialiseEngine() {
  SqlEngineConfig& config = settings_.config;
  TRACE(TM_INFORMATION, "DAM Version  built on:%s", kBuildDate);
  TRACE(TM_CALL | TM_INFORMATION, "sqldrv_init() called.");
  settings_.installPath = normalizeFolderPath(settings_.installPath);
  TRACE(TM_INFORMATION, "IP Error message index=%d", Message::ProviderError);
  TRACE(TM_INFORMATION, "Query string length limit=%d bytes", config.queryMaxSize);
  TRACE(TM_INFORMATION, "Support for Locale Decimal point Character In Query is %s",
        enabledText(config.localeDecimalPoint));
  TRACE(TM_INFORMATION, "Locale Decimal Point character = <%c>", settings_.decimalPoint);
  TRACE(TM_INFORMATION, "Result nodes pooling is %s", enabledText(config.pooling));
  if (config.translatedQueryMaxSize < config.queryMaxSize) {
    TRACE(TM_INFORMATION,
          "Translated Query string length limit is less than Query string limit. Increasing it "
          "from %d to %d",
          config.translatedQueryMaxSize, config.queryMaxSize);
    config.translatedQueryMaxSize = config.queryMaxSize;
  }
  TRACE(TM_INFORMATION, "Translated Query string length limit=%d bytes",
        config.translatedQueryMaxSize);
  TRACE(TM_INFORMATION, "Support for Cancel is %s", enabledText(config.cancelSupport));
  TRACE(TM_INFORMATION, "Support for checking connection is alive is %s",
        enabledText(config.checkAlive));
  TRACE(TM_INFORMATION, "Configurable paramters....");
  TRACE(TM_INFORMATION, "Run Mode = <%s>",
        settings_.runMode == LFDS_MODE_LOCAL ? "Standalone" : "Integrated");
  TRACE(TM_INFORMATION, "Views will use following seperator string:<%ls>", kViewSeparator);

  TRACE(TM_INFORMATION, "sqldrv_init(): Initializing standard IPs.");
  providers_.emplace(context_.tree, csvProvider(), settings_.ipModulePath);
  const DamIpInterface* store = providers_->getProviderFunction(kBuiltInProvider);
  if (!store) {
    TRACE(TM_FATAL, "sqldrv_init(): Error initializing Schema DataServer");
    throw Failure{};
  }
  schemaServer_.entries = *store;
  if (store->connect(nullptr, store->henv, &context_.tree, "EMPTY_DATASOURCENAME", "EMPTY", "EMPTY",
                     "EMPTY", "EMPTY", "EMPTY", &schemaServer_.hdbc) != DAM_SUCCESS) {
    TRACE(TM_FATAL, "sqldrv_init(): Error connecting to Schema DataServer");
    throw Failure{};
  }
  getConnectionSupport(schemaServer_);
}

}  // namespace engine
