// A variable: one column of a data set, with its name, type, labels, formats and missing values.
// DORV_Variable is a handle. Copies share one DORV_VariableImpl, and a setter first takes a copy of
// its own, so copying is cheap and no copy sees another's changes.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "casebook/attributes.h"
#include "casebook/cells.h"
#include "casebook/identity.h"
#include "casebook/value_labels.h"

namespace casebook {
class VariableTable;
struct KnownVariable;
struct WholeDictionary;
}  // namespace casebook

#pragma GCC visibility push(default)

// The codes that data files store. Others than the named ones are kept as they come.
struct DORV_Variable_Enumerations {
  enum MeasurementLevel : int { kUnknownLevel = 0, kNominal = 1, kOrdinal = 2, kScale = 3 };
  enum Alignment : int { kLeft = 0, kRight = 1, kCenter = 2 };
  enum Role : int { kDefaultRole = 0 };
};

// A variable label in the process's pool, where equal texts lie once and stay for good.
class DORV_VarLabel {
 public:
  explicit DORV_VarLabel(std::string_view text) : text_(text) {}
  [[nodiscard]] const std::string& Text() const { return text_; }

 private:
  std::string text_;
};

// The properties themselves; DORV_Variable tells what each means. Formats are packed words here,
// as in data files. From the lowest byte: decimals, the width's low byte, the format type, the
// width's high byte. Format A has the width's high byte in place of the decimals: A300 is
// 0x00012C01, and F8.2 is 0x00050802.
class DORV_VariableImpl : public DORV_RefCntObject, public DORV_Variable_Enumerations {
 public:
  // Which values are missing, besides system-missing. Ranges are for numbers only.
  enum Rule : std::int8_t {
    kRangeAndValue = -3,  // From the first value to the second, and the third.
    kRange = -2,
    kNoValues = 0,
    kOneValue = 1,
    kTwoValues = 2,
    kThreeValues = 3,
  };

  explicit DORV_VariableImpl(int type);
  DORV_VariableImpl(const DORV_VariableImpl& other);
  DORV_VariableImpl& operator=(const DORV_VariableImpl& other);
  ~DORV_VariableImpl() override;

  // The pool's label with this text. It is never freed.
  static DORV_VarLabel* InsertLabel(const char* text, unsigned length);
  // The tag, 0 to 15, of the identities and value-label numbers that are made from now on.
  static void SetOriginator(int tag);

  [[nodiscard]] const char* GetName() const { return my_.name.c_str(); }
  [[nodiscard]] const char* GetUpperCaseName() const { return my_.upperCaseName.c_str(); }
  [[nodiscard]] int GetType() const { return my_.type; }
  [[nodiscard]] bool isString() const;
  [[nodiscard]] const char* GetLabel() const;
  [[nodiscard]] const DORV_VarLabel* GetVarLabelPtr() const { return my_.label; }
  [[nodiscard]] std::string GetPreferredLabel() const;
  [[nodiscard]] std::uint32_t GetFormat() const { return my_.printFormat; }
  [[nodiscard]] std::uint32_t GetFormatEx() const { return my_.printFormat; }
  [[nodiscard]] std::uint32_t GetWriteFormat() const { return my_.writeFormat; }
  [[nodiscard]] std::uint32_t GetWriteFormatEx() const { return my_.writeFormat; }
  Rule GetMissingValues(OBS& v1, OBS& v2, OBS& v3) const;
  [[nodiscard]] bool IsMissing(const OBS* value) const;
  [[nodiscard]] MeasurementLevel GetMeasurementLevel() const { return MeasurementLevel{my_.level}; }
  [[nodiscard]] Alignment GetAlignment() const { return Alignment{my_.alignment}; }
  [[nodiscard]] Role GetRole() const { return my_.role; }
  [[nodiscard]] short GetDisplayWidth() const { return my_.displayWidth; }
  [[nodiscard]] const DatasourceAttributes& GetAttributes() const { return my_.attributes; }
  [[nodiscard]] const DORV_VLImplPointer& GetValueLabels() const { return my_.valueLabels; }
  [[nodiscard]] LocallyUniqueID GetID() const { return my_.id; }
  [[nodiscard]] bool IsObsolete() const { return my_.obsolete; }
  // True from construction to Wipe, and again after each setter of the next group.
  [[nodiscard]] bool IsDirty() const { return my_.dirty; }

  void SetName(const char* name);
  void SetName(const char* name, unsigned length);
  void SetType(int type);
  void SetLabel(const char* text);
  void SetLabel(const char* text, unsigned length);
  void SetLabel(const DORV_VarLabel* label);
  void SetMissingValues(int rule, const OBS* v1, const OBS* v2, const OBS* v3);
  void SetMeasurementLevel(MeasurementLevel level);
  void SetAlignment(Alignment alignment);
  void SetRole(Role role);
  void SetDisplayWidth(short width);
  void SetAttributes(const DatasourceAttributes& attributes);
  void SetValueLabels(const DORV_VLImplPointer& labels);
  void MakeObsolete();
  void SetDirty() { my_.dirty = true; }

  // These leave the dirty flag alone.
  void SetFormat(std::uint32_t word) { my_.printFormat = word; }
  void SetWriteFormat(std::uint32_t word) { my_.writeFormat = word; }
  void SetID(LocallyUniqueID id);
  void NewID();

  void Wipe() { my_.dirty = false; }

  // Everything but the identity and the two flags.
  [[nodiscard]] bool operator==(const DORV_VariableImpl& other) const;

 private:
  friend class DORV_Variable;
  friend class casebook::VariableTable;
  friend struct casebook::KnownVariable;
  friend struct casebook::WholeDictionary;

  struct Properties {
    std::string name;
    std::string upperCaseName;
    OBS missing[3]{};
    const DORV_VarLabel* label = nullptr;
    DatasourceAttributes attributes;
    DORV_VLImplPointer valueLabels;
    std::uint32_t printFormat = 0;
    std::uint32_t writeFormat = 0;
    LocallyUniqueID id;
    Role role = kDefaultRole;
    short type = 0;
    short displayWidth = 0;
    Rule rule = kNoValues;
    std::uint8_t level = 0;
    std::uint8_t alignment = 0;
    bool obsolete = false;
    bool dirty = true;
    bool isMisnamed = false;  // It comes from a file with texts in another encoding than it names.
  };

  static LocallyUniqueID newIdentity();
  void storeName(std::string_view name);

  Properties my_;
};

// Texts and references that a getter returns are valid until the variable changes or its last
// handle ends; a label stays for good. Every call but copying needs a handle that is not empty.
class DORV_Variable : public DORV_Variable_Enumerations {
 public:
  using FormatType = ::FormatType;

  // The results of ValidateFormat.
  enum FormatCheck : int { kFormatFits = 0, kWrongType = 1, kWrongWidth = 2, kWrongDecimals = 3 };

  // An empty handle.
  DORV_Variable() noexcept = default;
  // A variable without a name and with a new identity: a number for type 0, else a string of that
  // many bytes. One of more than 32767 is error 1209.
  explicit DORV_Variable(int type);
  // Moving copies too, so that no dictionary loses a variable by it.
  DORV_Variable(const DORV_Variable& other) noexcept : fpImpl(other.fpImpl) {}
  DORV_Variable& operator=(const DORV_Variable& other) noexcept;
  ~DORV_Variable() = default;

  // The shared properties: a change through this reaches every copy. It is the slow way: after a
  // new name or identity, and after any call of the first form on a dictionary's variable, the
  // next look-up checks all variables.
  [[nodiscard]] RefCountPtr<DORV_VariableImpl>& Impl();
  [[nodiscard]] const RefCountPtr<DORV_VariableImpl>& Impl() const { return fpImpl; }

  [[nodiscard]] const char* GetName() const;
  [[nodiscard]] const char* GetUpperCaseName() const;
  // Drops trailing blanks and, in UTF-8 mode, a byte order mark. Nothing else is checked.
  void SetName(const char* name);
  void SetName(const char* name, unsigned length);

  [[nodiscard]] int GetType() const;
  // Whether the print format is A. A string that is shown in hexadecimal gives false.
  [[nodiscard]] bool isString() const;
  // A new type brings its default formats; a short string stays hexadecimal if it was. What was
  // said of numbers is no longer said of strings, nor the reverse: the missing values go, and the
  // value labels. In a dictionary, the later variables move. More than 32767 ends the process.
  void SetType(int type);

  // Null without a label.
  [[nodiscard]] const char* GetLabel() const;
  // The label if there is one, else the name.
  [[nodiscard]] std::string GetPreferredLabel() const;
  // Null removes the label.
  void SetLabel(const char* text);
  void SetLabel(const char* text, unsigned length);

  // A format of numbers reads back at most 40 wide, and AHEX by its width's low byte. The forms
  // with Ex do the same.
  [[nodiscard]] DORV_Format GetFormat() const;
  [[nodiscard]] DORV_Format GetFormatEx() const { return GetFormat(); }
  [[nodiscard]] DORV_Format GetWriteFormat() const;
  [[nodiscard]] DORV_Format GetWriteFormatEx() const { return GetWriteFormat(); }
  void GetFormat(int& type, int& width, int& decimals) const;
  void GetFormatEx(int& type, int& width, int& decimals) const;
  void GetWriteFormat(int& type, int& width, int& decimals) const;
  void GetWriteFormatEx(int& type, int& width, int& decimals) const;
  void SetFormat(DORV_Format format);
  void SetFormat(FormatType type, int width, int decimals);
  void SetWriteFormat(DORV_Format format);
  void SetWriteFormat(FormatType type, int width, int decimals);

  // Returns the rule (DORV_VariableImpl::Rule), whose magnitude tells how many values count.
  int GetMissingValues(OBS& v1, OBS& v2, OBS& v3) const;
  // The values that the rule needs must be given. Rule 0, with null, removes them all.
  void SetMissingValues(int rule, const OBS* v1, const OBS* v2 = nullptr, const OBS* v3 = nullptr);
  // A missing value is given by its address.
  template <typename Number>
  requires std::is_arithmetic_v<Number>
  void SetMissingValues(Number value) = delete;
  // Up to three single values, the given ones first. Only the first 8 bytes of a text count.
  void SetMissingValues(const OBS* v1, const OBS* v2 = nullptr, const OBS* v3 = nullptr);
  void SetMissingValues(const double* v1, const double* v2 = nullptr, const double* v3 = nullptr);
  void SetMissingValues(const char* v1, const char* v2 = nullptr, const char* v3 = nullptr);
  // For numbers. A null end leaves the range open there.
  void SetMissingRange(const double* low, const double* high, const double* extra = nullptr);
  // System-missing, or missing by the rule. Only the first cell of a string is looked at.
  [[nodiscard]] bool IsMissing(const OBS* value) const;
  [[nodiscard]] bool IsMissing(const double& value) const;
  [[nodiscard]] bool IsMissing(std::integral auto value) const {
    return IsMissing(static_cast<double>(value));
  }
  // False for a number, and for a text that is longer than the variable or than 8 bytes.
  [[nodiscard]] bool IsMissing(const char* text) const;

  // A level keeps its low four bits, an alignment its low two.
  [[nodiscard]] MeasurementLevel GetMeasurementLevel() const;
  void SetMeasurementLevel(MeasurementLevel level);
  [[nodiscard]] Alignment GetAlignment() const;
  void SetAlignment(Alignment alignment);
  [[nodiscard]] Role GetRole() const;
  void SetRole(Role role);
  [[nodiscard]] short GetDisplayWidth() const;
  void SetDisplayWidth(short width);

  [[nodiscard]] const DatasourceAttributes& GetAttributes() const;
  void SetAttributes(const DatasourceAttributes& attributes);
  // May hold no table. Read and change it through a DORV_ValueLabelMap.
  [[nodiscard]] const DORV_VLImplPointer& GetValueLabels() const;
  void SetValueLabels(const DORV_VLImplPointer& labels);

  [[nodiscard]] LocallyUniqueID GetID() const;
  void SetID(LocallyUniqueID id);
  void NewID();
  [[nodiscard]] bool IsObsolete() const;

  // Everything but the identity.
  [[nodiscard]] bool operator==(const DORV_Variable& other) const;

  // The number of the icon for such a variable, 0 to 10.
  [[nodiscard]] static int GetImageIndex(FormatType format, MeasurementLevel level);
  // Whether a format suits a variable of `type`, as a FormatCheck. With `fix` it is made to.
  static int ValidateFormat(int type, FormatType& format, int& width, int& decimals, bool fix);

 private:
  friend class casebook::VariableTable;

  [[nodiscard]] const DORV_VariableImpl& shared() const;
  DORV_VariableImpl& own();
  void tellDictionary(bool isRenamed = false);

  RefCountPtr<DORV_VariableImpl> fpImpl;
  casebook::VariableTable* dictionary_ = nullptr;  // Set only in a dictionary's own handles.
};

#pragma GCC visibility pop
