// The extension records that describe the file as a whole.
#include "backend/casebook/datafile/extension_records.h"
#include "hostlayer/converters.h"

namespace casebook {
namespace {

// ---- Subtype 3: the writer's release and machine

constexpr std::int32_t kLittleEndian = 2;

void buildRelease(Building& record) {
  const SystemFileHeader& header = record.header;
  for (const std::int32_t number : header.release) putNumber(record.contents, number);
  for (const std::int32_t number : header.machine) putNumber(record.contents, number);
  putNumber(record.contents, kLittleEndian);
  putNumber(record.contents, header.characterCode);
}

void parseRelease(const Parsing& record) {
  expect(record.units == 8, "rec.NUnits() == 8");
  SystemFileHeader& header = record.header;
  for (std::int32_t& number : header.release) number = record.in.number();
  for (std::int32_t& number : header.machine) number = record.in.number();
  record.in.number();  // the byte order, which the layout code has shown
  header.characterCode = record.in.number();
}

// ---- Subtype 4: system-missing, the highest and the lowest number

void buildSpecialValues(Building& record) {
  putNumber<double>(record.contents, DORV_DataSource::SystemMissing());
  putNumber<double>(record.contents, DORV_DataSource::HighNumber());
  putNumber<double>(record.contents, DORV_DataSource::LowNumber());
}

void parseSpecialValues(const Parsing& record) {
  expect(record.units == 3, "rec.NUnits() == 3");
  record.header.systemMissing = record.in.number<double>();
}

// ---- Subtype 16: the case count in 64 bits, after a 1 that shows its byte order

void buildCaseCount(Building& record) {
  putNumber<std::int64_t>(record.contents, 1);
  putNumber<std::int64_t>(record.contents, record.header.caseCount);
}

void parseCaseCount(const Parsing& record) {
  expect(record.units == 1 || record.units == 2, "rec.NUnits() == 1 || rec.NUnits() == 2");
  if (record.units == 2) {
    record.in.setReversed(false);
    record.in.setReversed(record.in.number<std::int64_t>() != 1);
  }
  record.header.caseCount = std::max(record.header.caseCount, record.in.number<std::int64_t>());
  record.header.cases.countUnits = static_cast<int>(record.units);
}

// ---- Subtype 20: the name of the character encoding

void buildEncoding(Building& record) { record.contents = record.header.encoding; }
void parseEncoding(const Parsing& record) { record.header.encoding = record.text(); }

}  // namespace

std::string encodingNamedIn(const SystemFileHeader& header) {
  char name[256] = "";
  if (header.encoding.empty()) DORVMBCpNameFromNum_A(name, header.characterCode);
  return header.encoding + name;
}

const SystemFileExtensionHandler SFExtensionSourceParametersInt{4, buildRelease, parseRelease};
const SystemFileExtensionHandler SFExtensionSourceParametersDouble{8, buildSpecialValues,
                                                                   parseSpecialValues};
const SystemFileExtensionHandler SFExtensionNCases{8, buildCaseCount, parseCaseCount};
const SystemFileExtensionHandler SFExtensionEncoding{1, buildEncoding, parseEncoding};

}  // namespace casebook
