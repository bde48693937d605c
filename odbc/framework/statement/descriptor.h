// Descriptors: one record for each column or parameter, and a header for the whole row.
//
// Application descriptors (ARD, APD) say where the application keeps values; implementation
// descriptors (IRD, IPD) say what the data source holds. Record 0 is the bookmark and always
// exists. Applications reach the fields by number (descriptor_fields.cpp); the framework and the
// driver use the members. A driver that keeps more for a column or parameter derives a record class
// and overrides `newRecord`.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "odbc/framework/conversion/type_rules.h"
#include "odbc/framework/diagnostics.h"
#include "odbc/framework/string_arguments.h"

namespace odbc {

class BaseConnection;
class BaseDescriptor;
class BaseStatement;

// The C types of text and binary data, whose values have a length of their own.
constexpr bool comesInPieces(SQLSMALLINT cType) {
  return cType == SQL_C_CHAR || cType == SQL_C_WCHAR || cType == SQL_C_BINARY;
}
constexpr bool isDataAtExecution(SQLLEN length) {
  return length == SQL_DATA_AT_EXEC || length <= SQL_LEN_DATA_AT_EXEC_OFFSET;
}
// ODBC 2 has other codes for the C and SQL types of dates and times.
constexpr SQLSMALLINT fromOdbc2Type(SQLSMALLINT type) {
  return type >= SQL_DATE && type <= SQL_TIMESTAMP ? type - SQL_DATE + SQL_TYPE_DATE : type;
}
bool hasSeconds(SQLSMALLINT type);
// The characters of an interval's text after its leading field.
SQLLEN intervalTailSize(SQLSMALLINT type, SQLSMALLINT scale);

// The value of a descriptor field; pointers count as numbers.
using FieldValue = std::variant<SQLLEN, std::u16string>;

// One data type of the data source: a row of SQLGetTypeInfo, shared by the columns of that type.
struct BaseTypeInfo {
  std::u16string typeName;
  uint16_t localNameMessage = 0;  // for `BaseConnection::messageText`; 0 for none
  SQLSMALLINT sqlType = 0;
  SQLINTEGER columnSize = 0;
  std::optional<std::u16string> literalPrefix;
  std::optional<std::u16string> literalSuffix;
  uint16_t createParamsMessage = 0;
  SQLSMALLINT nullable = SQL_NULLABLE;
  SQLSMALLINT searchable = SQL_SEARCHABLE;
  bool isUnsigned = false;
  bool caseSensitive = false;
  bool fixedPrecisionScale = false;
  bool autoUnique = false;
  SQLSMALLINT minimumScale = 0;
  SQLSMALLINT maximumScale = 0;
  SQLSMALLINT intervalPrecision = 0;
};

// The fields that every kind of record has and that a copy carries over.
struct RecordFields {
  SQLSMALLINT type = 0;  // concise: the C type in application records, else the SQL type
  SQLSMALLINT intervalCode = 0;
  SQLLEN intervalPrecision = 0;
  SQLULEN length = 0;  // the size of character and binary types
  SQLLEN octetLength = 0;
  SQLSMALLINT precision = 0;  // the size of all other types
  SQLSMALLINT scale = 0;
  SQLSMALLINT nullable = 0;
  std::u16string name;
};

struct BaseRecord : RecordFields {
  virtual ~BaseRecord() = default;
  virtual void copyFrom(const BaseRecord& source);

  // Sets the type together with its datetime or interval code.
  void setType(SQLSMALLINT conciseType);
  // The length or the precision, whichever is the size of this type.
  SQLULEN size() const;
  // The scale as applications see it: never negative for a timestamp.
  SQLSMALLINT decimalDigits() const;
  SQLLEN displaySize() const;
  int numPrecRadix() const;
};

// The addresses of one value of a bound array.
struct BoundValue {
  char* data = nullptr;
  SQLLEN* octetLength = nullptr;
  SQLLEN* indicator = nullptr;

  // SQL_NULL_DATA when the indicator says so, else the length variable, else SQL_NTS.
  SQLLEN lengthOrIndicator() const;
};

struct BaseAXDRecord : BaseRecord {
  BaseAXDRecord();
  void copyFrom(const BaseRecord& source) override;

  // The bytes of one value once `type` is resolved to `cType`.
  SQLLEN elementSize(SQLSMALLINT cType) const;
  void bind(SQLSMALLINT cType, SQLPOINTER data, SQLLEN bufferLength, SQLLEN* lengthOrIndicator);

  BoundValue binding;  // of the first row, without the bind offset
  // Precision and scale were set through the descriptor and so apply to SQL_C_NUMERIC.
  bool ownPrecision = false;
};

// What the data source says of a column's or parameter's type.
struct TypeTraits {
  bool isUnsigned = false;
  bool noSignPosition = false;  // the display size has no room for a sign
  bool caseSensitive = false;
  bool fixedPrecisionScale = false;
  bool autoUnique = false;
  bool rowVersion = false;
  bool named = false;    // SQL_NAMED, for parameters
  int64_t encoding = 0;  // IANA number of the character data that the driver delivers or sends
  std::shared_ptr<const BaseTypeInfo> typeInfo;
};

struct BaseIXDRecord : BaseRecord, TypeTraits {
  void copyFrom(const BaseRecord& source) override;
  SqlTypeDescription description() const;

  std::string collected;  // the pieces that SQLPutData has sent so far
};

struct BaseIRDRecord : BaseIXDRecord {
  BaseIRDRecord();
  // A C type in which the column loses nothing.
  SQLSMALLINT exactCType() const;
  // The base column's name, else the column's; empty when it has neither.
  const std::u16string& effectiveName() const {
    return baseColumnName.empty() ? name : baseColumnName;
  }
  // What a field that gives the size of a buffer says to an application, which passed `output` with
  // its question. Narrow applications count a text's bytes, in which a character may take several.
  // No value where the field says the same to all.
  std::optional<SQLLEN> narrowSize(SQLSMALLINT field, const BaseOutString& output,
                                   int bytesOfCharacter) const;

  std::u16string baseColumnName;
  std::u16string catalogName;
  std::u16string schemaName;
  std::u16string tableName;
  std::u16string label;
  SQLSMALLINT searchable = SQL_PRED_NONE;
  SQLSMALLINT updatable = SQL_ATTR_READONLY;
  bool rowIdentifying = false;    // comparing with its value finds the row again
  std::optional<size_t> cutFrom;  // a value of so many bytes may be the beginning of a longer one
  std::optional<SQLULEN> mostBytes;  // of UTF-8 that a text of the column has, where that is known
};

struct BaseIPDRecord : BaseIXDRecord {
  void copyFrom(const BaseRecord& source) override;

  // The parameter's value, wherever it is kept; for SQL_C_DEFAULT the C type is the resolved one.
  // `row` counts from 0 within the parameter array.
  virtual SQLSMALLINT valueCType() const;
  virtual BoundValue value(SQLULEN row) const;
  virtual SQLLEN valueBufferLength() const;

  BaseStatement* statement = nullptr;
  SQLUSMALLINT parameterNumber = 0;
  SQLSMALLINT parameterType = SQL_PARAM_INPUT;       // what it acts as; 0 after SQL_RESET_PARAMS
  SQLSMALLINT boundParameterType = SQL_PARAM_INPUT;  // what the application asked for
  // What the application reads back; `precision` and `scale` are completed by the validation.
  SQLSMALLINT parameterPrecision = 0;
  SQLSMALLINT parameterScale = 0;
  bool validated = false;
  // What the driver has a value converted to, where that is not what the application declares.
  std::optional<SqlTypeDescription> sentAs;

  // What must stay the same from one execution of a prepared statement to the next.
  struct Signature {
    SQLSMALLINT parameterType, type;
    bool operator==(const Signature&) const = default;
  };
  std::optional<Signature> firstExecution;
};

// A parameter that the framework adds to find a cursor's row; it holds its value itself.
struct BaseCofCRecord : BaseIPDRecord {
  SQLSMALLINT valueCType() const override { return cType; }
  BoundValue value(SQLULEN row) const override;
  SQLLEN valueBufferLength() const override { return bytes.size(); }

  SQLSMALLINT cType = SQL_C_CHAR;
  std::string bytes;
  SQLLEN valueLength = 0;
};

class BaseDescriptor {
 public:
  enum class Kind { kApplication, kResult, kParameters };

  BaseDescriptor(const BaseDescriptor&) = delete;
  virtual ~BaseDescriptor() = default;

  // The ODBC functions.
  ReturnCode copyDesc(BaseDescriptor& source);
  ReturnCode freeHandle();  // destroys an explicit descriptor
  ReturnCode getDescField(SQLSMALLINT number, SQLSMALLINT field, BaseOutString output);
  ReturnCode setDescField(SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                          SQLINTEGER length);
  ReturnCode getDescRec(SQLSMALLINT number, BaseOutString name, SQLSMALLINT* type,
                        SQLSMALLINT* subtype, SQLLEN* length, SQLSMALLINT* precision,
                        SQLSMALLINT* scale, SQLSMALLINT* nullable);
  ReturnCode setDescRec(SQLSMALLINT number, SQLSMALLINT type, SQLSMALLINT subtype, SQLLEN length,
                        SQLSMALLINT precision, SQLSMALLINT scale, const BoundValue& binding);

  // Its statement's lock, or what the connection's statements share.
  std::unique_lock<std::recursive_mutex> lock();

  // SQL_DESC_COUNT: the highest record number.
  int count() const { return static_cast<int>(records_.size()) - 1; }
  // Creates or deletes records so that `number` is the highest.
  void setHighestRecord(int number);
  // Creates the records up to `number` that don't exist yet.
  void ensureRecords(int number);
  // By the number of a field that this kind of descriptor has, in a record that exists.
  FieldValue readField(int number, SQLSMALLINT field) const;
  [[nodiscard]] bool writeField(SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                SQLINTEGER length);

  BaseConnection& connection;
  BaseStatement* const statement;  // null for a descriptor that the application allocated
  const Kind kind;
  BaseErrorList diagnostics;
  SQLUSMALLINT* arrayStatus = nullptr;
  // Grows with every change to the records, so that what was derived from them can be renewed.
  uint64_t version = 0;
  bool withoutBookmark = false;  // record 0 may not be set

 protected:
  BaseDescriptor(BaseConnection& connection, BaseStatement* statement, Kind kind);
  virtual std::unique_ptr<BaseRecord> newRecord(int number) = 0;

  std::vector<std::unique_ptr<BaseRecord>> records_;

 private:
  template <typename Body>
  ReturnCode call(SQLUSMALLINT function, Body body);
  bool describeIfResult();
  bool mayWrite(SQLSMALLINT number);
  ReturnCode findRecord(SQLSMALLINT number);
  int visibleCount() const;
};

// An ARD or APD.
class BaseAXD final : public BaseDescriptor {
 public:
  BaseAXD(BaseConnection& connection, BaseStatement* statement);
  BaseAXDRecord& record(int number) const { return static_cast<BaseAXDRecord&>(*records_[number]); }

  // The addresses of row `row` of a binding whose values have `elementSize` bytes.
  BoundValue locate(const BoundValue& binding, SQLLEN elementSize, SQLULEN row) const {
    const SQLLEN offset = bindOffset ? loadValue<SQLLEN>(bindOffset) : 0;
    const auto moved = [&]<typename T>(T* first, SQLULEN size) {
      if (!first) return first;
      // With a bind offset `first` need not be an address at all.
      return reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(first) + offset +
                                  row * (bindType ? bindType : size));
    };
    return {moved(binding.data, elementSize), moved(binding.octetLength, sizeof(SQLLEN)),
            moved(binding.indicator, sizeof(SQLLEN))};
  }

  SQLULEN arraySize = 1;
  SQLLEN* bindOffset = nullptr;
  SQLULEN bindType = SQL_BIND_BY_COLUMN;  // or the bytes of a row
  // pyodbc gives an array up when a value that it sends at execution is refused, and leaves these
  // three as they are, with the address of an offset that is gone. What it binds next is one set.
  bool isGivenUp = false;
  void forgetArray() { arraySize = 1, bindOffset = nullptr, bindType = SQL_BIND_BY_COLUMN; }

 private:
  std::unique_ptr<BaseRecord> newRecord(int number) override;
};

class BaseIXD : public BaseDescriptor {
 public:
  SQLULEN* rowsProcessed = nullptr;

 protected:
  BaseIXD(BaseStatement& statement, Kind kind);
};

class BaseIRD : public BaseIXD {
 public:
  explicit BaseIRD(BaseStatement& statement) : BaseIXD(statement, Kind::kResult) {}
  BaseIRDRecord& record(int number) const { return static_cast<BaseIRDRecord&>(*records_[number]); }

 protected:
  std::unique_ptr<BaseRecord> newRecord(int number) override;
};

class BaseIPD : public BaseIXD {
 public:
  explicit BaseIPD(BaseStatement& statement) : BaseIXD(statement, Kind::kParameters) {}
  BaseIPDRecord& record(int number) const { return static_cast<BaseIPDRecord&>(*records_[number]); }

 protected:
  std::unique_ptr<BaseRecord> newRecord(int number) override;
};

// The parameters that stand in for WHERE CURRENT OF ("current of cursor").
class BaseCofC : public BaseIPD {
 public:
  using BaseIPD::BaseIPD;
  BaseCofCRecord& record(int number) const {
    return static_cast<BaseCofCRecord&>(*records_[number]);
  }

 protected:
  std::unique_ptr<BaseRecord> newRecord(int number) override;
};

}  // namespace odbc
