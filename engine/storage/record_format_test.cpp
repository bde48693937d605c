/*
 * Checks that RecordFields gives the same fields and verdict whether or not findAhead has scanned
 * the line first.
 */
#include "engine/storage/record_format.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

// Every line that ends in up to eight quotes, commas and letters, before and across a window's end.
TEST(RecordFields, FindingAheadChangesNothing) {
  constexpr size_t kFields = 4;
  const auto fieldsOf = [](std::string_view line, size_t ahead) {
    RecordFields fields(kFields);
    fields.start(line);
    fields.findAhead(ahead);
    std::string found;
    for (size_t i = 0; i < kFields && fields.find(i); ++i)
      found.append(fields.find(i)->raw()) += fields.find(i)->hasQuotes ? '+' : '|';
    return found + (fields.isComplete() ? "whole" : "");
  };
  std::vector<std::string> ends{""};
  // Each text is extended by each character, shortest first, so all of eight are there when the
  // first of them stops the loop.
  for (size_t i = 0; ends[i].size() < 8; ++i) {
    for (const char c : {'"', ',', 'a'}) ends.push_back(ends[i] + c);
  }
  // Gives the last window 64 readable bytes, with quotes and commas that mustn't be taken for the
  // line's own.
  std::string nextLines = "\n";
  while (nextLines.size() < RecordFields::kWindowBytes) nextLines += R"(",")";
  // The second start has 61 bytes and the first window covers bytes 1 to 64, so an ending can
  // cross its edge.
  for (const std::string& start : {std::string("!"), R"(!"1",")" + std::string(55, 'x')}) {
    for (const std::string& end : ends) {
      const std::string buffer = start + end + nextLines;
      const std::string_view line(buffer.data(), start.size() + end.size());
      ASSERT_EQ(fieldsOf(line, kFields), fieldsOf(line, 0)) << line;
    }
  }
}

}  // namespace
}  // namespace engine
