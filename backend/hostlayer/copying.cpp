// The string functions that copy, cut and trim, and those for paths.
#include "backend/hostlayer/encodings.h"
#include "backend/hostlayer/forms.h"
#include "hostlayer/strings.h"

using namespace hostlayer;

namespace {

// Counted in units without the zero, so a target for a part needs room for 256.
constexpr int kLongestPathPart = 255;

// Copies `length` units and fills up to `size`.
template <typename Unit>
Unit* copyAndFill(Unit* target, int size, const Unit* source, int length, char filler) {
  // The length must not exceed the size. If both are equal no filler is written, and so no zero
  // either.
  std::fill(copyUnits(target, source, length), target + size, filler);
  return target;
}

template <typename Unit>
Unit* copyAndTerminate(Unit* target, const Unit* source, int length) {
  // The one unit beyond the text is the filler, which makes it the terminating zero.
  return copyAndFill(target, length + 1, source, length, '\0');
}

// What a text is cut to: in a code page, it also ends before the first broken character.
template <typename Encoding>
int cutLength(const Encoding& encoding, const UnitOf<Encoding>* text, int room) {
  return Encoding::kIsCodePage ? wellFormedPrefix(encoding, text, room)
                               : encoding.wholePrefix(text, room);
}

template <typename Unit>
Unit* copyText(const auto& encoding, Unit* target, const Unit* source) {
  // Nothing limits the copy, so the target must have room for the text and its zero.
  return copyAndTerminate(target, source, encoding.wholePrefix(source, kUnbounded));
}

template <typename Encoding, typename Unit>
Unit* copyWithin(const Encoding& encoding, Unit* target, const Unit* source, int size) {
  // In a code page a null source leaves the target untouched. In the other encodings it is passed
  // on to wholePrefix.
  if (!target || size <= 0 || (Encoding::kIsCodePage && !source)) return target;
  // The rest of the target is filled with zeros. A text that takes up the whole size gets none, so
  // the result need not be terminated.
  return copyAndFill(target, size, source, encoding.wholePrefix(source, size), '\0');
}

template <typename Encoding, typename Unit>
Unit* copyCharacters(const Encoding& encoding, Unit* target, const Unit* source, int count) {
  if (!target || count <= 0 || (Encoding::kIsCodePage && !source)) return target;
  const LeadingCharacters found = leadingCharacters(encoding, source, count);
  // The count is in characters, but a code page pads to that many units. For one character of two
  // bytes and one of one byte with a count of 5, a code page adds 5 - 3 = 2 zeros and other
  // encodings 5 - 2 = 3. Long characters can make the difference negative, hence the lower limit
  // of 0.
  const int zeros = std::max(count - (Encoding::kIsCodePage ? found.length : found.count), 0);
  return copyAndFill(target, found.length + zeros, source, found.length, '\0');
}

template <typename Unit>
Unit* copyTerminatedWithin(const auto& encoding, Unit* target, const Unit* source, int size) {
  if (!target || size <= 0) return target;
  // One unit is held back, so the result is terminated whatever the length of the source. With a
  // size of 1 only the zero is written.
  return copyAndFill(target, size, source, cutLength(encoding, source, size - 1), '\0');
}

template <typename Unit>
Unit* append(const auto& encoding, Unit* target, const Unit* source, int length) {
  // The length limits what is added, not the total. The target must hold its old text, the added
  // part and a zero. A null target is returned as it is.
  if (target)
    copyAndTerminate(target + lengthWithin(target), source,
                     encoding.wholePrefix(source, roomOf(length)));
  return target;
}

template <typename Unit>
Unit* copyToField(const auto& encoding, Unit* target, int width, const Unit* source, int length) {
  if (!target || width <= 0) return target;
  // A field has a fixed width, is filled with blanks and gets no zero. Both the width and the
  // source length limit the text, and a character that would cross the limit is left out.
  return copyAndFill(target, width, source,
                     encoding.wholePrefix(source, std::min(width, roomOf(length))), ' ');
}

template <typename Unit>
Unit* truncate(const auto& encoding, Unit* text, int length) {
  // Cuts in place by writing a zero. The cut may come before the given length so that no character
  // is split.
  if (text) text[cutLength(encoding, text, roomOf(length))] = 0;
  return text;
}

template <typename Encoding, typename Unit>
Unit* replaceCharacter(const Encoding& encoding, Unit* text, int position, int unit) {
  // The position counts units, not characters, and must lie before the terminating zero.
  if (position < 0 || position >= lengthWithin(text)) return nullptr;
  // The position may be in the middle of a character, so the whole character around it is
  // replaced. In 932, position 1 of a text of two two-byte characters replaces bytes 0 and 1, and
  // three bytes remain.
  Unit* start = text + encoding.startOf(text, position);
  Character character = encoding.decode(start, kUnbounded);
  // A broken character has no dependable extent in a code page, so just the unit at the position
  // is replaced.
  if (Encoding::kIsCodePage && !character.isWellFormed) {
    start = text + position;
    character.length = 1;
  }
  const Unit* const rest = start + character.length;
  *start = static_cast<Unit>(unit);
  // The tail moves left over the units that are no longer needed. Source and target can overlap in
  // this copy.
  copyAndTerminate(start + 1, rest, lengthWithin(rest));
  return text;
}

// No code page has white space among its trail bytes.
template <typename Encoding, typename Unit>
Unit* trim(const Encoding&, Unit* text) {
  const auto isWhite = [](Unit unit) {
    // A tab counts as white space only outside the code pages.
    return unit == ' ' || unit == '\r' || unit == '\n' || (unit == '\t' && !Encoding::kIsCodePage);
  };
  if (!text) return nullptr;
  // The end is cut in place, while the start is only skipped. The result may therefore point into
  // the text and must not be used to free it. If all is white, the zero lands at the start and
  // stops the second loop.
  Unit* end = text + lengthWithin(text);
  while (end > text && isWhite(end[-1])) --end;
  *end = 0;
  while (isWhite(*text)) ++text;
  return text;
}

// Nor "/" or ".".
template <typename Unit>
Unit* makePath(Unit* path, const Unit* folder, const Unit* name, const Unit* extension) {
  Unit* end = copyUnits(path, folder, lengthWithin(folder));
  // An empty folder gets no slash, which would turn a relative path into one from the root.
  if (end > path && end[-1] != '/') *end++ = '/';
  end = copyUnits(end, name, lengthWithin(name));
  // The dot is added only if the extension is not empty and lacks one: "a", "b" and "c" give
  // "a/b.c", as do "a/", "b" and ".c".
  if (extension && *extension && *extension != '.') *end++ = '.';
  copyAndTerminate(end, extension, lengthWithin(extension));
  return path;
}

template <typename Unit>
void splitPath(const auto& encoding, const Unit* path, Unit* drive, Unit* folder, Unit* name,
               Unit* extension) {
  const auto write = [&](Unit* target, std::basic_string_view<Unit> part) {
    // Only a part longer than the limit goes through the encoding, which ends it at a whole
    // character. Shorter ones are copied as they are.
    const int length = sizeOf(part) <= kLongestPathPart
                           ? sizeOf(part)
                           : encoding.wholePrefix(part.data(), kLongestPathPart);
    // Null targets are skipped, so a caller can ask for some of the parts only.
    if (target) copyAndTerminate(target, part.data(), length);
  };
  const auto whole = textOf(path, -1);
  // Without a slash rfind gives npos, and adding 1 wraps to 0, so the whole path is the file name.
  const size_t nameStart = whole.rfind('/') + 1;
  const auto fileName = whole.substr(nameStart);
  // Without a dot npos is limited to the size, which leaves the extension empty. The last dot
  // decides: "a/b.tar.gz" gives "a/", "b.tar" and ".gz", and the folder and extension keep their
  // slash and dot.
  const size_t dot = std::min(fileName.rfind('.'), fileName.size());
  // There are no drives in these paths, so this target gets an empty text.
  write(drive, {});
  write(folder, whole.substr(0, nameStart));
  write(name, fileName.substr(0, dot));
  write(extension, fileName.substr(dot));
}

}  // namespace

// IN_ with the name of the form supplies the encoding as the first argument of the template.
// makePath goes without, as it only joins whole texts. Its drive parameter has no name because it
// is ignored.
#define DEFINE_FORM(FORM, Unit)                                                              \
  Unit* DORVMBstrcpy_##FORM(Unit* target, const Unit* source) {                              \
    return IN_##FORM(copyText, target, source);                                              \
  }                                                                                          \
  Unit* DORVMBstrncpy_##FORM(Unit* target, const Unit* source, int size) {                   \
    return IN_##FORM(copyWithin, target, source, size);                                      \
  }                                                                                          \
  Unit* DORVMBstrnccpy_##FORM(Unit* target, const Unit* source, int count) {                 \
    return IN_##FORM(copyCharacters, target, source, count);                                 \
  }                                                                                          \
  Unit* DORVMBzstncpy_##FORM(Unit* target, const Unit* source, int size) {                   \
    return IN_##FORM(copyTerminatedWithin, target, source, size);                            \
  }                                                                                          \
  Unit* DORVMBstrncat_##FORM(Unit* target, const Unit* source, int length) {                 \
    return IN_##FORM(append, target, source, length);                                        \
  }                                                                                          \
  Unit* DORVMBCopyToFixed_##FORM(Unit* target, int width, const Unit* source, int length) {  \
    return IN_##FORM(copyToField, target, width, source, length);                            \
  }                                                                                          \
  Unit* DORVMBStringTruncate_##FORM(Unit* text, int length) {                                \
    return IN_##FORM(truncate, text, length);                                                \
  }                                                                                          \
  Unit* DORVMBStringReplaceChar_##FORM(Unit* text, int position, int unit) {                 \
    return IN_##FORM(replaceCharacter, text, position, unit);                                \
  }                                                                                          \
  Unit* DORVMBstrtrim_##FORM(Unit* text) { return IN_##FORM(trim, text); }                   \
  Unit* DORVMBmakepath_##FORM(Unit* path, const Unit*, const Unit* folder, const Unit* name, \
                              const Unit* extension) {                                       \
    return makePath(path, folder, name, extension);                                          \
  }                                                                                          \
  void DORVMBsplitpath_##FORM(const Unit* path, Unit* drive, Unit* folder, Unit* name,       \
                              Unit* extension) {                                             \
    IN_##FORM(splitPath, path, drive, folder, name, extension);                              \
  }
// Each form gets the full set, so a function added to the macro exists for all of them at once.
FOR_EACH_FORM(DEFINE_FORM)
#undef DEFINE_FORM
