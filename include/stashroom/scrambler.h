// Passwords in connection strings. Scrambling only disguises: it has no key, and whoever has this
// library can undo it. It keeps a password from a glance, not from an attacker.
#pragma once

#include <string>

#pragma GCC visibility push(default)

// Scrambles or unscrambles, in place, the value after the first "Password=". With `tryShortKey` a
// "PWD=" is taken in preference.
void OdbcEncryptPassword(std::string& connection, bool encrypt, bool tryShortKey);

extern "C" {
// Writes two printable characters for each byte, and a terminator, differently each time. None is
// a blank or in `excluded`, which may be null. The result is empty if these leave no way to write
// the text, which takes at least five of them.
void StringMerge_DORV(const char* clear, char* scrambled, const char* excluded);
// Writes half as many bytes and a terminator. A text of odd length gives an empty one.
void DORV_ShortString(const char* scrambled, char* clear);
}

// Overwrite a text that held a password, with "z" and with "q". No compiler can leave that out.
void WipeClean(std::string& text);
void WipeClean(char* text);

#pragma GCC visibility pop
