// All that is known of a data file beside its dictionary, and the 176 bytes that open it.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "backend/casebook/cases/cell_codes.h"
#include "backend/casebook/datafile/cursor.h"
#include "backend/casebook/datafile/long_strings.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/system_file.h"

namespace casebook {

inline constexpr std::size_t kHeaderBytes = 176;
inline constexpr std::size_t kFileLabelBytes = 64;
inline constexpr std::int64_t kUnknownCount = -1;

struct NamePair {
  std::string shortName;
  std::string fullName;
};

// How the cases lie in the file. It is fixed once the dictionary has been read or written.
struct CaseLayout {
  int compression = SystemFileDataSource::kUncompressed;
  double bias = kCodeBias;
  bool reversed = false;
  std::int64_t start = 0;
  std::size_t fileCells = 0;  // of a case in the file
  std::size_t areaCells = 0;  // and in the caller's area
  SystemFileDechunker longStrings;
  std::vector<std::uint32_t> numberCells;  // of a reversed file: the cells to turn round

  // The contents of the record with the 64-bit case count; no units without one.
  std::int64_t countRecord = 0;
  int countUnits = 0;
};

struct SystemFileHeader {
  std::string eyeCatcher = "@(#) QRM DORV TABULON 64-bit MS Windows 27.0.0.0";
  std::array<std::int32_t, 3> release = {27, 0, 0};
  std::array<std::int32_t, 3> machine = {720, 1, 1};  // its kind, number format and compression
  std::int32_t characterCode = 2;                     // a code page's number, or 2 for ASCII
  std::string encoding;
  TextsSeen texts;  // of the dictionary, if the file names no encoding
  double systemMissing = DORV_DataSource::SystemMissing();
  std::int64_t caseCount = kUnknownCount;
  std::int32_t weightCell = 0;  // from 1; 0 without a weight
  std::vector<NamePair> names;
  bool hadUnusableNames = false;  // of variables, which then got others
  std::bitset<100> found;         // by subtype; 0 stands for the documents
  CaseLayout cases;

  // What a small file could otherwise make the reader spend without end; see the two functions
  // below.
  std::size_t labelPadding = 0;
  int dictionaryPasses = 0;
};

// What the file names, or else numbers; empty without either.
std::string encodingNamedIn(const SystemFileHeader& header);

// A labelled value is held in the full width of its variable, however few bytes the file gives it.
// Call this before such padding is made. Past 64 MB in all it fails with 1204.
void allowLabelPadding(SystemFileHeader& header, std::size_t values, int given, int width);
// For a record whose cost is the dictionary's size, not its own. A file needs one of each kind.
void allowDictionaryPass(SystemFileHeader& header);

// Both also serve the file label and the time stamp of `source`. Reading sets the cursor's byte
// order. An enciphered file gives error 1214.
void ReadHeader(Cursor& in, SystemFileHeader& header, DORV_DataSource& source);
void WriteHeader(std::string& out, const SystemFileHeader& header, const DORV_DataSource& source);

// Corrects both case counts of a file, and flushes.
void writeCaseCount(DORV_FileStream& file, const CaseLayout& layout, std::int64_t count);

// What an enciphered file begins with.
std::string encryptedWrapper();
// Whether these are the first bytes of a data file that is not enciphered.
bool beginsLikeDataFile(std::string_view bytes);

}  // namespace casebook
