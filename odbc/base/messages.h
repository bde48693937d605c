// The numbers and texts of the driver's diagnostics. A diagnostic names a SQLSTATE by its index and
// a text by its id. A text is looked for in the message catalogue of the user's language, then in
// the built-in table (message_texts.inc); an id that neither knows reads "E" and the number.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace odbc {

using MessageId = uint16_t;

// The index of a SQLSTATE, from 1 (00000) to 119 (S1094). It is also the id of the state's text.
// clang-format off
enum class SqlState : uint16_t {
  kNone,
  k00000, k01000, k01002, k01004, k01006, k01007, k01S00, k01S01, k01S02, k01S03,
  k01S04, k01S05, k01S06, k01S07, k07001, k07005, k07006, k07008, k07009, k07S01,
  k08001, k08002, k08003, k08004, k08006, k08007, k08S01, k0F001, k0FS01, k21S01,
  k21S02, k22001, k22002, k22003, k22006, k22007, k22008, k22011, k22012, k22015,
  k22018, k22026, k23000, k24000, k25000, k28000, k34000, k37000, k3C000, k40001,
  k42000, k42S01, k42S02, k42S11, k42S12, k42S21, k42S22, k42S23, k70100, kHY000,
  kHY001, kHY003, kHY004, kHY007, kHY008, kHY009, kHY010, kHY011, kHY012, kHY013,
  kHY014, kHY015, kHY016, kHY017, kHY018, kHY019, kHY020, kHY021, kHY023, kHY024,
  kHY025, kHY090, kHY091, kHY092, kHY093, kHY095, kHY096, kHY097, kHY098, kHY099,
  kHY100, kHY101, kHY103, kHY104, kHY105, kHY106, kHY107, kHY108, kHY109, kHY110,
  kHY111, kHYC00, kHYT00, kIM001, kIM002, kIM003, kIM004, kIM005, kIM006, kIM007,
  kIM008, kIM009, kIM010, kIM011, kIM012, kIM013, k01001, kFUDGE, kS1094,
};
// clang-format on

// The five characters of a state; empty for kNone.
std::u16string_view kvSqlStateText(SqlState state);
// The id of a state's default text.
constexpr MessageId kvDefaultMessage(SqlState state) { return static_cast<MessageId>(state) + 149; }

// The text of an id, of at most 511 units. The stored text "<empty>" reads as an empty one.
std::u16string kvLookupMessage(MessageId id);
std::string kvLookupMessageA(MessageId id);

// Names the translated catalogue that is asked first; null for none. The library that loads the
// catalogue sets it before it posts a diagnostic, and takes it back before it unloads it.
using MessageCatalog = std::optional<std::u16string> (*)(MessageId id);
void kvSetMessageCatalog(MessageCatalog catalog);

// The ids that code posts by name.
namespace message {
enum : MessageId {
  kDefault = 0,  // the default text of the SQLSTATE

  // Distributed transactions.
  kEnlistmentFailed = 900,
  kXaLoadFailed = 901,
  kCoordinatorUnreachable = 902,
  kNewResourceManagerFailed = 903,
  kXaOpenFailed = 904,
  kTranslateXidFailed = 905,
  kEnlistResourceManagerFailed = 906,
  kXaStartFailed = 907,
  kXaEndFailed = 908,
  kDeenlistmentFailed = 909,
  kReleaseResourceManagerFailed = 910,

  // Files.
  kCannotCreateFile = 1501,
  kCannotDeleteFile = 1502,
  kNotEnoughMemory = 1503,
  kDiskFull = 1506,
  kInvalidFileHandle = 1507,
  kFileAccessDenied = 1508,
  kFileNotFound = 1509,
  kRegionLocked = 1512,
  kFileNameTooLong = 1524,
  kCannotOpenFile = 30040,
  kFileIoError = 30041,
  kCannotRenameFile = 30042,
  kTooManyOpenFiles = 30045,
  kOutOfMemory = 30190,

  // The base library.
  kNumberTooLarge = 2701,
  kNumberInvalid = 2702,
  kConnectStringSyntax = 2704,
  kListSyntax = 2705,
  kAttributeRepeated = 2706,
  kAttributeUnderTwoKeywords = 2707,
  kInvalidHexDigit = 2708,
  kTooManySortKeys = 2710,
  kConversionTruncated = 2735,
  kConversionSubstituted = 2736,
  kConversionFailed = 2737,
  kConversionTablesUnusable = 2738,
  kUnknownCodePage = 2739,

  // The framework.
  kParameterTypeChanged = 6000,
  kNegativeParameterLength = 6001,
  kParameterCountMismatch = 6002,
  kMarkerMisplaced = 6003,
  kStatementNotClosed = 6004,
  kEscapeUnrecognized = 6005,
  kEscapeNotConvertible = 6006,
  kUnableToOpenFile = 6007,
  kColumnTruncated = 6008,
  kColumnOverflow = 6009,
  kColumnNotConvertible = 6010,
  kParameterNotConvertible = 6011,
  kParameterValueMissing = 6012,
  kInsufficientConnectInformation = 6013,
  kDialogFailed = 6014,
  kInvalidAttribute = 6015,
  kQualifierTooLong = 6016,
  kOwnerTooLong = 6017,
  kTableNameTooLong = 6018,
  kColumnNameTooLong = 6019,
  kProcedureNameTooLong = 6020,
  kEscapeNotEnded = 6021,
  kEscapeUnsupported = 6022,
  kConnectStringError = 6023,
  kTranslationFailed = 6024,
  kTranslationSizeDiffers = 6025,
  kTooManyColumns = 6026,
  kFunctionEscapeUnrecognized = 6027,
  kVendorEscapeMalformed = 6028,
  kInvalidDateEscape = 6029,
  kInvalidTimeEscape = 6030,
  kInvalidTimestampEscape = 6031,
  kParameterTruncated = 6032,
  kMoreBoundThanResultColumns = 6033,
  kCurrentOfManyRows = 6034,
  kCurrentOfColumnUnreadable = 6035,
  kCurrentOfCursorNotFound = 6036,
  kCurrentOfNotForUpdate = 6037,
  kCurrentOfNotOnRow = 6038,
  kCurrentOfNoUsableColumns = 6039,
  kEscapeTooFewArguments = 6040,
  kEscapeArgumentNotEnded = 6041,
  kRequiredArgumentMissing = 6042,
  kParameterPrecisionTooLarge = 6043,
  kInParameterWideGap = 6044,
  kInvalidConvertType = 6045,
  kOuterJoinKeywordsMissing = 6046,
  kOuterJoinOnMissing = 6047,
  kCommittedForAutocommit = 6048,
  kFunctionNameMissing = 6049,
  kBinaryParameterSize = 6050,
  kCursorNameMissing = 6051,
  kCurrentOfNoRows = 6052,
  kTimestampScale = 6055,
  kNegativeScale = 6056,
  kTooManyBoundColumns = 6057,
  kTooManyParameters = 6058,
  kTypeUnsupported = 6059,
  kNotNullRemoved = 6063,
  kOnlyFetchNext = 6064,
  kWarningWord = 6066,
  kMaxLengthLowered = 6067,
  kPasswordTooLong = 6069,
  kDataTruncated = 6070,
  kNumericOverflow = 6071,
  kInColumn = 6072,
  kInParameter = 6073,
  kDefaultParameterUnsupported = 6074,
  kParamOptionsNeedBufferLength = 6075,
  kLiteralTooLong = 6076,
  kAdjustingNotForUpdate = 6077,
  kEscapeValueNotQuoted = 6079,
  kRowChangeOnJoin = 6080,
  kColumnAliasing = 6081,
  kNoProcedureParameters = 6083,
  kTemporaryFileWrite = 6084,
  kXmlNeedsStaticCursor = 6085,
  kTranscodingTruncated = 6086,
  kTranscodingIncomplete = 6087,
  kTranscodingFailed = 6088,
  kTranscodingTablesUnusable = 6089,
  kUnknownCodePageNumber = 6090,
  kLongColumnCutInCache = 6096,
  kAlternateServerUsed = 6097,
  kFailoverUnsupported = 6098,
  kAlternateServersSyntax = 6099,
  kAlternateServersInvalidAttribute = 6100,
  kAlternateServersRepeatedAttribute = 6101,
  kAlternateServersMissingAttribute = 6102,
  kFailoverNeedsNoPrompt = 6103,
  kCurrentOfAmbiguous = 6110,
  kCurrentOfOtherTable = 6111,
  kLaterSetsNotRun = 6112,
  kXmlValueCut = 6113,
  kMalformedText = 6114,
  kNoSuchAppCodePage = 6115,
  kXmlCharacterReplaced = 6116,
  kNotARegularFile = 6117,
  kArrayForgotten = 6118,
  kColumnNotStored = 6119,
  kUnseenEndReplaced = 6120,
};
}  // namespace message

}  // namespace odbc
