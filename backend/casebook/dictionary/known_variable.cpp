/*
 * Follows one variable while its identity and name change. as() takes the identity and name now
 * seen and returns the next record, leaving the old one alone. If neither fits the variable any
 * more, describedAsOther() sets its own name and identity aside, and itself() brings them back.
 * The two comparisons decide whether records mean the same variable or merely have an identity in
 * common.
 */
#include "backend/casebook/dictionary/known_variable.h"

#include <algorithm>

#include "backend/casebook/dictionary/name_list.h"
#include "casebook/variable.h"

namespace casebook {

KnownVariable KnownVariable::as(LocallyUniqueID id, const char* newName, bool isRenamed) const {
  KnownVariable next{first,   firstName.empty() ? newName : firstName, id,
                     newName, givenName.empty() ? newName : givenName, isOfAnother};
  // Renaming a variable that belongs to another makes it one in its own right, with a new first
  // identity.
  if (isOfAnother && !sameName(newName, name)) next.first = DORV_VariableImpl::newIdentity();
  if (isOfAnother || id == first || (!isItself && id == ownIdentity)) return next;
  const bool hasOwnName = sameName(newName, isItself ? name : ownName);
  // Who takes another's description once more doesn't rename the variable.
  const bool isStillItself = isItself && id == present && (isRenamed || !isDescribedAsOther);
  if (!hasOwnName && !isStillItself) return describedAsOther(id, newName);
  next.isDescribedAsOther = isDescribedAsOther && id == present;
  return next;
}

KnownVariable KnownVariable::describedAsOther(LocallyUniqueID id,
                                              const std::string& newName) const {
  return {.first = first,
          .firstName = firstName,
          .present = id,
          .name = newName,
          .givenName = givenName,
          .isOfAnother = isOfAnother,
          .isDescribedAsOther = true,
          .isItself = false,
          .ownName = isItself ? name : ownName,
          .ownIdentity = isItself ? identities().back() : ownIdentity};
}

KnownVariable KnownVariable::itself() const {
  return isItself ? *this : KnownVariable{first, firstName, ownIdentity, ownName, givenName};
}

bool KnownVariable::isSameAs(const KnownVariable& other) const {
  // An empty first name is no evidence against a match, so it fits any name.
  return first == other.first && isItself && other.isItself &&
         (firstName.empty() || other.firstName.empty() || sameName(firstName, other.firstName));
}

bool KnownVariable::sharesIdentityWith(const KnownVariable& other) const {
  // Looks at both ends of the other's list, which therefore must not be empty.
  const auto others = other.identities();
  return std::ranges::any_of(identities(),
                             [&](auto id) { return id == others.front() || id == others.back(); });
}

}  // namespace casebook
