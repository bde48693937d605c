// Definitions that our own manager never sends, and that a configuration can contradict.
#include "admin/management/entities.h"

#include <gmock/gmock.h>

namespace admin {
namespace {

using testing::ElementsAre;

// The numbers of what the operation throws.
std::vector<int> errorsOf(const std::function<void()>& operation) try {
  operation();
  return {};
} catch (const Failure& failure) {
  std::vector<int> numbers;
  for (const ErrorRecord& record : failure.records) numbers.push_back(record.number);
  return numbers;
}

TEST(Definitions, EveryContradictionIsReported) {
  constexpr int32_t kType = 9;
  constexpr uint32_t kListedThrice = 100, kUnlisted = 101, kUnused = 102, kUndefined = 103;
  EXPECT_THAT(errorsOf(MAM_Handle_Create), ElementsAre(49));
  MAM_Handle handle;
  EXPECT_THAT(errorsOf([&] { MAM_DataModel_Verify(handle); }), ElementsAre(43));

  handle.activation.reset(new MAM_Activation{MAM_Mode::kOffline, std::make_shared<MAM_Link>()});
  for (const uint32_t id : {kListedThrice, kUnlisted, kUnused})
    handle.active().definitions.push_back({.id = id});
  AttributeList type;
  type.add(kBREM_ATTRIB_ENTITYTYPE, kType).add(kBREM_ATTRIB_ENTITYNAME, "Thing");
  for (int i = 0; i < 3; ++i) type.add(kBREM_ATTRIB_ENTITYATTRIBUTES, kListedThrice);
  handle.active().entityTypes.push_back({kBREM_ENTITY_TYPEDEFINITION, type});
  BRADMCLT_Admin_CreateInternal(handle.admin());
  BRADMCLT_Admin_Internal_SetList(handle.admin(), kType,
                                  {{kType, AttributeList().add(kUnlisted, 1).add(kUndefined, 1)}});
  EXPECT_THAT(errorsOf([&] { MAM_DataModel_Verify(handle); }), ElementsAre(60, 60, 20, 58, 20, 59));

  const auto edit = [&](ValueEdit::Kind kind) {
    return errorsOf([&] { MAM_Entity_EditValue(handle, kType, {}, {kind, kListedThrice, "1"}); });
  };
  EXPECT_THAT(edit(ValueEdit::kAdd), ElementsAre(13));
  handle.active().definitions[0].cardinality = BRADMCLT_AttrInfo::kExactlyOne;
  handle.admin().store[kType][0].attributes.add(kListedThrice, 1);
  EXPECT_THAT(edit(ValueEdit::kDelete), ElementsAre(24));
}

}  // namespace
}  // namespace admin
