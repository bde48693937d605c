// Which variable is which, while names, identities and whole dictionaries change. A dictionary's
// change moves no cells of the cases that exist, so whoever shows them has to know whether a
// variable is still the one whose values they have.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "casebook/identity.h"

namespace casebook {

// What a variable is known as. A change gives the variable another one of these, so the copies of a
// dictionary can share them.
struct KnownVariable {
  // The identity and the name that it came with, and never loses. A copy that got another name
  // before it came is another variable.
  LocallyUniqueID first;
  std::string firstName;
  LocallyUniqueID present;  // its description's
  std::string name;
  std::string givenName;  // that it had when its dictionary was made, or copied from another
  // It came with another source's dictionary, which nobody has put right yet. So it is whoever has
  // its name at its place.
  bool isOfAnother = false;
  // Its description came from a variable that is called otherwise. It isn't itself until its name
  // or its identity is put right.
  bool isDescribedAsOther = false;
  bool isItself = true;
  // Either of these would put it right, and so does its first identity.
  std::string ownName = {};
  LocallyUniqueID ownIdentity = {};

  static KnownVariable made(LocallyUniqueID id, const std::string& name) {
    return {id, name, id, name, name};
  }
  // After it got this identity and name.
  KnownVariable as(LocallyUniqueID id, const char* newName, bool isRenamed) const;
  KnownVariable describedAsOther(LocallyUniqueID id, const std::string& newName) const;
  // As it is when its name and identity are put right.
  KnownVariable itself() const;
  bool isSameAs(const KnownVariable& other) const;
  // By which others can have its description. Another's says nothing of a variable.
  std::array<LocallyUniqueID, 2> identities() const {
    return {isItself ? first : present, isItself && isDescribedAsOther ? first : present};
  }
  bool sharesIdentityWith(const KnownVariable& other) const;
};

struct CasePlace {
  std::shared_ptr<const KnownVariable> variable;
  int end;  // the cell after it
  int type;
};

// Where the variables lie in cases that were made while a dictionary had this version.
struct CasePlaces {
  std::uint64_t version = 0;
  std::vector<CasePlace> places = {};

  int cells() const { return places.empty() ? 0 : places.back().end; }
};

}  // namespace casebook
