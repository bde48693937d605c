// The catalogue is loaded when the first text is asked for.
#include "admin/net/failure.h"

#include <algorithm>

#include "platform/text.h"
#include "svclayer/runtime/owned.h"

namespace net {

std::string textOf(Message message, const std::string& parameter) {
  constexpr size_t kLongestText = 8192;
  static const svclayer::Owned<MSGWICU_Handle> catalogue = [] {
    svclayer::Owned<MSGWICU_Handle> handle(MSGWICU_Create(nullptr));
    MSGWICU_Init(handle.get(), kMessageLibrary, "ccore", nullptr);
    return handle;
  }();
  std::u16string text(kLongestText, 0);
  MSGWICU_MessageU2_Get_Args(catalogue.get(), message.module, message.number, "", text.data(),
                             text.size() * sizeof(char16_t), nullptr, parameter.c_str());
  return platform::toUtf8(text.c_str());
}

Failure::Failure(Message message, Details details, const char* function, uint32_t line) {
  add(message, std::move(details), function, line);
}

Failure& Failure::add(Message message, Details details, const char* function, uint32_t line) {
  records_.push_back({message, std::move(details), function, line});
  return *this;
}

Failure& Failure::because(Abort cause) {
  abort = cause;
  return *this;
}

Failure& Failure::shownAs(Diagnostic shown) {
  diagnostic = shown;
  return *this;
}

bool Failure::has(Message message) const {
  return std::ranges::find(records_, message, &Record::message) != records_.end();
}

const char* Failure::what() const noexcept try {
  const auto append = [&](const std::string& sentence) {
    if (!text_.empty()) text_ += text_.ends_with('.') ? " " : ". ";
    text_ += sentence;
  };
  text_.clear();
  for (const Record& record : records_)
    if (record.details.isForUser || diagnostic == Diagnostic::kNone)
      append(textOf(record.message, record.details.parameter));
  if (diagnostic != Diagnostic::kNone) append(textOf(diagnostic));
  return text_.c_str();
} catch (const std::bad_alloc&) {
  return "Network problem";
}

void Failure::report(ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* diagnostics) const {
  const auto push = [](ERRLIB_ErrorStack* stack, const Record& record) {
    const Details& details = record.details;
    ERRLIB_ErrorStack_AddError(stack, details.severity, record.message.number,
                               record.message.module, nullptr, details.call, record.function,
                               record.line,
                               details.parameter.empty() ? nullptr : details.parameter.c_str());
  };
  for (const Record& record : records_) {
    push(errors, record);
    if (record.details.isForUser && diagnostics != errors) push(diagnostics, record);
  }
  if (diagnostic != Diagnostic::kNone)
    push(diagnostics, {diagnostic, {}, records_.empty() ? nullptr : records_.back().function, 0});
}

Failure systemFailure(const char* call, int error, const char* function, uint32_t line) {
  return Failure({svclayer::kTcpModule, static_cast<uint32_t>(error)}, {.call = call}, function,
                 line);
}

}  // namespace net
