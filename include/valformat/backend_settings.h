// The settings that the back end hands to its workers, as one string of bytes. They have no effect
// on conversions until the receiver applies them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#pragma GCC visibility push(default)

// Serves one thread at a time. Texts are in the generic encoding.
class BackendSettings {
 public:
  // The time is now, and the epoch begins 69 years ago.
  BackendSettings();
  BackendSettings(const BackendSettings&) = delete;
  BackendSettings& operator=(const BackendSettings&) = default;
  virtual ~BackendSettings();

  // All settings as a blob; the second has the currencies in UTF-8.
  std::string getSettings() const;
  std::string getSettingsWithU8CCs() const;
  // Reads a blob of any version and either byte order, as far as its items are whole. Its
  // currencies are added to those here.
  void setSettings(const std::string& blob);

  const std::string& getProcedureName() const { return procedureName_; }
  const std::string& getTranslatedProcedureName() const { return translatedProcedureName_; }
  const std::string& getOutputLanguage() const { return outputLanguage_; }
  const std::string& getCodePage() const { return codePage_; }
  const std::string& getLocale() const { return locale_; }
  const std::string& getDatasetName() const { return datasetName_; }
  const std::string& getDatasetFileName() const { return datasetFileName_; }
  const std::string& getTableSummary() const { return tableSummary_; }
  const std::vector<std::string>& getCustomCurrencies() const { return customCurrencies_; }
  int32_t getEpochBeginYear() const { return epochBeginYear_; }
  int64_t getTimeT() const { return time_; }
  bool getDigitGrouping() const { return digitGrouping_; }
  bool getLeadingZero() const { return leadingZero_; }
  bool getUnicode() const { return unicode_; }
  bool getBootstrapped() const { return bootstrapped_; }
  bool getFastTables() const { return fastTables_; }
  char getSystemMissingChar() const { return systemMissingChar_; }
  char getDecimalPoint() const { return decimalPoint_; }
  char getSeparator() const { return separator_; }
  double getSmall() const { return small_; }
  int64_t getMaxCells() const { return maxCells_; }

  void setProcedureName(const std::string& name, const std::string& translatedName);
  void setOutputLanguage(const std::string& language) { outputLanguage_ = language; }
  void setCodePage(const std::string& codePage) { codePage_ = codePage; }
  void setLocale(const std::string& locale) { locale_ = locale; }
  void setDatasetName(const std::string& name) { datasetName_ = name; }
  void setDatasetFileName(const std::string& name) { datasetFileName_ = name; }
  void setTableSummary(const std::string& summary) { tableSummary_ = summary; }
  void setCustomCurrencies(const std::vector<std::string>& all) { customCurrencies_ = all; }
  void setEpochBeginYear(int32_t year) { epochBeginYear_ = year; }
  void setTimet(int64_t time) { time_ = time; }
  void setDigitGrouping(bool on) { digitGrouping_ = on; }
  void setLeadingZero(bool on) { leadingZero_ = on; }
  void setUnicode(bool on) { unicode_ = on; }
  void setBootstrapped(bool on) { bootstrapped_ = on; }
  void setFastTables(bool on) { fastTables_ = on; }
  void setSystemMissingChar(char character) { systemMissingChar_ = character; }
  void setDecimalPoint(char character) { decimalPoint_ = character; }
  // The no-break space 0xA0 becomes a blank.
  void setSeparator(char character);
  void setSmall(double small) { small_ = small; }
  void setMaxCells(int64_t cells) { maxCells_ = cells; }

 private:
  static constexpr int64_t kDefaultMaxCells = 2'000'000;

  template <typename Settings, typename Transfer>
  [[gnu::visibility("hidden")]] static void forEachItem(Settings& settings, int version,
                                                        Transfer&& transfer);

  std::string procedureName_;
  std::string translatedProcedureName_;
  std::string outputLanguage_ = "en";
  std::string codePage_ = "windows-1252";
  std::string locale_ = "en_US.windows-1252";
  std::string datasetName_;
  std::string datasetFileName_;
  std::string tableSummary_;
  std::vector<std::string> customCurrencies_;
  int32_t epochBeginYear_;
  int64_t time_;
  bool digitGrouping_ = false;
  bool leadingZero_ = false;
  bool unicode_ = true;
  bool bootstrapped_ = false;
  bool fastTables_ = true;
  char systemMissingChar_ = '.';
  char decimalPoint_ = '.';
  char separator_ = ',';
  double small_ = 0.0001;
  int64_t maxCells_ = kDefaultMaxCells;
};

#pragma GCC visibility pop
