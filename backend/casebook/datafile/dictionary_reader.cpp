// Reading the records of a dictionary. Nothing in them is believed: every number is checked before
// it reaches the dictionary's classes, whose preconditions would stop the process.
#include <map>
#include <set>

#include "backend/casebook/datafile/dictionary_records.h"
#include "backend/casebook/datafile/extension_records.h"
#include "backend/casebook/datafile/short_names.h"
#include "backend/casebook/dictionary/packed_format.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/variable_names.h"
#include "hostlayer/strings.h"
#include "platform/bytes.h"

namespace casebook {
namespace {

// Reads a dictionary from a cursor into the data source, and into the header what the reading of
// cases needs later. The type of the next record is read ahead, and it decides who takes the rest.
// The methods share the cursor, so each must take its record to the last byte, or the next type is
// read from the wrong place.
class DictionaryReader {
 public:
  DictionaryReader(Cursor& in, SystemFileDataSource& source, SystemFileHeader& header)
      : in_(in), source_(source), header_(header) {}

  void read() {
    ReadHeader(in_, header_, source_);
    std::int32_t type = in_.number();
    for (; type == kVariableRecord; type = in_.number()) ReadVariableRecord();
    // Must come after the last variable record and before the others: extension records can join
    // segments, and that changes the layout.
    fixCells();
    for (; type != kEndRecord; type = in_.number()) {
      switch (type) {
        case kValueLabelsRecord: ReadValueLabels(); break;
        case kDocumentRecord: ReadDocuments(); break;
        case kExtensionRecord: ReadExtensionRecord(); break;
        // A variable record that comes after another kind ends up here, since the cells are
        // settled by then.
        default: expect(false, "the record's type is one that may come here");
      }
    }
    // The end record has one more number, and the cases begin right behind it.
    in_.number();
    header_.cases.start = in_.position();
    // Taken after the extension records, unlike fileCells, so the two can differ.
    header_.cases.areaCells = source_.GetObsAreaSize();

    if (encodingNamedIn(header_).empty()) header_.texts.add(source_);
    header_.hadUnusableNames = repairVariableNames(source_);
    if (!header_.found[kLongNamesSubtype]) LowerCaseVarNames();
  }

 private:
  OBS readCell() { return platform::loadUnaligned<OBS>(in_.take(sizeof(OBS)).data()); }
  // Strings are the same in either byte order.
  OBS valueOf(OBS cell, int type) const {
    return type == 0 && header_.cases.reversed ? reversedBytes(cell) : cell;
  }

  void ReadVariableRecord() {
    const int type = in_.number();
    const bool hasLabel = in_.number() != 0;
    const int rule = in_.number();
    expect(type >= kContinuation && type <= kSegmentWidth, "a variable is at most 255 wide");
    expect(rule >= -3 && rule <= 3, "a variable has at most three missing values");

    // A continuation has a negative type, which can't be a width, so it becomes 0. Its record is
    // still read in full to bring the cursor to the next one, but no variable is made of it.
    DORV_Variable variable(std::max(type, 0));
    variable.SetFormat(unpackFormat(in_.number<std::uint32_t>()));
    variable.SetWriteFormat(unpackFormat(in_.number<std::uint32_t>()));
    variable.SetName(std::string(in_.take(kShortNameBytes)).c_str());
    if (hasLabel) {
      const std::size_t length = in_.count();
      // The label is padded to a multiple of 4 in the file: with a length of 5, 8 bytes are taken
      // and 5 are used.
      variable.SetLabel(in_.take(roundedUp(length, 4)).data(), static_cast<unsigned>(length));
    }
    OBS missing[3] = {};
    // The size of the rule tells how many cells follow. Its sign matters only to SetMissingValues,
    // and cells that aren't there stay zero.
    for (int i = 0; i < std::abs(rule); ++i) missing[i] = valueOf(readCell(), type);
    if (rule != 0) variable.SetMissingValues(rule, &missing[0], &missing[1], &missing[2]);
    if (type != kContinuation) source_.MakeVariable(variable);
  }

  // The variable that begins at this cell, counted from 1; else -1.
  int variableAt(std::int64_t position) const {
    const int variable = variableFromCell(source_, position - 1);
    // The index is checked first, so ObsIndex isn't asked about a variable that doesn't exist. A
    // string of 12 bytes at cell 1 also takes cell 2, so position 2 gives -1 and position 3 finds
    // the next variable.
    const bool begins = variable < static_cast<int>(source_.ColumnCount()) &&
                        source_.ObsIndex(variable) == position - 1;
    return begins ? variable : -1;
  }

  // What depends on the cells as the variable records give them.
  void fixCells() {
    CaseLayout& cases = header_.cases;
    cases.fileCells = source_.GetObsAreaSize();
    // The list is filled only for a file in the other byte order, where numbers must be reversed
    // and strings must not.
    for (unsigned index = 0; cases.reversed && index < source_.ColumnCount(); ++index) {
      if (source_.GetVariable(index).GetType() == 0)
        cases.numberCells.push_back(source_.ObsIndex(index));
    }
    source_.SetWeightVar(variableAt(header_.weightCell));
  }

  void ReadValueLabels() {
    // Whether the values are numbers is only told after them.
    std::vector<std::pair<OBS, std::string>> pairs;
    for (std::size_t count = in_.count(); count > 0; --count) {
      // Kept as it is in the file. The bytes are reversed below, once a variable tells that the
      // values are numbers.
      const OBS value = readCell();
      const std::size_t length = in_.number<std::uint8_t>();
      // The length byte and the text together fill whole cells. For a length of 5, 1 + 5 is
      // rounded up to 8, so 7 more bytes are taken and 5 kept.
      pairs.emplace_back(value, in_.take(roundedUp(1 + length, sizeof(OBS)) - 1).substr(0, length));
    }
    expect(in_.number() == kLabelledVariablesRecord, "h[0] == 4");
    std::size_t count = in_.count();
    expect(count > 0, "h[1] > 0");

    // One table serves all, unless a value of theirs has another size or is of the other kind.
    std::map<int, DORV_ValueLabelMap> tables;
    std::set<int> widths;  // a view in another encoding has a table for each
    for (; count > 0; --count) {
      const int index = variableAt(in_.number());
      expect(index >= 0, "a labelled variable begins at the position");
      DORV_Variable& variable = source_.GetVariable(index);
      const int type = variable.GetType();
      // Asked once for each width and before a table is built, because a few short values can grow
      // huge when they are padded to a wide string.
      if (widths.insert(type).second) allowLabelPadding(header_, pairs.size(), sizeof(OBS), type);
      // Strings of 5 and of 8 bytes both take one cell and share a table. Numbers have the key 0,
      // so they don't share one with strings.
      const int kind = type == 0 ? 0 : CellCount(type);
      auto table = tables.find(kind);
      if (table == tables.end()) {
        DORV_ValueLabelMap labels(type);
        // The record has only 8 bytes of each value. For a wider string, the cells behind the
        // first stay blank.
        std::vector<OBS> cells(CellCount(type), blankCell());
        for (const auto& [value, label] : pairs) {
          cells[0] = valueOf(value, type);
          labels.AddPair(cells.data(), label);
        }
        table = tables.emplace(kind, labels).first;
      }
      variable.SetValueLabels(table->second);
    }
  }

  void ReadDocuments() {
    const std::string_view lines = in_.take(in_.count() * kDocumentLineBytes);
    source_.SetExtension(DORV_DataSource::kDocumentsExtension, 1, std::ssize(lines), lines.data());
    header_.found.set(DORV_DataSource::kDocumentsExtension);
  }

  void ReadExtensionRecord() {
    const int subtype = in_.number();
    const int unitSize = in_.number();
    const std::size_t units = in_.count();
    // Checked before the product below: a negative unit size would turn into a huge unsigned
    // number, while two positive 32-bit numbers can't overflow 64 bits.
    expect(subtype >= 0 && unitSize > 0 && units > 0, "an extension record has contents");
    if (subtype == kCaseCountSubtype) source_.NoteNCasesLoc();
    // A cursor of its own keeps a handler within its record. It views the outer cursor's bytes, so
    // in_ must not be read or moved until the handler is done.
    Cursor contents(in_.take(unitSize * units), header_.cases.reversed);
    DispatchExtensionRecord(subtype, {source_, header_, unitSize, units, contents});
  }

  // Old files have their names in upper case only.
  void LowerCaseVarNames() {
    forEachVariable(source_, [](DORV_Variable& variable) {
      char name[kMaxNameBytes];
      int status = 0;
      variable.SetName(name, DORVMBMvLower_A(name, sizeof name, variable.GetName(), -1, &status));
    });
  }

  Cursor& in_;
  SystemFileDataSource& source_;
  SystemFileHeader& header_;
};

}  // namespace

void ReadDictionary(Cursor& in, SystemFileDataSource& source, SystemFileHeader& header) {
  DictionaryReader(in, source, header).read();
}

}  // namespace casebook
