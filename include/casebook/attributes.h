// Custom attributes: named lists of texts that users and programs attach to a data set or to a
// variable. They keep the order of their definition, and names differ in more than letter case.
//
// Data files hold them as text. With \n for a line feed, Colour = {red, dark blue} and $@Role = {0}
// read:
//
//     Colour('red'\n'dark blue'\n)$@Role('0'\n)
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "filestream/reference_count.h"

#pragma GCC visibility push(default)

class DatasourceAttributes {
 public:
  enum NameType : int {
    kInvalidName = 0,
    kOrdinaryName = 1,
    kRegisteredName = 2,    // Begins with "$" and is in the list.
    kUnregisteredName = 3,  // Begins with "$" and is not.
  };

  // The names that the product gives a meaning. Each list ends with a null pointer.
  static const char* const RegisteredDatafileAttributeNames[];
  static const char* const RegisteredVariableAttributeNames[];

  DatasourceAttributes() noexcept;
  DatasourceAttributes(const DatasourceAttributes& other) noexcept;
  DatasourceAttributes& operator=(const DatasourceAttributes& other) noexcept;
  ~DatasourceAttributes();

  [[nodiscard]] std::size_t Size() const;
  // Grows with every change, so that a caller can tell that there was one.
  [[nodiscard]] std::uint64_t Version() const { return version_; }
  // The attribute's position, or -1.
  [[nodiscard]] int Index(const std::string& name) const;
  // `k` is below Size().
  [[nodiscard]] std::string Name(std::size_t k) const;
  [[nodiscard]] std::vector<std::string> Values(std::size_t k) const;
  // Empty when there is no such attribute.
  [[nodiscard]] std::vector<std::string> Values(const std::string& name) const;

  // Counts as a change. The set then has a list, and differs from a new one even while it is empty.
  void Change();
  // Appends the attribute, or replaces the spelling and the values of the one with this name.
  void Define(const std::string& name, const std::vector<std::string>& values);
  void Delete(std::size_t k);
  // False when there is no such attribute.
  bool Delete(const std::string& name);
  // Defines the other's attributes that are missing here, and with `replace` also those whose
  // values differ. True when it defined any.
  bool Merge(const DatasourceAttributes& other, bool replace);

  // The text form. It leaves out attributes without values or with a name that would make it
  // malformed, and the line feeds and zero bytes in values.
  [[nodiscard]] std::string MakeString() const;
  // Reads the text form, up to its end or to a "/" between attributes, in place of what `set`
  // holds. Attributes with unusable names are passed over. A malformed text gives false and leaves
  // `set` as it was. `end` gets the position at which reading stopped.
  static bool Parse(const std::string& text, DatasourceAttributes& set, std::size_t* end = nullptr);
  static bool Parse(const char* text, std::size_t length, DatasourceAttributes& set,
                    std::size_t* end = nullptr);

  [[nodiscard]] static NameType ValidateFileAttrName(const std::string& name);
  [[nodiscard]] static NameType ValidateVarAttrName(const std::string& name);

  // The same names and values in the same order, byte for byte.
  [[nodiscard]] bool operator==(const DatasourceAttributes& other) const;

 private:
  struct List;

  RefCountPtr<List> list_;  // Shared among copies until one changes.
  std::uint64_t version_ = 0;
};

#pragma GCC visibility pop
