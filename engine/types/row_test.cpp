/*
 * Tests who owns the memory behind rows and when it returns, and pins the numbers of the size
 * convention. Ownership shows indirectly: memory is freed, then overwritten or released, and what
 * must survive is read afterwards. The layouts have a slot count and no columns.
 */
#include "engine/types/row.h"

#include <gtest/gtest.h>

#include "engine/types/conversion.h"

namespace engine {
namespace {

const RowLayout kFive{.slotCount = 5}, kTwo{.slotCount = 2};

TEST(RowPool, GetsBackAllThatARowHeld) {
  RowPool pool;
  Arena arena;
  ValueArray* array = newArray(3, arena);
  array->elements[array->count++] = Value::ofText("element");
  SqlRow* row = pool.newRow(kFive);
  row->set(0, Value::ofText(std::string(5000, 'x')));
  row->set(0, Value::ofText(u"replaced"));
  row->set(1, Value::ofArray(array, xo_make_array_type(SQL_VARCHAR)));
  row->set(2, Value::null(SQL_LONGVARCHAR));
  row->appendPiece(2, SQL_LONGVARCHAR, "ab", 2);
  row->appendPiece(2, SQL_LONGVARCHAR, "c", 1);
  // Slot 3 now points to the text of slot 0 but lacks kPooled, so freeing the row frees that text
  // once.
  row->borrow(3, (*row)[0]);
  SqlRow* copy = pool.copyRow(*row);
  RowPool::freeRow(row);

  // freeRow frees the row after its data, and a list hands out its latest piece first, so the same
  // address returns. The new texts would show through in anything the copy still shared.
  SqlRow* next = pool.newRow(kFive);
  EXPECT_EQ(next, row);
  for (int slot = 0; slot < 5; ++slot) next->set(slot, Value::ofText(u"overlaid"));
  EXPECT_EQ(displayText((*copy)[1]) + displayText((*copy)[2]) + displayText((*copy)[3]),
            "[element]abcreplaced");
  RowPool::freeRow(copy);
  RowPool::freeRow(next);
  EXPECT_EQ(pool.bytesInUse(), 0u);
}

TEST(Row, ReadsItsOuterRowInPlaceUntilItAdoptsIt) {
  RowPool outerPool, pool;
  SqlRow* outer = outerPool.newRow(kTwo);
  outer->set(1, Value::ofText("outer"));
  SqlRow* row = pool.newRow(kFive);
  row->outer = outer;
  EXPECT_EQ(row->read(1).bytes, (*outer)[1].bytes);
  EXPECT_TRUE(row->read(4).isEmpty());
  row->adoptOuter();
  outerPool.release();
  EXPECT_EQ(row->read(1).text(), "outer");
}

TEST(Row, CountsItsSizeByConvention) {
  RowPool pool;
  SqlRow* row = pool.newRow(kFive);
  EXPECT_EQ(row->countedSize(), 120u);
  row->set(0, Value::null(SQL_INTEGER));
  row->set(1, Value::ofText(std::string(43, 'x')));
  row->set(2, Value::ofText(std::string(44, 'x')));
  row->appendPiece(3, SQL_LONGVARCHAR, std::string(1000, 'x').data(), 1000);
  // A text of 43 characters adds 172, as a NULL does; one of 44 adds its length plus 1 on top.
  EXPECT_EQ(row->countedSize(), 120u + 172 + 172 + (172 + 45) + 1228);
}

TEST(Arena, StopsGrowingWhenWorkRepeats) {
  Arena arena;
  const Value kept = copyText(std::string_view("kept"), SQL_VARCHAR, arena);
  // The 301 rounds ask for about 46.5 million bytes in all, so the limit holds only if later
  // rounds reuse the memory of earlier ones.
  for (size_t size = 1; size < 300'000; size += 997) {
    const Arena::Scope scope(arena);
    std::memset(arena.allocate(size), 0, size);
    std::memset(arena.allocate(5000), 0, 5000);
  }
  EXPECT_LT(arena.reservedBytes(), 1'000'000u);
  EXPECT_EQ(kept.text(), "kept");
}

}  // namespace
}  // namespace engine
