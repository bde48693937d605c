// PAM gets passwords only by asking for them in words. In a change, whether it asks for the old one
// first depends on the modules and on who we are, so the questions have to be read: they are put in
// the "C" locale, where those for the new password have the word "new".
#include "platform/passwords.h"

#include <locale.h>
#include <security/pam_appl.h>
#include <unistd.h>

#include <cstring>
#include <mutex>

#include "platform/text.h"

namespace platform {
namespace {

class UntranslatedMessages {
 public:
  UntranslatedMessages() : plain_(newlocale(LC_ALL_MASK, "C", {})), before_(uselocale(plain_)) {}
  UntranslatedMessages(const UntranslatedMessages&) = delete;
  ~UntranslatedMessages() {
    uselocale(before_);
    if (plain_) freelocale(plain_);
  }

 private:
  locale_t plain_, before_;
};

bool asksForNewPassword(const char* question) {
  return question && (strncasecmp(question, "new ", 4) == 0 || strcasestr(question, " new "));
}

PasswordVerdict::Kind kindOf(int result) {
  switch (result) {
    case PAM_SUCCESS: return PasswordVerdict::kAccepted;
    case PAM_USER_UNKNOWN: return PasswordVerdict::kUnknownUser;
    case PAM_AUTH_ERR: return PasswordVerdict::kWrongPassword;
    case PAM_NEW_AUTHTOK_REQD:
    case PAM_AUTHTOK_EXPIRED: return PasswordVerdict::kPasswordExpired;
    case PAM_ACCT_EXPIRED: return PasswordVerdict::kAccountExpired;
    default: return PasswordVerdict::kOther;
  }
}

// Begins by checking password and account.
class PamTransaction {
 public:
  PamTransaction(const char* service, const char* user, const char* password)
      : password_(password) {
    if (*password == '\0') return;
    result_ = pam_start(service, user, &conversation_, &handle_);
    if (result_ == PAM_SUCCESS) result_ = pam_authenticate(handle_, PAM_DISALLOW_NULL_AUTHTOK);
    isAuthenticated_ = result_ == PAM_SUCCESS;
    if (isAuthenticated_) result_ = pam_acct_mgmt(handle_, PAM_DISALLOW_NULL_AUTHTOK);
  }
  PamTransaction(const PamTransaction&) = delete;
  ~PamTransaction() {
    if (handle_) pam_end(handle_, result_);
  }

  void changeTo(const char* newPassword) {
    const bool isExpired = result_ == PAM_NEW_AUTHTOK_REQD;
    if (!isAuthenticated_ || (result_ != PAM_SUCCESS && !isExpired)) return;
    newPassword_ = newPassword;
    // The lock on the password files keeps out other processes, but not other threads.
    static std::mutex changes;
    const std::lock_guard lock(changes);
    // An empty password would shut its owner out.
    result_ = *newPassword ? pam_chauthtok(handle_, isExpired ? PAM_CHANGE_EXPIRED_AUTHTOK : 0)
                           : PAM_AUTHTOK_ERR;
    // That is how the usual module says that it may not write the password files, and what the
    // usual rules make of that.
    const bool isSilent = result_ == PAM_AUTHTOK_ERR && *newPassword && errors_.empty();
    if ((result_ == PAM_AUTHTOK_LOCK_BUSY || isSilent) && geteuid() != 0)
      errors_ += ": only a program that runs as root can change passwords here, or passwd";
  }

  PasswordVerdict verdict() const {
    const void* user = nullptr;
    if (result_ == PAM_SUCCESS) pam_get_item(handle_, PAM_USER, &user);
    // Usual service files give this answer also for an account that is barred or has expired.
    const bool isRefusedAnyway = isAuthenticated_ && result_ == PAM_AUTH_ERR;
    const std::string& told = errors_.empty() ? notes_ : errors_;
    return {isRefusedAnyway ? PasswordVerdict::kOther : kindOf(result_),
            pam_strerror(handle_, result_) + told, !told.empty(),
            std::string(viewOf(static_cast<const char*>(user)))};
  }

 private:
  // PAM frees the answers.
  static int answer(int count, const pam_message** messages, pam_response** result, void* self) {
    auto& transaction = *static_cast<PamTransaction*>(self);
    // A question whose answer would be shown is not for a password, and we have no other answer.
    for (int i = 0; i < count; ++i)
      if (messages[i]->msg_style == PAM_PROMPT_ECHO_ON) return PAM_CONV_ERR;
    if (count <= 0) return PAM_CONV_ERR;
    auto* answers = static_cast<pam_response*>(calloc(count, sizeof(pam_response)));
    if (!answers) return PAM_BUF_ERR;
    for (int i = 0; i < count; ++i) {
      if (messages[i]->msg_style != PAM_PROMPT_ECHO_OFF) {
        transaction.listen(*messages[i]);
        continue;
      }
      const bool wantsNew = transaction.newPassword_ && asksForNewPassword(messages[i]->msg);
      answers[i].resp = strdup(wantsNew ? transaction.newPassword_ : transaction.password_);
    }
    *result = answers;
    return PAM_SUCCESS;
  }

  void listen(const pam_message& message) {
    std::string_view text = trim(viewOf(message.msg));
    if (text.ends_with('.')) text.remove_suffix(1);
    if (!text.empty())
      (message.msg_style == PAM_ERROR_MSG ? errors_ : notes_).append(": ").append(text);
  }

  const UntranslatedMessages untranslated_;
  const char* const password_;
  const char* newPassword_ = nullptr;
  const pam_conv conversation_{answer, this};
  pam_handle_t* handle_ = nullptr;
  int result_ = PAM_AUTH_ERR;
  bool isAuthenticated_ = false;
  std::string errors_, notes_;  // what the modules told the user
};

}  // namespace

PasswordVerdict checkPassword(const char* service, const char* user, const char* password) {
  return PamTransaction(service, user, password).verdict();
}

PasswordVerdict changePassword(const char* service, const char* user, const char* password,
                               const char* newPassword) {
  PamTransaction transaction(service, user, password);
  transaction.changeTo(newPassword);
  return transaction.verdict();
}

}  // namespace platform
