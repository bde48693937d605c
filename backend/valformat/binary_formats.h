// The formats whose fields hold bytes, or bytes in hexadecimal digits.
#pragma once

#include "backend/valformat/field.h"

namespace valformat {

NumberWriter writeInteger;  // IB, PIB
NumberReader readInteger;
NumberWriter writeIntegerInHex;  // PIBHEX
NumberReader readIntegerInHex;
NumberWriter writePacked;  // P, PK
NumberReader readPacked;
NumberWriter writeReal;  // RB
NumberReader readReal;

NumberWriter writeRealInHex;  // RBHEX
int readRealInHex(std::string_view text, Format format, void* cell);

// A and AHEX. A string that is read fills whole cells, with blanks at the end.
int writeString(const void* cells, Format format, Field field);
int readString(std::string_view text, Format format, void* cells);
int writeStringInHex(const void* cells, Format format, Field field);
int readStringInHex(std::string_view text, Format format, void* cells);

}  // namespace valformat
