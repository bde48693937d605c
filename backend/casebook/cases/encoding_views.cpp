// The two conversion views. They differ in their direction, and so in their strings' widths.
#include "casebook/encoding_views.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "backend/casebook/cases/transcoder.h"
#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/messages.h"
#include "backend/casebook/dictionary/name_rules.h"
#include "backend/casebook/dictionary/whole_dictionary.h"
#include "casebook/projection.h"
#include "hostlayer/contract.h"
#include "hostlayer/converters.h"
#include "hostlayer/strings.h"

namespace casebook {

// How a view's case is made from its parent's. The view and its iterators share it.
struct CaseConversion {
  // One string, or adjacent numbers.
  struct Run {
    int parentCell;
    int cells;        // In the view.
    int parentWidth;  // 0 for numbers.
  };

  std::string codePage;
  Direction direction;
  unsigned parentCells;
  std::vector<Run> runs;
};

namespace {

// The most bytes that one byte of a code page becomes in UTF-8.
constexpr int kUtf8Growth = 3;

int widthInView(int width, Direction direction) {
  return direction == Direction::kIntoUtf8 ? std::min(width * kUtf8Growth, MAX_STRING_TYPE) : width;
}

std::shared_ptr<const CaseConversion> planCases(const DORV_DataSource& parent,
                                                const std::string& codePage, Direction direction) {
  std::vector<CaseConversion::Run> runs;
  for (int index = 0; index < static_cast<int>(parent.ColumnCount()); ++index) {
    const int width = std::max(parent.GetVariable(index).GetType(), 0);
    if (width == 0 && !runs.empty() && runs.back().parentWidth == 0)
      ++runs.back().cells;
    else
      runs.push_back({parent.ObsIndex(index), CellCount(widthInView(width, direction)), width});
  }
  return std::make_shared<CaseConversion>(codePage, direction, parent.GetObsAreaSize(),
                                          std::move(runs));
}

constexpr std::size_t kDocumentLineBytes = 80;

// A line that outgrows its bytes goes on in the next, after a blank if there is one.
void appendDocumentLine(std::string& block, std::string text) {
  text.resize(withoutTrailingBlanks(text).size());
  do {
    std::size_t length = text.size();
    if (length > kDocumentLineBytes) {
      const std::size_t blank = text.rfind(' ', kDocumentLineBytes - 1);
      length = blank != text.npos ? blank + 1 : DORVMBFindStart_8(text.c_str(), kDocumentLineBytes);
    }
    block.append(text, 0, length).append(kDocumentLineBytes - length, ' ');
    text.erase(0, length);
  } while (!text.empty());
}

class DictionaryConverter {
 public:
  explicit DictionaryConverter(const CaseConversion& plan)
      : direction_(plan.direction), transcoder_(plan.codePage, plan.direction) {}

  // Returns whether anything was lost.
  bool convert(DORV_DataSource& view) {
    if (view.GetLabel()) view.SetLabel(transcoder_.text(view.GetLabel()).c_str());
    if (view.GetAttributes().Size() > 0) view.SetAttributes(converted(view.GetAttributes()));
    std::vector<DORV_Variable> variables = WholeDictionary::variables(view);
    for (DORV_Variable& variable : variables) convert(variable);
    WholeDictionary::replaceVariables(view, variables);
    DataEditorFormattingInfo formatting;
    formatting.SetInfo(transcoder_.text(view.GetDEFormattingInfo().GetInfo()));
    view.SetDEFormattingInfo(formatting);
    view.SetMRSets(converted(view.GetMRSets()));
    view.SetVariableSets(converted(view.GetVariableSets()));
    if (view.HasExtension(DORV_DataSource::kDocumentsExtension)) convertDocuments(view);
    return transcoder_.hasLost();
  }

 private:
  void convert(DORV_Variable& variable) {
    const int width = variable.GetType();
    variable.SetName(transcoder_.text(variable.GetName()).c_str());
    if (variable.GetLabel()) variable.SetLabel(transcoder_.text(variable.GetLabel()).c_str());
    if (width > 0) convertMissingValues(variable);
    if (variable.GetValueLabels().IsValid())
      variable.SetValueLabels(converted(variable.GetValueLabels(), width));
    if (variable.GetAttributes().Size() > 0)
      variable.SetAttributes(converted(variable.GetAttributes()));
    if (width > 0) variable.SetType(widthInView(width, direction_));
  }

  void convertMissingValues(DORV_Variable& variable) {
    OBS values[3];
    const int rule = variable.GetMissingValues(values[0], values[1], values[2]);
    if (rule < DORV_VariableImpl::kOneValue || rule > DORV_VariableImpl::kThreeValues) return;
    const std::size_t width = std::min<std::size_t>(variable.GetType(), sizeof(OBS));
    int kept = 0;
    for (int value = 0; value < rule; ++value) {
      const std::string text =
          transcoder_.text(std::string(withoutTrailingBlanks({bytesOf(&values[value]), width})));
      if (text.size() <= sizeof(OBS))
        values[kept++] = textCell(text);
      else
        transcoder_.noteLoss();
    }
    variable.SetMissingValues(kept, &values[0], &values[1], &values[2]);
  }

  void convertDocuments(DORV_DataSource& view) {
    constexpr auto kType = DORV_DataSource::kDocumentsExtension;
    std::string lines = DORV_DataSource::Extension(view, kType).Elements(), block;
    std::ranges::replace(lines, '\0', ' ');  // some programs pad with it
    for (std::size_t at = 0; at < lines.size(); at += kDocumentLineBytes)
      appendDocumentLine(block, transcoder_.text(lines.substr(at, kDocumentLineBytes)));
    view.SetExtension(kType, 1, std::ssize(block), block.data());
  }

  // Variables of one width that share a table share its conversion too.
  const DORV_VLImplPointer& converted(const DORV_VLImplPointer& table, int width) {
    DORV_VLImplPointer& known = convertedLabels_[{table, width}];
    if (known.IsValid()) return known;
    const int viewWidth = widthInView(width, direction_);
    DORV_ValueLabelMap labels(viewWidth);
    for (int place = 0; place < table->Size(); ++place) {
      const auto& [value, label] = (*table)[place];
      CellArray cells(CellCount(viewWidth), value.data(), width > 0 ? 0 : sizeof(OBS));
      if (width > 0)
        transcoder_.cells(value.data(), std::min<std::size_t>(width, value.bytes()), cells.data(),
                          viewWidth);
      labels.AddPair(cells.data(), transcoder_.text(label));
    }
    return known = labels;
  }

  DatasourceAttributes converted(const DatasourceAttributes& attributes) {
    DatasourceAttributes result;
    for (std::size_t k = 0; k < attributes.Size(); ++k) {
      std::vector<std::string> values = attributes.Values(k);
      for (std::string& value : values) value = transcoder_.text(value);
      std::string name = transcoder_.text(attributes.Name(k));
      const bool isUsable =
          DatasourceAttributes::ValidateVarAttrName(name) != DatasourceAttributes::kInvalidName;
      if (!isUsable) {
        name = validNameFrom(name.c_str(), static_cast<int>(k) + 1);
        transcoder_.noteLoss();
      }
      // A changed name takes no other attribute's place.
      if (isUsable || result.Index(name) < 0) result.Define(name, values);
    }
    return result;
  }

  std::vector<VariableSetImpl> converted(std::vector<VariableSetImpl> sets) {
    for (VariableSetImpl& set : sets) {
      set.Name(transcoder_.text(set.Name()));
      set.Label(transcoder_.text(set.Label()));
      set.Value(transcoder_.text(set.Value()));
    }
    return sets;
  }

  Direction direction_;
  Transcoder transcoder_;
  std::map<std::pair<DORV_VLImplPointer, int>, DORV_VLImplPointer> convertedLabels_;
};

void convertText(Transcoder& transcoder, const OBS* source, int width, OBS* target,
                 int targetWidth) {
  // What lay between the width and the end of the cells would be cut off by the next reader.
  target[CellCount(targetWidth) - 1] = blankCell();
  transcoder.cells(source, width, target, targetWidth);
}

class ConvertingIterator : public PassThroughIter {
 public:
  ConvertingIterator(const DORV_DataSource& view, OBS* area,
                     std::shared_ptr<const CaseConversion> plan)
      : PassThroughIter(view, area, nullptr, /*separateAreas=*/true),
        plan_(std::move(plan)),
        transcoder_(plan_->codePage, plan_->direction) {
    int cells = 0;
    for (const CaseConversion::Run& run : plan_->runs) cells += run.cells;
    REQUIRE(cells <= static_cast<int>(view.GetObsAreaSize()));
    REQUIRE(!inner() || plan_->parentCells <= inner()->GetDataSource().GetObsAreaSize());
    SetParent(inner());
  }

 private:
  int Next() override {
    if (!PassThroughIter::Next()) return 0;
    const OBS* source = inner()->GetObsPointer(0);
    OBS* target = GetObsPointer(0);
    for (const auto& [parentCell, cells, parentWidth] : plan_->runs) {
      if (parentWidth == 0) {
        std::copy_n(source + parentCell, cells, target);
      } else {
        convertText(transcoder_, source + parentCell, parentWidth, target,
                    widthInView(parentWidth, plan_->direction));
      }
      target += cells;
    }
    if (transcoder_.hasLost() && !std::exchange(hasWarned_, true))
      warn(GetErrorMonitor(), kCasesChanged, {std::to_string(Tell()), plan_->codePage});
    return 1;
  }

  std::shared_ptr<const CaseConversion> plan_;
  Transcoder transcoder_;
  bool hasWarned_ = false;
};

// Converts a view's dictionary, and reports what was lost and renamed.
void convertDictionary(DORV_DataSource& view, const CaseConversion& plan, DictionaryMessage ofLoss,
                       ErrorMonitor* monitor) {
  const std::string encoding = plan.direction == Direction::kIntoUtf8 ? "UTF-8" : plan.codePage;
  DictionaryConverter converter(plan);
  bool hasLost = false, hasRenamed = false;
  {
    // Names are judged, and put into upper case, in the active encoding.
    const ThreadEncoding ofView(encoding);
    hasLost = converter.convert(view);
    hasRenamed = repairVariableNames(view);
  }
  WholeDictionary::setEncoding(view, encoding);
  WholeDictionary::dropSortIndex(view);
  WholeDictionary::fixCases(view);
  WholeDictionary::fixParentsCases(view);
  if (hasRenamed) warn(monitor, kVariablesRenamed, {});
  if (hasLost) warn(monitor, ofLoss, {plan.codePage});
}

std::int64_t rowsOfParent(const DORV_DataSource& view) {
  return view.GetParentSource() ? view.GetParentSource()->RowCount() : -1;
}

}  // namespace
}  // namespace casebook

using namespace casebook;

UTF8DataSource::UTF8DataSource(const DORV_DataSource& source, const std::string& codePage,
                               ErrorMonitor* monitor)
    : DORV_DataSource(&source), _my(planCases(source, codePage, Direction::kIntoUtf8)) {
  convertDictionary(*this, *_my, kChangedIntoUtf8, monitor);
}

DORV_InputCaseIterator* UTF8DataSource::MakeIterator(OBS* area) const {
  WholeDictionary::checkCases(*this);
  return new ConvertingIterator(*this, area, _my);
}

std::int64_t UTF8DataSource::RowCount() const { return rowsOfParent(*this); }

std::string UTF8DataSource::CharacterEncoding() const { return _my->codePage; }

struct UTF8Texts::Impl {
  const DORV_DataSource& parent;
  Transcoder transcoder;
};

UTF8Texts::UTF8Texts(const UTF8DataSource& view)
    : _my(new Impl{*view.GetParentSource(), {view.CharacterEncoding(), Direction::kIntoUtf8}}) {}

UTF8Texts::~UTF8Texts() = default;

void UTF8Texts::Convert(int variable, const OBS* source, OBS* target) {
  const int width = _my->parent.GetVariable(variable).GetType();
  convertText(_my->transcoder, source, width, target, widthInView(width, Direction::kIntoUtf8));
}

CodePageDataSource::CodePageDataSource(const DORV_DataSource& source, const std::string& codePage,
                                       ErrorMonitor* monitor, bool useBySave)
    : DORV_DataSource(&source),
      useBySave_(useBySave),
      _my(planCases(source, codePage, Direction::kIntoCodePage)) {
  convertDictionary(*this, *_my, useBySave_ ? kChangedForSaving : kChangedIntoCodePage, monitor);
}

DORV_InputCaseIterator* CodePageDataSource::MakeIterator(OBS* area) const {
  WholeDictionary::checkCases(*this);
  return new ConvertingIterator(*this, area, _my);
}

std::int64_t CodePageDataSource::RowCount() const { return rowsOfParent(*this); }

std::string CodePageDataSource::CharacterEncoding() const { return _my->codePage; }
