// Writing the records of a dictionary. They are made in memory, from a copy that the extension
// records reshape, so all that can be refused is refused before the file is touched.
#include <unordered_map>

#include "backend/casebook/datafile/dictionary_records.h"
#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/datafile/short_names.h"
#include "backend/casebook/dictionary/name_rules.h"

namespace casebook {
namespace {

// Format types up to 63; subtype 25 has the others.
constexpr std::uint32_t kFormatBits = (1 << 22) - 1;
constexpr std::int32_t kContinuationFormat = 0x011D01;
constexpr std::size_t kLongestValueLabel = 255;

// Works on the reshaped copy, so GetName() gives the short name here. The fields lie back to back
// without separators. A reader finds the end of the record through the label flag, the label's
// length and the missing-value rule, so each of them must agree with the bytes that follow.
void WriteVariableRecord(std::string& out, const DORV_Variable& variable) {
  OBS missing[3];
  const int rule = variable.GetMissingValues(missing[0], missing[1], missing[2]);
  const char* const label = variable.GetLabel();
  putNumber(out, kVariableRecord);
  putNumber(out, variable.GetType());
  putNumber(out, label != nullptr);
  putNumber(out, rule);
  putNumber<std::uint32_t>(out, variable.Impl()->GetFormat() & kFormatBits);
  putNumber<std::uint32_t>(out, variable.Impl()->GetWriteFormat() & kFormatBits);
  putPadded(out, variable.GetName(), kShortNameBytes);
  if (label) {
    const std::size_t length = std::strlen(label);
    // The true length goes out, but the text is padded to a multiple of four: a label of 10 bytes
    // has length 10 and takes 12.
    putNumber(out, static_cast<std::int32_t>(length));
    putPadded(out, label, roundedUp(length, 4));
  }
  // A rule may be negative. Its sign stays in the field above, and its magnitude is the number of
  // values: -3 is followed by three.
  out.append(bytesOf(missing), std::abs(rule) * sizeof(OBS));

  // The first cell is the record above, so a string of three cells adds two of these. They keep
  // the count of variable records equal to the count of cells, on which the one-based positions
  // elsewhere in the file rest.
  for (int cell = 1; cell < CellCount(variable.GetType()); ++cell) {
    for (const int number :
         {int{kVariableRecord}, kContinuation, 0, 0, kContinuationFormat, kContinuationFormat})
      putNumber(out, number);
    putPadded(out, "", kShortNameBytes);
  }
}

// One pair of records for each table, in the order of the first variable that has it.
void WriteValueLabels(std::string& out, const DORV_DataSource& source) {
  struct Table {
    DORV_ValueLabelMap labels;
    std::vector<std::int32_t> positions;
  };
  std::vector<Table> tables;
  // Tables are told apart by the identity of their implementation, not by their contents: two
  // equal but separate tables give two pairs of records.
  std::unordered_map<const DORV_VLMapImpl*, std::size_t> places;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    const DORV_VLImplPointer& labels = source.GetVariable(index).GetValueLabels();
    if (!labels.IsValid()) continue;
    // The size is taken before the push, so it is the index of the table about to be added. If A
    // and C share a table and B has another, A gets 0, B gets 1, and C finds 0 and joins A's
    // positions.
    const auto [place, isNew] = places.try_emplace(labels.get(), tables.size());
    if (isNew) tables.push_back({labels, {}});
    // Positions count cells from 1, not variables: after a leading string of three cells, the next
    // variable is at 4.
    tables[place->second].positions.push_back(source.ObsIndex(index) + 1);
  }

  for (auto& [labels, positions] : tables) {
    putNumber(out, kValueLabelsRecord);
    putNumber(out, static_cast<std::int32_t>(labels.Size()));
    const OBS* value = nullptr;
    const char* text = nullptr;
    // The map holds the place of its own walk, so each walk starts with a Reset.
    for (labels.Reset(); labels.GetNextPair(value, text);) {
      // The length has a single byte in the file, so the cut must come before the cast below.
      const std::string_view label = CutToCharacters(text, kLongestValueLabel);
      out.append(bytesOf(value), sizeof(OBS));
      out += static_cast<char>(label.size());
      // The length byte and the text together fill whole OBS units. With eight bytes in each, a
      // label of 10 gives 11, rounded up to 16, so the text is padded to 15.
      putPadded(out, label, roundedUp(1 + label.size(), sizeof(OBS)) - 1);
    }
    putNumber(out, kLabelledVariablesRecord);
    putNumber(out, static_cast<std::int32_t>(positions.size()));
    for (const std::int32_t position : positions) putNumber(out, position);
  }
}

void WriteDocuments(std::string& out, const DORV_DataSource& source) {
  if (!source.HasExtension(DORV_DataSource::kDocumentsExtension)) return;
  const std::string text =
      DORV_DataSource::Extension(source, DORV_DataSource::kDocumentsExtension).Elements();
  // The record counts whole lines, and the same number limits the bytes copied: 200 bytes of text
  // give two lines and 160 bytes.
  const std::size_t lines = text.size() / kDocumentLineBytes;
  putNumber(out, kDocumentRecord);
  putNumber(out, static_cast<std::int32_t>(lines));
  out.append(text, 0, lines * kDocumentLineBytes);
}

}  // namespace

bool cutsLabels(const DORV_DataSource& source) {
  // A length equal to the limit still fits, here and for the value labels below.
  if (source.GetLabel() && std::strlen(source.GetLabel()) > kFileLabelBytes) return true;
  for (int index = 0; index < static_cast<int>(source.ColumnCount()); ++index) {
    const DORV_Variable& variable = source.GetVariable(index);
    if (CellCount(variable.GetType()) > 1) continue;  // those have a record without that limit
    DORV_ValueLabelMap labels(variable.GetValueLabels());
    const OBS* value = nullptr;
    const char* text = nullptr;
    for (labels.Reset(); labels.GetNextPair(value, text);)
      if (std::strlen(text) > kLongestValueLabel) return true;
  }
  return false;
}

std::string WriteDictionary(const DORV_DataSource& source, SystemFileHeader& header) {
  DataFreeDataSource copy;
  copy.CopyDictionary(source);
  copy.SetSortIndexInfo(*source.GetSortIndexInfo());
  // A name got its upper case in the encoding that was active then. Short names are made of that.
  for (int index = 0; index < static_cast<int>(copy.ColumnCount()); ++index) {
    DORV_Variable& variable = copy.GetVariable(index);
    if (UpperCaseName(variable.GetName()).text() != variable.GetUpperCaseName())
      variable.SetName(variable.GetName());
  }
  // The short names must be in the header before the builders run, since these get the header
  // along with the copy.
  header.names = BuildShortNames(copy);
  // This has to come before the header and the variable records are written, because the builders
  // change names, labels and widths in the copy that those are made from.
  const std::map<int, SystemFileExtensionRecord> records = BuildExtensionRecords(copy, header);

  std::string out;
  WriteHeader(out, header, copy);
  forEachVariable(copy, [&](const DORV_Variable& variable) { WriteVariableRecord(out, variable); });
  WriteValueLabels(out, copy);
  WriteDocuments(out, copy);
  CaseLayout& cases = header.cases;
  // The map runs from the lowest subtype up, which is the order the parsers depend on.
  for (const auto& [subtype, record] : records) {
    const std::int32_t units = unitCount(record.contents.size(), record.unitSize);
    for (const int number : {int{kExtensionRecord}, subtype, record.unitSize, units})
      putNumber(out, number);
    if (subtype == kCaseCountSubtype) {
      // The four numbers of the record's head are already out, so this is the offset of its
      // contents. writeCaseCount later overwrites the count at that place.
      cases.countRecord = std::ssize(out);
      cases.countUnits = units;
    }
    out += record.contents;
  }
  putNumber(out, kEndRecord);
  putNumber(out, 0);
  // The check below is a comparison that sets no errno, so the cause to be reported is set by
  // hand.
  errno = EFBIG;
  expectWritten(out.size() <= kMostDictionaryBytes);

  cases.start = std::ssize(out);
  // The copy has the layout as stored, with very long strings split, while the source has the one
  // used in memory. The two sizes can differ, so both are kept.
  cases.fileCells = copy.GetObsAreaSize();
  cases.areaCells = source.GetObsAreaSize();
  return out;
}

}  // namespace casebook
