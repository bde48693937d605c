// The formats CCA to CCE, which write a number between texts of the user's choosing.
//
// A definition has four sections: negative prefix, prefix, suffix, negative suffix. Its first "."
// or "," parts them, and the other of the two is the decimal character. A single or double quote
// makes the next character an ordinary one. So "(,$,,)" writes -1234.5 as "($1,234.50)", and
// "-.. kr'.." as "-1.234,50 kr.".
#pragma once

#include <string>

#pragma GCC visibility push(default)

class customCurrency {
 public:
  // Returns 0 when `definition` is what `Get` gave before and not empty, else 1.
  int Set(const std::string& definition);
  std::string Get() const;
  // With the quotes that make `Set` read it back as it is.
  std::string GetEscaped() const;

  std::string prefix;
  std::string suffix;
  std::string negativePrefix;
  std::string negativeSuffix;
  std::string decimalCharacter;
  std::string separator;
};

// The five definitions of the process, and five slots that each save all of them; both are indexed
// 0 to 4. Changes exclude each other, but nobody may read or convert meanwhile.
class currencyFormat {
 public:
  virtual ~currencyFormat();

  // For an index or slot that doesn't exist these do nothing, and give 0, false or an empty text.
  virtual int Set(int index, const std::string& definition);
  virtual std::string Get(int index) const;
  virtual std::string GetEscaped(int index) const;
  virtual void GetLengths(int index, int& prefix, int& suffix, int& negativePrefix,
                          int& negativeSuffix) const;
  virtual bool Save(int slot);
  virtual bool Restore(int slot);

  // The first one for an index that doesn't exist.
  static const customCurrency& GetCCX(int index);
  static int getMaxCustomCurrencies();
};

#pragma GCC visibility pop
