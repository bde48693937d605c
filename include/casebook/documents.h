// Documents: free text that users attach to a data set. A dictionary holds them as one block of
// 80-byte lines, with a blank line between two documents. Each ends with the line of its date:
//
//        (Entered 05-Mar-2021)
#pragma once

#include <string>
#include <vector>

#include "filestream/reference_count.h"

#pragma GCC visibility push(default)

class DORV_DataSource;

// One document. Copies are cheap and never see each other's changes.
class DSDocument {
 public:
  // No lines, and the date 1 January of the year 0.
  DSDocument();
  // Moving copies too, so every document stays usable.
  DSDocument(const DSDocument& other) noexcept;
  DSDocument& operator=(const DSDocument& other) noexcept;
  ~DSDocument();

  [[nodiscard]] int Year() const;
  // A year below 100 is one of 1964 to 2063.
  void Year(int year);
  [[nodiscard]] int Month() const;
  void Month(int mo);
  [[nodiscard]] int Day() const;
  void Day(int da);

  [[nodiscard]] int Size() const;
  // At most 80 bytes.
  void AddLine(const std::string& line);
  // Valid until the document is changed or copied.
  [[nodiscard]] std::string& operator[](int which);
  [[nodiscard]] const std::string& operator[](int which) const;

  // By date, then by lines.
  [[nodiscard]] bool operator==(const DSDocument& other) const;
  [[nodiscard]] bool operator<(const DSDocument& other) const;

 private:
  friend std::vector<DSDocument> GetDocuments(const DORV_DataSource& source);
  struct Impl;

  RefCountPtr<Impl> _my;
};

// Appends the line of the document's own date.
void AddDateLine(DSDocument& document);

// Sorts the documents and removes repeated ones.
void DeDup(std::vector<DSDocument>& documents);

// The source's documents, each line 80 bytes long and the date line among them. Lines after the
// last date line are passed over. A date that can't be read leaves the date of a new document.
[[nodiscard]] std::vector<DSDocument> GetDocuments(const DORV_DataSource& source);

// Replaces them, and leaves the lines that GetDocuments passes over. No date lines are added.
void SaveDocuments(const std::vector<DSDocument>& documents, DORV_DataSource& source);

#pragma GCC visibility pop
