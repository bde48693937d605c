// The parser of profile actions.
#include "svclayer/events/action.h"

#include <gtest/gtest.h>

#include <random>

#include "svclayer/runtime/owned.h"

namespace {

// The kind and each parameter as type:text, or the errors as number:parameter.
std::string parsed(const std::string& text, bool typed) {
  const auto errors = svclayer::makeErrorStack();
  ProfileAction action;
  std::string outcome;
  // A failed parse adds nothing here, so the outcome then holds just the errors, and a blank text,
  // which leaves no record, gives an empty string.
  if (ProfileAction_Parse(text.c_str(), typed, &action, errors.get()) == svclayer::kOk) {
    outcome = std::to_string(int(action.kind));
    for (const ActionParameter& each : action.parameters)
      outcome += ' ' + std::to_string(each.type) + (each.isVariable ? ":$" : ":") + each.text;
  }
  while (const auto error = svclayer::takeFirstError(errors.get()))
    outcome += '!' + std::to_string(error->Id) + ':' + error->Params;
  return outcome;
}

TEST(Actions, AreTypedOrRefusedWithTheirPlace) {
  // The parameter of error 65 is a place counted from 1: in SystemLog(,a) the comma is character
  // 11, and the unclosed quote is reported at 14, one past the 13 characters. 2147483648 is one
  // more than an int32_t holds, so it fails with types and passes as a text without them.
  const char* const cases[][3] = {
      // The text, without and with types.
      {"SendToAgent ( )", "21", "21"},
      {"  ", "", ""},
      {"SendToAgent", "!65:12", "!65:12"},
      {"sendtoagent()", "!68:sendtoagent", "!68:sendtoagent"},
      {"SystemLog(,a)", "!65:11", "!65:11"},
      {"SystemLog(\"a)", "!65:14", "!65:14"},
      {"SystemLog(7,,\"b c\" ${9}) rest", "23 4:7 4:b c 4:${9}", "23 103:7 4:b c 103:$9"},
      {"IncreaseCounter(\"root.${ServiceName}.a b\", ${RowsFetched})",
       "4 4:root.${ServiceName}.a b 4:${RowsFetched}", "4 102:root.${ServiceName}.a b 103:$1005"},
      {"SetCounter(root 1x)", "32 4:root 4:1x", "!69:1x!65:19"},
      {"SetCounter(root 2147483648)", "32 4:root 4:2147483648", "!69:2147483648!65:27"},
      {"Average(root.${No})", "0 4:root.${No}", "!60:${No}!65:19"}};
  for (const auto& [text, plain, typed] : cases) {
    EXPECT_EQ(parsed(text, false), plain) << text;
    EXPECT_EQ(parsed(text, true), typed) << text;
  }
}

TEST(Actions, PathsKnowTheirVariablesAndBlanksDoNotCount) {
  const auto action = [](const char* text) {
    ProfileAction result;
    ProfileAction_Parse(text, true, &result, nullptr);
    return result;
  };
  // The first two differ in quotes, blanks and the comma, none of which may count. The third shows
  // that integers compare by value, since as texts "10" would come before "9". The last lacks a
  // parameter and so sorts before nine.
  const ProfileAction nine = action("SetCounter(\"root.${SessionId}\",9)"),
                      same = action(" SetCounter ( root.${SessionId} 9 )"),
                      ten = action("SetCounter(root.${SessionId},10)"),
                      shorter = action("SetCounter(root.${SessionId})");
  const BREV_TreePathDescriptor& path = nine.parameters.at(0).path;
  EXPECT_EQ(std::tuple(path.size(), path[0].attributeId, path[1].attributeId),
            std::tuple(2, -1, 1002));
  EXPECT_EQ(Action_Compare(&nine, &same), 0);
  EXPECT_EQ(Action_Compare(&ten, &nine), 1);
  EXPECT_EQ(Action_Compare(&shorter, &nine), -1);
}

TEST(Actions, RandomTextsParseOrSayWhyNot) {
  const char* const pieces[] = {"(",  ")", ",", "\"",   " ",    ".",
                                "${", "}", "7", "root", "\xC3", "\n"};
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::string text = std::string(kActionKeywords[random() % 34].name) + '(';
    for (int count = random() % 12; count > 0; --count)
      text += pieces[random() % std::size(pieces)];
    // The text starts with a keyword and so is not blank; an empty outcome would therefore be a
    // failure without a record. Odd rounds parse with types.
    ASSERT_NE(parsed(text, round % 2), "") << text;
  }
}

}  // namespace
