// Values that the application sends while a statement executes or a row is changed. SQLParamData
// names the value that is wanted; SQLPutData sends it, text and binary data in as many pieces as
// the application likes; the next SQLParamData hands it over and lets the work go on. The pieces
// are collected, unless the driver takes long values as they come.
#pragma once

#include <cstdint>
#include <string>

#include "odbc/framework/statement/descriptor.h"

namespace odbc {

class BaseStatement;

// What the statement's hook `setParameterValue` is given.
enum class ValuePiece { kWhole = 0, kFirst = 1, kNext = 2, kEnd = 3, kAllRows = 5 };

// A part of a statement: the one value that it is waiting for.
class DataAtExecution {
 public:
  explicit DataAtExecution(BaseStatement& statement) : statement_(statement) {}

  // Makes the statement wait for a parameter or, while it changes a row, for a column.
  void askFor(int number, SQLLEN lengthMark);
  int number() const { return number_; }
  // By which the application knows the value.
  SQLPOINTER token() const { return wanted_.token; }

  [[nodiscard]] bool takePiece(const void* data, SQLLEN length, bool first);
  // Hands the driver what it hasn't got yet.
  [[nodiscard]] bool deliver();
  void dropCollectedValues();

 private:
  struct WantedValue {
    SQLSMALLINT cType = 0;
    SQLPOINTER token = nullptr;
    size_t byteLimit = SIZE_MAX;
    size_t characterLimit = SIZE_MAX;
    size_t bytes = 0;  // sent so far
    size_t characters = 0;
    std::string held;  // the end of the last piece, which counts only with what follows
    bool isNull = false;
  };

  bool isForRow() const;
  BaseIXDRecord& wantedRecord();
  bool isStreamed();
  bool send(const void* data, SQLLEN length, ValuePiece piece);

  BaseStatement& statement_;
  int number_ = 0;
  WantedValue wanted_;
};

}  // namespace odbc
