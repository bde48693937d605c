// Converting an application's value for sending: it is read as the kind of its C type, checked by
// passing through the kind of its SQL type, and written as the kind that the driver wants.
#include "odbc/framework/conversion/parameters.h"

#include <algorithm>

#include "odbc/base/numbers.h"
#include "odbc/framework/conversion/date_time.h"
#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/intervals.h"
#include "odbc/framework/conversion/transcoding.h"
#include "platform/text.h"

namespace odbc {
namespace {

using enum BaseValueKind;
using Length = std::optional<size_t>;

constexpr size_t kMaxText = 256;

// The conversion of one value.
class ParameterConversion {
 public:
  ParameterConversion(const ConversionContext& context, const SqlTypeDescription& type,
                      BaseValueKind targetKind, std::span<char> target)
      : context_(context),
        type_(type),
        rules_{Purpose::kParameter, context.odbc2, context.converters, context.refusesLoss},
        encoding_(type.encoding ? type.encoding : kCodePageUtf8),
        precision_(std::min<SQLULEN>(type.size, INT16_MAX)),
        sizeLimit_(type.size && !isLongType(type.sqlType) ? type.size : SIZE_MAX),
        targetKind_(targetKind),
        target_(target) {}

  Length convert(const CValue& value) {
    const size_t fixedSize = baseCTypeSize(value.cType);
    const std::string_view bytes(static_cast<const char*>(value.data),
                                 fixedSize ? fixedSize : value.length);
    if (value.cType == SQL_C_BINARY) return fromBinary(bytes);
    if (value.cType == SQL_C_NUMERIC) return fromNumeric(value);
    if (isIntervalType(value.cType)) return fromInterval(value);
    const SourceValue source{baseCTypeKind(value.cType, type_.isUnsigned), bytes,
                             context_.encodingOf(value.cType)};
    if (isDateTimeKind(source.kind) && !checkDateTime(source)) return std::nullopt;
    return send(source);
  }

 private:
  // ---- Reading the C type ----

  bool checkDateTime(const SourceValue& source) const {
    const SQL_TIMESTAMP_STRUCT fields = fieldsOf(source);
    const bool dateIsValid = source.kind == kTime || isValidDate(fields);
    if (dateIsValid && isValidTime(fields)) return true;
    const bool isOverflow = (context_.odbc2 || isCharacterType(type_.sqlType)) &&
                            (dateIsValid || source.kind != kTimestamp);
    refuse(isOverflow ? SqlState::k22008 : SqlState::k22007);
    return false;
  }

  Length fromNumeric(const CValue& value) {
    const auto numeric = loadValue<SQL_NUMERIC_STRUCT>(value.data);
    const int scale = value.numericScale.value_or(numeric.scale);
    if (scale < INT16_MIN + kMaxUInt128Digits + 1) return refuse(SqlState::k22003);
    const BaseDigitRecord number =
        digitsOfInteger(loadValue<UInt128>(numeric.val), numeric.sign == 0, scale);
    return send(SourceValue::of(kDigitRecord, number));
  }

  Length fromInterval(const CValue& value) {
    std::optional<Interval> interval = loadValue<Interval>(value.data);
    int code = baseIntervalCode(value.cType);
    if (isIntegerType(type_.sqlType) || isDecimalType(type_.sqlType)) {
      return send(SourceValue::of(kDigitRecord, numberOfInterval(code, *interval)));
    }
    if (const int wanted = baseIntervalCode(type_.sqlType); wanted && wanted != code) {
      interval = baseConvertInterval(code, *interval, wanted);
      if (!interval) return std::nullopt;
      code = wanted;
    }
    char literal[kMaxIntervalLiteral];
    const Length length =
        baseFormatIntervalLiteral(code, *interval, precision_, type_.scale, literal);
    return length ? sendText({kChar, {literal, *length}}) : length;
  }

  // For a text or binary column the bytes are the value. For any other they must be the SQL type's
  // own form in memory, such as the four bytes of an INTEGER.
  Length fromBinary(std::string_view bytes) {
    const BaseValueKind form = isDecimalType(type_.sqlType) ? kPackedDecimal
                               : type_.sqlType == SQL_BIT   ? kUInt8
                                                            : ownKind();
    // Wide text is delivered in UTF-16, and so comes back in it.
    if (isWideCharacterType(type_.sqlType) && !kvIsUtf16(encoding_))
      return sendText({kChar, bytes, kCodePageUtf16Le});
    if (form == kChar || form == kBinary) {
      const bool asHexadecimal = form == kBinary && targetKind_ == kChar;
      size_t limit = asHexadecimal ? targetCharacters() / 2 : target_.size();
      if (isLengthFieldType(type_.sqlType)) limit = std::min(limit, sizeLimit_);
      if (bytes.size() > limit && !reportCut()) return std::nullopt;
      bytes = bytes.substr(0, limit);
      if (asHexadecimal) return sendAsHexadecimal(bytes);
      const size_t length = bytes.copy(target_.data(), limit);
      return form == kChar ? checkText(encoding_, length) : length;
    }
    const size_t expected = form == kPackedDecimal ? precision_ / 2 + 1 : baseKindSize(form);
    const bool mayBeShort = form == kPackedDecimal && targetKind_ == kDigitRecord;
    if (bytes.size() > expected || (bytes.size() < expected && !mayBeShort)) {
      basePostError(SqlState::k22003, message::kBinaryParameterSize)
          .addParam(expected)
          .addParam(bytes.size());
      return std::nullopt;
    }
    return send({form, bytes, kCodePageUtf8, type_.scale});
  }

  // ---- Passing through the SQL type ----

  Length send(const SourceValue& source) {
    const SQLSMALLINT sqlType = type_.sqlType;
    const BaseValueKind kind = ownKind();
    if (isIntervalType(sqlType)) {
      return source.kind == kChar ? sendIntervalText(source) : write(source, 0, kMaxText);
    }
    if (kind == kBinary) return sendHexadecimalText(source);
    if (source.kind == kChar && (kind == kChar || (kind == kGuid && targetKind_ == kChar))) {
      return sendText(source);
    }
    if (kind == kChar || kind == kGuid) {
      if (source.kind == kGuid) return write(source, 0, kMaxText);
      return write(source, isDateTimeKind(source.kind) ? kMaxFractionDigits : type_.scale,
                   kind == kChar ? sizeLimit_ : kMaxText);
    }
    if (isDateTimeKind(kind)) return sendDateTime(source, kind);
    if (isDecimalType(sqlType)) {
      if (targetKind_ == kPackedDecimal) return write(source, type_.scale, kMaxText);
      // Applications declare the size of the value, that of the column, or none. So a text or a
      // number keeps its digits, and the data source knows what its column holds.
      const bool hasDeclaredForm = source.kind == kDigitRecord || source.kind == kPackedDecimal;
      return writeThrough(kDigitRecord, source, type_.scale, kMaxText,
                          hasDeclaredForm ? precision_ : TargetValue::kAnyPrecision);
    }
    return writeThrough(kind, source, 0,
                        kind == kFloat    ? kMaxRealText
                        : kind == kDouble ? kMaxDoubleText
                                          : kMaxText);
  }

  // What stands between the first two apostrophes, if there are two.
  static std::optional<std::string_view> quotedPart(std::string_view text) {
    const size_t open = text.find('\''), close = text.find('\'', open + 1);
    if (close == text.npos) return std::nullopt;
    return text.substr(open + 1, close - open - 1);
  }

  Length sendDateTime(SourceValue source, BaseValueKind kind) {
    AsciiText text;
    if (source.kind == kChar) {
      if (!text.read(source, rules_)) return std::nullopt;
      source = {kChar, text.view()};
      // The text may be an escape clause, such as {ts '2024-06-03 14:05:09'}. A date or a time
      // takes its part of that.
      if (const auto quoted = quotedPart(text.view())) {
        source.bytes = kind == kDate ? quoted->substr(0, kDateTextLength) : *quoted;
        if (kind == kTime && quoted->size() >= kTimestampTextLength) {
          source.bytes = quoted->substr(kDateTextLength + 1, kTimeTextLength);
        }
      }
    }
    if (kind == kTime && targetKind_ == kTimeWithFraction) kind = targetKind_;
    return writeThrough(kind, source, type_.scale, kMaxText);
  }

  Length sendIntervalText(const SourceValue& source) {
    for (const CodePage page : {source.encoding, encoding_}) {
      if (kvIsUtf16(page) && page != kCodePageUtf16Le) return refuse(SqlState::kHY000);
    }
    AsciiText text;
    if (!text.read(source, rules_)) return std::nullopt;
    const auto quoted = quotedPart(text.view());
    return quoted ? sendText({kChar, *quoted}) : refuse(SqlState::k22018);
  }

  Length sendHexadecimalText(const SourceValue& source) {
    if (source.kind != kChar) return refuse(SqlState::k07006);
    std::string narrowed;
    std::string_view digits = source.bytes;
    if (source.encoding != kCodePageUtf8) {
      if (!baseTranscodeAll(source.encoding, digits, kCodePageUtf8, narrowed,
                            context_.converters)) {
        return std::nullopt;
      }
      digits = narrowed;
    }
    const size_t count = digits.size() / 2;
    const size_t room = targetKind_ == kChar ? targetCharacters() / 2 : target_.size();
    if (count > std::min(room, sizeLimit_)) return refuse(SqlState::k22001);
    if (!kvUnhexify(target_.data(), digits.substr(0, 2 * count))) {
      if (KvError* error = kvLastError(); error && error->messageId == message::kInvalidHexDigit) {
        error->state = SqlState::k22018;
      }
      return std::nullopt;
    }
    return targetKind_ == kChar ? sendAsHexadecimal({target_.data(), count}) : count;
  }

  // ---- Writing the driver's kind ----

  Length sendAsHexadecimal(std::string_view bytes) {
    std::string digits(2 * bytes.size(), '\0');
    kvHexify(digits.data(), bytes.data(), bytes.size());
    return sendText({kChar, digits});
  }

  Length sendText(const SourceValue& text) {
    const auto done =
        baseTranscodeBytes(text.encoding, text.bytes, encoding_, target_, context_.converters);
    if (!done || (done->truncated && !losesOnlyBlanks(text) && !reportCut())) return std::nullopt;
    return checkText(text.encoding, done->length);
  }

  // Old programs pad their texts with blanks up to the end of a buffer. To ODBC 2 the loss of those
  // is a warning even where others are refused.
  bool losesOnlyBlanks(const SourceValue& text) const {
    if (!context_.odbc2 || kvIsUtf16(text.encoding)) return false;
    const std::string_view kept = platform::withoutTrailingBlanks(text.bytes);
    std::string trial(target_.size(), '\0');
    const auto done =
        baseTranscodeBytes(text.encoding, kept, encoding_, trial, context_.converters);
    if (!done || done->truncated) return false;
    basePostWarning(SqlState::k01004);
    return true;
  }

  // Text that isn't valid in its code page would be stored with other characters in its place.
  Length checkText(CodePage from, size_t length) const {
    const std::string_view text(target_.data(), length);
    if (kvIsUtf16(from) || encoding_ != kCodePageUtf8 ||
        (from == kCodePageUtf8 ? platform::isValidUtf8(text) : text.find("\uFFFD") == text.npos))
      return length;
    basePostError(SqlState::k22018, message::kMalformedText).addParam(kvFormatNumberW(from));
    return std::nullopt;
  }

  // Converts to `kind` first, which checks the value against the SQL type: 70000 is refused for a
  // SMALLINT even if the driver wants it as a text.
  Length writeThrough(BaseValueKind kind, const SourceValue& source, int scale, size_t maxText,
                      int precision = TargetValue::kAnyPrecision) {
    char own[sizeof(BaseDigitRecord)];
    const auto written = baseConvertValue(
        source, {kind, kind == targetKind_ ? target_ : std::span(own), precision, scale}, rules_);
    if (!written) return std::nullopt;
    return kind == targetKind_ ? written->length
                               : write({kind, {own, written->length}}, scale, maxText);
  }

  Length write(const SourceValue& source, int scale, size_t maxText) {
    char text[4 * kMaxText];
    TargetValue target{targetKind_, target_, TargetValue::kAnyPrecision, scale};
    if (targetKind_ == kPackedDecimal) target.precision = precision_;
    if (targetKind_ == kChar)
      target.bytes = {text, std::min({maxText, targetCharacters(), sizeof text})};
    const auto written = baseConvertValue(source, target, rules_);
    if (!written) return std::nullopt;
    return targetKind_ == kChar ? sendText({kChar, {text, written->length}}) : written->length;
  }

  // Text or binary data that doesn't fit: an error for ODBC 3, a warning for ODBC 2.
  bool reportCut() const {
    const bool mayCut = !rules_.sendsOdbc3();
    kvPost(mayCut ? Severity::kWarning : Severity::kError,
           mayCut ? SqlState::k01004 : SqlState::k22001, message::kDefault);
    return mayCut;
  }

  BaseValueKind ownKind() const { return baseTransferKind(type_.sqlType, type_.isUnsigned); }
  size_t targetCharacters() const { return target_.size() / (kvIsUtf16(encoding_) ? 2 : 1); }

  const ConversionContext& context_;
  const SqlTypeDescription& type_;
  const ConversionRules rules_;
  const CodePage encoding_;
  const int precision_;
  const size_t sizeLimit_;  // a size of 0 sets none, nor does that of a long type
  const BaseValueKind targetKind_;
  const std::span<char> target_;
};

}  // namespace

std::optional<size_t> baseConvertCToSql(const ConversionContext& context, const CValue& value,
                                        const SqlTypeDescription& type, BaseValueKind targetKind,
                                        std::span<char> target) {
  return ParameterConversion(context, type, targetKind, target).convert(value);
}

}  // namespace odbc
