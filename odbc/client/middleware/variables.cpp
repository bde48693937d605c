// Every value is first read as a view of the reply. Most columns stop there; the others are then
// copied, or converted, into their arrays.
#include "odbc/client/middleware/variables.h"

#include <algorithm>

#include "odbc/client/middleware/chain.h"
#include "platform/bytes.h"
#include "platform/text.h"
#include "svclayer/runtime/conversions.h"

namespace odbc::middleware {
namespace {

using platform::loadUnaligned;

// Copies a value into the view's own bytes. The view then points into itself, so a copy of the
// view would still point at the original.
template <typename T>
[[gnu::always_inline]] inline void hold(CCValueView& view, const T& value) {
  std::memcpy(view.fixed, &value, sizeof value);
  view.data = view.fixed;
  view.length = sizeof value;
}

// The caller's arrays may lie at odd addresses, so the record is loaded into an aligned local
// before its typed address is passed on.
template <typename T>
void putRecord(STRM_Stream& stream, void (*put)(STRM_Stream*, const T*), const void* place) {
  const T value = loadUnaligned<T>(place);
  put(&stream, &value);
}

template <typename T>
void getRecord(STRM_Stream& stream, void (*get)(STRM_Stream*, T*), CCValueView& view) {
  // Zeroed first, so that the view gets defined bytes even if `get` writes nothing.
  T value{};
  get(&stream, &value);
  hold(view, value);
}

// Values of a fixed size are converted and held in the view, while Text, Binary and Decimal leave
// it pointing into the reply, so such a view is good only as long as the reply's bytes stay in
// place. A stream that runs short isn't noticed here; the callers check it once the whole row or
// parameter block has been read.
[[gnu::always_inline]] inline void getValue(STRM_Stream& stream, ValueType type,
                                            CCValueView& view) {
  std::string_view bytes;
  switch (type) {
    case ValueType::Int8: return hold(view, stream.getFixed<int8_t>());
    case ValueType::Int16: return hold(view, stream.getFixed<int16_t>());
    case ValueType::Int32: return hold(view, stream.getFixed<int32_t>());
    case ValueType::Real: return hold(view, stream.getFixed<float>());
    case ValueType::Double: return hold(view, stream.getFixed<double>());
    case ValueType::Time: return getRecord(stream, STRM_GetTime, view);
    case ValueType::Date: return getRecord(stream, STRM_GetDate, view);
    case ValueType::Timestamp: return getRecord(stream, STRM_GetTimestamp, view);
    case ValueType::Text: bytes = stream.getRawString(); break;
    case ValueType::Binary: bytes = stream.getBinary(); break;
    case ValueType::Decimal: {
      // A decimal has no length in front: its first byte, the precision, tells its size.
      const size_t size =
          svclayer::bcdSize(stream.remaining() ? stream.payload[stream.position] : 0);
      // If too few bytes are left, `bytes` stays empty and the view gets a null address with
      // length 0.
      if (const uint8_t* place = stream.take(size))
        bytes = {reinterpret_cast<const char*>(place), size};
    }
  }
  view.data = bytes.data();
  view.length = static_cast<uint32_t>(bytes.size());
}

// UTF-16 is read where it lies in the reply, which may be an odd address. It is then moved back by
// one byte, over the end of its length, which has already been read.
void alignWideText(CCValueView& view) {
  // A text at address 1001 moves to 1000 and keeps its length. This overwrites the reply, so the
  // same row can't be read from it a second time.
  if (reinterpret_cast<uintptr_t>(view.data) % alignof(char16_t) == 0) return;
  view.data =
      std::memmove(static_cast<char*>(const_cast<void*>(view.data)) - 1, view.data, view.length);
}

// The element of `row` in the caller's array or, if the caller gave none, in our own, which grows.
template <typename T>
T* placeOf(T* given, std::vector<T>& own, size_t row, size_t stride = 1) {
  // The caller's array is not checked for room: it must have at least `row + 1` elements.
  if (given) return given + row * stride;
  // With a stride of 10, row 2 needs 30 entries and starts at entry 20. Growing may move the
  // array, which makes addresses that CQGetVarDef gave out earlier stale.
  if (own.size() < (row + 1) * stride) own.resize((row + 1) * stride);
  return own.data() + row * stride;
}

// Returns false, and stores NULL, for a decimal that doesn't fit.
bool store(CCVariable& variable, size_t row, const CCValueView& view) {
  const CCVariableDescription& shape = variable.shape;
  char* value =
      placeOf(static_cast<char*>(shape.values), variable.ownValues, row, shape.elementSize);
  // The length is zeroed before anything can end the function early, so a NULL or a refused
  // decimal has length 0.
  uint32_t& length = *placeOf(shape.lengths, variable.ownLengths, row) = 0;
  int32_t& indicator = *placeOf(shape.indicators, variable.ownIndicators, row) = view.indicator;
  // For a NULL the element keeps whatever bytes it had, so readers must look at the indicator
  // first.
  if (indicator < 0) return true;
  // A decimal that lost its last bytes would be another number, so it is refused, whereas other
  // values are cut to the element.
  if (shape.type == ValueType::Decimal && view.length > shape.elementSize) {
    indicator = kNullIndicator;
    return false;
  }
  if (TransliterationHandle* handle = variable.transliterator) {
    const int32_t written =
        handle->ToLocal(handle, view.data, view.length, value, shape.elementSize, nullptr);
    // LAMBIC_Dispatch turns this exception into the NoMemory message.
    if (written < 0) throw std::bad_alloc();
    length = written;
  } else {
    // The stored length counts the bytes copied, not those received: 12 bytes for an element of 10
    // give 10.
    length = std::min(view.length, shape.elementSize);
    std::copy_n(static_cast<const char*>(view.data), length, value);
  }
  return true;
}

// The value follows its indicator in the stream only if that isn't negative. NULLs go through
// `store` too, so that the arrays show them.
bool getIntoArrays(STRM_Stream& stream, CCVariable& variable, size_t row) {
  CCValueView view;
  view.indicator = stream.getSigned();
  if (view.indicator >= 0) CCLDX_GetValue(stream, variable.shape.type, view);
  return store(variable, row, view);
}

bool isParameter(VariableKind kind) {
  return kind == VariableKind::Input || kind == VariableKind::Output ||
         kind == VariableKind::InputOutput;
}

// All kinds of parameter share one list, so their numbers run on across inputs and outputs. Any
// other kind but Column is refused.
Variables& variablesOf(CCWorkArea& work, VariableKind kind) {
  work.require(kind == VariableKind::Column || isParameter(kind), Message::BadKind);
  return kind == VariableKind::Column ? work.cursor().columns : work.cursor().parameters;
}

// Serves both CCVariableDescription and CCVarInfo. Only the addresses are kept, so the caller's
// arrays must outlive the requests that use them.
template <typename Source>
void CCCNTXT_Variable_SetBuffers(CCVariable& variable, const Source& source) {
  variable.shape.values = source.values;
  variable.shape.lengths = source.lengths;
  variable.shape.indicators = source.indicators;
}

// The bytes that one element needs at most. It is computed in 64 bits so that the caller can
// compare it with the limit before narrowing it. A text of length 100 with up to 3 bytes per
// character needs 300. For a text the transliterator must already be set.
uint64_t CCU_ValueSize(const CCVariable& variable) {
  const uint64_t length = variable.shape.length;
  switch (variable.shape.type) {
    case ValueType::Text:
      return length * variable.transliterator->LocalMaxCharSize(variable.transliterator);
    case ValueType::Decimal: return length / 2 + svclayer::bcdSize(0);
    default: return length;
  }
}

// Checks a description, settles its sizes and adds it to the cursor's list. The type is checked
// first because all later steps depend on it.
void CCCNTXT_Variable_Add(CCWorkArea& work, CCVariableDescription& description) {
  checkType(work, description.type, description.length);
  Variables& variables = variablesOf(work, description.kind);
  // Numbers start at 1, since findVariable takes 0 to mean a search by name. The caller finds the
  // number in its own description.
  description.number = static_cast<uint16_t>(variables.size() + 1);
  CCVariable variable{description, std::string(platform::viewOf(description.name))};
  CCVariableDescription& shape = variable.shape;
  shape.name = shape.serverCodePage = shape.clientCodePage = nullptr;
  if (shape.type == ValueType::Text) {
    const CodePagePair pair =
        work.connection().codePages.pair({description.clientCodePage, description.serverCodePage});
    variable.transliterator = CCLDX_GetTransliterator(work, pair);
    // True for UTF-16, whose smallest character has two bytes, and false for UTF-8.
    // CL_GetFetchedRow aligns only such texts.
    variable.travelsWide = variable.transliterator->RemoteMinCharSize(variable.transliterator) > 1;
  }
  const uint32_t fixedSize = CCU_FixedTypeSize(shape.type);
  // For these types the caller's length was not checked and is replaced here.
  if (fixedSize != 0) shape.length = fixedSize;
  // Zero asks for a derived size. This must come after the transliterator is set and the length is
  // settled, as both enter into it.
  if (shape.elementSize == 0) {
    const uint64_t size = CCU_ValueSize(variable);
    // A column that is read as a view has no element to fill, so the limit doesn't apply to it.
    work.require(size <= INT32_MAX || shape.view, Message::TooLarge);
    shape.elementSize = static_cast<uint32_t>(size);
  }
  // A size that the caller gave must hold the whole of a fixed type. For the other types
  // `fixedSize` is 0 and this passes.
  work.require(shape.elementSize >= fixedSize, Message::BadLength);
  // Added last, so that a variable refused above leaves the list unchanged.
  variables.push_back(std::move(variable));
}

// Number 3 is the entry at index 2, and 0 searches by name, where the first of several equal names
// wins.
CCVariable& findVariable(CCWorkArea& work, const CCVarInfo& info, uint16_t number) {
  Variables& variables = variablesOf(work, info.kind);
  work.require(number <= variables.size(), Message::NoSuchVariableNumber);
  if (number != 0) return variables[number - 1];
  const auto found = std::ranges::find(variables, platform::viewOf(info.name), &CCVariable::name);
  work.require(info.name && found != variables.end(), Message::NoSuchVariableName);
  return *found;
}

}  // namespace

uint32_t CCU_FixedTypeSize(ValueType type) {
  switch (type) {
    case ValueType::Int8: return sizeof(int8_t);
    case ValueType::Int16: return sizeof(int16_t);
    case ValueType::Int32: return sizeof(int32_t);
    case ValueType::Real: return sizeof(float);
    case ValueType::Double: return sizeof(double);
    case ValueType::Time: return sizeof(STRM_Time);
    case ValueType::Date: return sizeof(STRM_Date);
    case ValueType::Timestamp: return sizeof(STRM_Timestamp);
    // Text, Binary and Decimal: callers take 0 to mean that the length decides.
    default: return 0;
  }
}

void checkType(CCWorkArea& work, ValueType type, int64_t length) {
  work.require(isValid(type), Message::BadType);
  work.require(CCU_FixedTypeSize(type) != 0 || (length >= 0 && length <= INT32_MAX),
               Message::BadLength);
}

// Only Text and Binary use `length`. A decimal's size has to come from its own bytes, as
// STRM_PutBCD is given nothing else.
void CCLDX_PutValue(STRM_Stream& stream, ValueType type, const void* value, uint32_t length) {
  switch (type) {
    case ValueType::Int8: return stream.putFixed(loadUnaligned<int8_t>(value));
    case ValueType::Int16: return stream.putFixed(loadUnaligned<int16_t>(value));
    case ValueType::Int32: return stream.putFixed(loadUnaligned<int32_t>(value));
    case ValueType::Real: return stream.putFixed(loadUnaligned<float>(value));
    case ValueType::Double: return stream.putFixed(loadUnaligned<double>(value));
    case ValueType::Time: return putRecord(stream, STRM_PutTime, value);
    case ValueType::Date: return putRecord(stream, STRM_PutDate, value);
    case ValueType::Timestamp: return putRecord(stream, STRM_PutTimestamp, value);
    case ValueType::Text: return stream.putString({static_cast<const char*>(value), length});
    case ValueType::Binary: return stream.putBinary({static_cast<const char*>(value), length});
    case ValueType::Decimal: return STRM_PutBCD(&stream, static_cast<const uint8_t*>(value));
  }
}

void CCLDX_GetValue(STRM_Stream& stream, ValueType type, CCValueView& value) {
  getValue(stream, type, value);
}

void CL_PutVariableDefs(STRM_Stream& stream, const Variables& parameters,
                        const Variables& columns) {
  // The count goes out ahead of the definitions, so it must select by the same flag as the loop
  // below. One new parameter and two new columns give 3. The flag is left set here.
  const auto countNew = [](const Variables& variables) {
    return std::ranges::count_if(variables, &CCVariable::isNew);
  };
  stream.putFixed(static_cast<int32_t>(countNew(parameters) + countNew(columns)));
  for (const Variables* variables : {&parameters, &columns}) {
    for (const CCVariable& variable : *variables) {
      if (!variable.isNew) continue;
      const CCVariableDescription& shape = variable.shape;
      stream.putSigned(static_cast<int16_t>(shape.ordinal));
      putEnum(stream, shape.type);
      stream.putSigned(shape.sqlType);
      putEnum(stream, shape.kind);
      stream.putSigned(shape.length);
      // The name comes from the variable, because the one in `shape` was set to null when it was
      // added.
      stream.putString(variable.name);
      stream.putSigned(shape.columnSize);
      stream.putSigned(shape.decimalDigits);
    }
  }
}

void CL_PutParamRow(CCWorkArea& work, STRM_Stream& stream, const Variables& parameters,
                    size_t row) {
  for (const CCVariable& variable : parameters) {
    const CCVariableDescription& shape = variable.shape;
    if (shape.kind == VariableKind::Output) continue;
    // Without an array of indicators no value is NULL.
    const int32_t indicator = shape.indicators ? shape.indicators[row] : 0;
    stream.putSigned(indicator);
    if (indicator < 0) continue;
    // Checked only now, so a parameter that is NULL in this row needs neither values nor lengths.
    work.require(shape.values && shape.lengths, Message::MissingArgument);
    // CCLDX_PutValue writes text through the stream's transliterator, so a parameter in another
    // code page has to switch it first. It stays switched for the values that follow.
    if (variable.transliterator && variable.transliterator != stream.transliterator)
      STRM_SetTransliterator(&stream, variable.transliterator);
    CCLDX_PutValue(stream, shape.type,
                   static_cast<const char*>(shape.values) + row * shape.elementSize,
                   shape.lengths[row]);
  }
}

void CL_GetOutputParams(CCWorkArea& work, STRM_Stream& stream, Variables& parameters) {
  // Until the service has the output values, it sends none, and the parameters are set to NULL.
  const bool hasValues = stream.getFixed<int32_t>() == 1;
  bool fits = true;
  for (CCVariable& variable : parameters) {
    const CCVariableDescription& shape = variable.shape;
    // Inputs don't come back, and the service doesn't know new variables yet. Reading a value for
    // either would put the rest out of step.
    if (shape.kind == VariableKind::Input || variable.isNew) continue;
    // Unlike columns, parameters don't fall back on arrays of our own.
    work.require(shape.values && shape.lengths && shape.indicators, Message::MissingArgument);
    // `&=` evaluates its right side even after a failure, so the remaining values are still read
    // and the stream stays in step.
    fits &= hasValues ? getIntoArrays(stream, variable, 0) : store(variable, 0, {});
  }
  work.requireSound(stream);
  // Posting marks the call as failed but doesn't throw, so the caller can go on with the reply.
  // CL_GetFetchedRow uses `require` and does throw.
  if (!fits) work.post(Message::DecimalTooLarge);
}

void CL_GetFetchedRow(CCWorkArea& work, STRM_Stream& stream, Variables& columns, size_t row) {
  bool fits = true;
  for (CCVariable& variable : columns) {
    CCValueView* view = variable.shape.view;
    if (!view) {
      fits &= getIntoArrays(stream, variable, row);
    } else if ((view->indicator = stream.getSigned()) >= 0) {
      // A text read as a view is not converted: it stays in the code page in which it travelled.
      getValue(stream, variable.shape.type, *view);
      if (variable.travelsWide) alignWideText(*view);
    }
  }
  // A damaged stream is reported ahead of a decimal that doesn't fit. Since it is checked only
  // once a row, the arrays may already hold values of a row that fails.
  work.requireSound(stream);
  work.require(fits, Message::DecimalTooLarge);
}

// Nothing is sent from here: added variables stay marked as new for CL_PutVariableDefs. If a
// description is refused, those before it remain in effect.
Status CQExtendedDefine(Handle cursor, std::span<CCVariableDescription> descriptions) {
  return LAMBIC_Dispatch(Verb::ExtendedDefine, cursor, [&](CCWorkArea& work) {
    for (CCVariableDescription& description : descriptions) {
      if (description.kind != kNewBuffers) {
        CCCNTXT_Variable_Add(work, description);
        continue;
      }
      // New buffers go to each parameter with that ordinal. Columns are not searched, and an
      // ordinal without a match is passed over.
      for (CCVariable& variable : work.cursor().parameters) {
        if (variable.shape.ordinal != description.ordinal) continue;
        CCCNTXT_Variable_SetBuffers(variable, description);
        if (description.elementSize != 0) variable.shape.elementSize = description.elementSize;
      }
    }
  });
}

Status CQFreeVariables(Handle handle, VariableKind which) {
  return LAMBIC_Dispatch(Verb::FreeVariables, handle, [&](CCWorkArea& work) {
    using enum VariableKind;
    // Input stands for all parameters here, outputs included, as they share a list.
    work.require(which == All || which == Column || which == Input, Message::BadKind);
    CCCursorContext& cursor = work.cursor();
    if (which != Input) cursor.columns.clear();
    if (which != Column) cursor.parameters.clear();
    // The service is told with the next request, unless it doesn't know the cursor yet.
    cursor.mustFreeColumns |= which != Input && !cursor.isOpenPending;
    // `|=` keeps a mark from an earlier call, so freeing the columns and then the parameters
    // leaves both marked.
    cursor.mustFreeParameters |= which != Column && !cursor.isOpenPending;
  });
}

Status CQGetVarDef(Handle cursor, CCVarInfo& info, uint16_t number) {
  return LAMBIC_Dispatch(Verb::GetVarDef, cursor, [&](CCWorkArea& work) {
    CCVariable& variable = findVariable(work, info, number);
    const CCVariableDescription& shape = variable.shape;
    // `info` served as the search key and is now overwritten. The addresses are lent: freeing or
    // adding variables, or growing our own arrays, can make them stale.
    info = {shape.kind,
            shape.type,
            shape.length,
            shape.elementSize,
            variable.name.c_str(),
            shape.values ? shape.values : variable.ownValues.data(),
            shape.lengths ? shape.lengths : variable.ownLengths.data(),
            shape.indicators ? shape.indicators : variable.ownIndicators.data()};
  });
}

Status CQPutVarDef(Handle cursor, const CCVarInfo& info, uint16_t number) {
  return LAMBIC_Dispatch(Verb::PutVarDef, cursor, [&](CCWorkArea& work) {
    CCVariable& variable = findVariable(work, info, number);
    CCCNTXT_Variable_SetBuffers(variable, info);
    // With a view still set, CL_GetFetchedRow would pass over the new arrays. A column given null
    // addresses here uses our own arrays instead.
    variable.shape.view = nullptr;
  });
}

}  // namespace odbc::middleware
