// Adding, changing, renaming and removing one data source: all of ConfigDSN but its window.
//
// The installer can only change one value at a time, so a write is a series of steps of which any
// may fail. They are taken in a copy of odbc.ini, so the file changes as a whole or not at all.
// Several setups may have the same data source open: each writes only what its user has changed.
#pragma once

#include <stdexcept>

#include "odbc/dialogs/channel.h"
#include "odbc/dialogs/installer.h"

namespace odbc::dialogs {

// Why a request wasn't carried out, in words for the user. `code` is one of ODBC_ERROR_*.
struct Refusal : std::runtime_error {
  Refusal(uint32_t code, const std::string& text) : runtime_error(text), code(code) {}
  uint32_t code;
};

// The keywords that the sheet adds to the driver's once a translator has been chosen.
inline constexpr char kTranslationName[] = "TranslationName";
inline constexpr char kTranslationDll[] = "TranslationDll";
inline constexpr char kTranslationOption[] = "TranslationOption";

// The keywords of `values` that are written to odbc.ini, in the order in which they are.
std::vector<std::string> keywordsToWrite(const Message& values);

class Turn;

// One call of ConfigDSN. Everything but `save` throws Refusal.
class BaseSetup {
 public:
  // `request` is ODBC_ADD_DSN, ODBC_CONFIG_DSN or ODBC_REMOVE_DSN. `attributes` are texts of the
  // form keyword=value, each terminated, with an empty one after the last; or null. A value that
  // they don't give is the stored one, else the keyword's default.
  BaseSetup(int request, std::string driver, const char* attributes);

  void remove() const;
  // Writes the values as they are.
  void write();

  // What the sheet begins with, and the answer when it wants its values saved.
  Message sheetRequest() const;
  Message save(const Message& values);
  bool wasSaved() const { return wasSaved_; }
  const std::optional<Refusal>& lastRefusal() const { return lastRefusal_; }

 private:
  // The data source of that name, if there is one. One of another driver is refused.
  std::optional<Section> readOwn(const Turn& turn, const std::string& name) const;
  bool isRename(const std::string& name) const;
  bool write(const Turn& turn, const Message& values);

  const int request_;
  const std::string driver_;
  std::string initialName_;  // under which the data source is stored, as far as it is
  Section stored_;
  Fields known_;  // as read or last saved: what differs from it is this user's change
  Message values_{Message::Kind::kSetupSheet};
  bool wasSaved_ = false;
  std::optional<Refusal> lastRefusal_;
};

}  // namespace odbc::dialogs
