// Loading a translation library and holding it to its contract.
#include "odbc/framework/connection/translation_library.h"

#include "odbc/framework/connection/connection.h"
#include "platform/text.h"

namespace odbc {

std::unique_ptr<TranslationLibrary> TranslationLibrary::load(const std::string& name) {
  auto loaded = std::make_unique<TranslationLibrary>();
  if ((loaded->library_ = platform::Library::load(name))) {
    loaded->functions_[kToDriver] = loaded->library_.find<Function>("SQLDataSourceToDriver");
    loaded->functions_[kToDataSource] = loaded->library_.find<Function>("SQLDriverToDataSource");
  }
  if (loaded->functions_[kToDriver] && loaded->functions_[kToDataSource]) return loaded;
  basePostError(SqlState::kIM009);
  return nullptr;
}

bool TranslationLibrary::translate(Direction direction, SQLUINTEGER option, SQLSMALLINT sqlType,
                                   std::span<char> bytes) const {
  if (bytes.size() > INT32_MAX) return postFailure(SqlState::kHY090);
  const auto size = static_cast<SQLINTEGER>(bytes.size());
  char error[512] = {};
  SQLSMALLINT errorLength = 0;
  SQLINTEGER length = 0;
  const bool done = functions_[direction](option, sqlType, bytes.data(), size, bytes.data(), size,
                                          &length, error, sizeof error, &errorLength);
  if (!done || errorLength != 0) {
    return postFailure(SqlState::kHY000, message::kTranslationFailed,
                       std::string_view(error, strnlen(error, sizeof error)));
  }
  return length == size || postFailure(SqlState::kHY000, message::kTranslationSizeDiffers);
}

bool BaseConnection::loadTranslationLibrary(std::u16string_view name) {
  translation_.reset();
  if (name.empty()) return true;
  translation_ = TranslationLibrary::load(platform::toUtf8(name));
  return translation_ != nullptr;
}

bool BaseConnection::translateDataSourceToDriver(SQLSMALLINT sqlType, std::span<char> bytes) {
  return !translation_ ||
         translation_->translate(TranslationLibrary::kToDriver, translationOption_, sqlType, bytes);
}

bool BaseConnection::translateDriverToDataSource(SQLSMALLINT sqlType, std::span<char> bytes) {
  return !translation_ || translation_->translate(TranslationLibrary::kToDataSource,
                                                  translationOption_, sqlType, bytes);
}

}  // namespace odbc
