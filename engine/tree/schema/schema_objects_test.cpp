// Schema objects as a provider handles them, and as the parser builds them.
#include <gmock/gmock.h>

#include <cstring>

#include "engine/catalog/search_object.h"
#include "engine/catalog/system_catalog.h"
#include "engine/tree/schema/object_dumps.h"
#include "engine/tree/schema/object_fields.h"
#include "platform/text.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Each test has a tree of its own, which also holds the objects of lists that are never freed
// explicitly.
class SchemaObjects : public testing::Test {
 protected:
  // The tables, of those with these names, that the search object made of `restriction` lets in.
  std::vector<std::string> found(const NameRestriction& restriction, bool takesPatterns = true) {
    const OwnedObject search =
        makeSearchObject(tree_, DAMOBJ_TYPE_TABLE, {&restriction, 1}, takesPatterns);
    DamObjList list;
    // Two names differ in case alone, one has a letter where the others have the underscore, and
    // one contains a backslash, so each reading of a pattern lets in a different selection.
    for (const char16_t* name : {u"AB_C", u"ab_c", u"ABXC", u"A\\B"})
      dam_add_damobj_tableW(&tree_, &list, search.get(), nullptr, nullptr, name, u"TABLE", nullptr,
                            nullptr, nullptr, nullptr);
    std::vector<std::string> names;
    for (const auto& table : objectsOf<DamTableObjW>(list))
      names.push_back(platform::toUtf8(table.table_name));
    return names;
  }

  XmTree tree_;
};

TEST_F(SchemaObjects, NarrowValuesComeBackInBothForms) {
  DamObjList& list = newObjectList(tree_);
  // 70000 needs more than 16 bits. The radix 0xFFFF is expected back as NULL, just like the
  // precision given as DAMOBJ_NULL, while the empty remarks count as present.
  ASSERT_EQ(dam_add_damobj_column(&tree_, &list, nullptr, nullptr, "me", "t", "größe",
                                  SQL_LONGVARCHAR, "LONGVARCHAR", 70000, DAMOBJ_NULL, 0xFFFF, 2, 1,
                                  DAMOBJ_NULL, nullptr, "0x1F", 0, 3, ""),
            DAM_SUCCESS);
  const auto& wide = *static_cast<DamColumnObjW*>(dam_getFirstSchemaObjectW(&list));
  EXPECT_EQ(DAMOBJ_TEXT_OF(wide, column_name), u"größe");
  // The prefix makes it hexadecimal: 1 * 16 + 15 = 31.
  EXPECT_EQ(csv_wtoi(wide.lf_support), 31);
  EXPECT_EQ(dam_getNextSchemaObjectW(&list), nullptr);

  // The wide walk has just ended with its cursor on the head, so this call returns the first
  // object again, now as a narrow copy.
  auto* narrow = static_cast<DamColumnObj*>(dam_getNextSchemaObject(&list));
  EXPECT_STREQ(narrow->column_name, "größe");
  EXPECT_EQ(DAMOBJ_NUMBER_OF(*narrow, data_type, 0), SQL_LONGVARCHAR);
  EXPECT_EQ(narrow->lf_length, 70000);
  EXPECT_THAT((std::array{narrow->table_qualifier_ind, narrow->lf_precision_ind,
                          narrow->lf_radix_ind, narrow->remarks_ind}),
              ElementsAre(DAMOBJ_NULL, DAMOBJ_NULL, DAMOBJ_NULL, DAMOBJ_PRESENT));
  // The copy is in no list, so freeing the list wouldn't free it.
  dam_free_damobj(narrow);
  dam_free_damobj_list(&list);
}

TEST_F(SchemaObjects, ALongNameIsCutAtAWholeCharacter) {
  DamTableObjW* table = dam_new_damobj_tableW(&tree_);
  // 301 characters go in, and the wide field keeps 128 of them. In UTF-8 the x takes one byte and
  // each é two, so 1 + 63 * 2 = 127 bytes fit; another é would need bytes 128 and 129. The leading
  // x makes the limit fall inside a character.
  dam_set_damobj_tableW(table, nullptr, nullptr, (u"x" + std::u16string(300, u'é')).c_str(),
                        nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(DAMOBJ_TEXT_OF(*table, table_name).size(), 128u);
  EXPECT_EQ(std::strlen(recordOf<DamTableObj>(*toNarrowObject(tree_, &table->header)).table_name),
            127u);
}

TEST_F(SchemaObjects, ASearchObjectNeverAsksForLessThanItsRestriction) {
  const auto all = ElementsAre("AB_C", "ab_c", "ABXC", "A\\B");
  // Without an escape character the restriction is a plain name, so its underscore doesn't match
  // the X of "ABXC".
  EXPECT_THAT(found({kNameField, u"AB_C"}), ElementsAre("AB_C", "ab_c"));
  EXPECT_THAT(found({kNameField, u"A\\B"}), ElementsAre("A\\B"));
  EXPECT_THAT(found({kNameField, u"AB_C", u'\\'}), ElementsAre("AB_C", "ab_c", "ABXC"));
  // A source that takes no patterns can't be asked for this one, so the search object lets
  // everything in.
  EXPECT_THAT(found({kNameField, u"AB_C", u'\\'}, false), all);
  // With its underscore escaped the pattern stands for one name, which such a source can still be
  // asked for.
  EXPECT_THAT(found({kNameField, u"AB\\_C", u'\\'}, false), ElementsAre("AB_C", "ab_c"));
  // The caller's escape is ! but search objects use the backslash, so the escape has to be
  // translated.
  EXPECT_THAT(found({kNameField, u"%!_C", u'!'}), ElementsAre("AB_C", "ab_c"));
  // Here the backslash is an ordinary character of the pattern and must itself be escaped in the
  // search object.
  EXPECT_THAT(found({kNameField, u"A\\%", u'!'}), ElementsAre("A\\B"));
  EXPECT_THAT(found({kNameField, u"ABXC "}), all);
  // One character more than the 128 that a name field holds. A shortened name could refuse the
  // very table that is sought.
  EXPECT_THAT(found({kNameField, std::u16string(129, 'A')}), all);
  // The tables have a NULL owner, which matchSchemaObject would refuse even for %, so this
  // restriction must be left out of the search object.
  EXPECT_THAT(found({kOwnerField, u"%", u'\\'}), all);
  EXPECT_THAT(found({kOwnerField, u"SOMEBODY"}), ElementsAre());
}

// A provider gets the qualifier as it is.
TEST_F(SchemaObjects, ColumnsAreSoughtByAPatternOfTheirNameInOneQualifier) {
  // Position in the column layout, after qualifier, owner and table name.
  constexpr size_t kColumnNameField = 3;
  // The qualifier has no escape character and is a plain name; the column name is a pattern. Both
  // end up in one search object.
  const NameRestriction restrictions[] = {{kQualifierField, u"data_1"},
                                          {kColumnNameField, u"A_E", u'\\'}};
  const OwnedObject search =
      makeSearchObject(tree_, DAMOBJ_TYPE_COLUMN, restrictions, /*sourceTakesPatterns=*/true);
  EXPECT_EQ(platform::toUtf8(
                DAMOBJ_TEXT_OF(reinterpret_cast<const DamColumnObjW&>(*search), table_qualifier)),
            "data_1");
  DamObjList list;
  // The underscore stands for exactly one character, so "AGED" is too long for A_E.
  for (const char16_t* name : {u"AGE", u"A_E", u"AGED"})
    dam_add_damobj_columnW(&tree_, &list, search.get(), u"data_1", u"me", u"t", name, SQL_INTEGER,
                           u"INTEGER", 4, 10, 10, 0, 1, 0, nullptr, nullptr, 0, 3, nullptr);
  std::vector<std::string> names;
  for (const auto& column : objectsOf<DamColumnObjW>(list))
    names.push_back(platform::toUtf8(column.column_name));
  EXPECT_THAT(names, ElementsAre("AGE", "A_E"));
}

TEST_F(SchemaObjects, TheXaLogIsListedOnlyWithXa) {
  for (const bool withXa : {false, true}) {
    DamObjList tables, columns;
    addSystemObjects(tree_, DAMOBJ_TYPE_TABLE, tables, nullptr, {.withXa = withXa});
    addSystemObjects(tree_, DAMOBJ_TYPE_COLUMN, columns, nullptr, {.withXa = withXa});
    // XA adds one table, and its four columns make the difference between 95 and 99 below.
    EXPECT_EQ(tables.size(), withXa ? 9 : 8);
    EXPECT_EQ(columns.size(), withXa ? 99 : 95);
  }
  // Taken as a pattern, the text finds system tables whatever its case; taken as a name, the % is
  // an ordinary character and nothing matches.
  EXPECT_TRUE(isSystemTableName(true, u"lf_tab%"));
  EXPECT_FALSE(isSystemTableName(false, u"LF_TAB%"));
}

TEST_F(SchemaObjects, TheConstraintsOfAColumnMergeIntoOneObjectAList) {
  DamObjListSet column, table;
  // The unique key comes first and gives nullable 0 without user data; the primary key follows
  // with nullable 1 and "mine". The merge must keep the 0 and pick up "mine".
  for (const int key : {DAM_KEY_UNIQUE, DAM_KEY_PRIMARY}) {
    parseAddStatistics(tree_, column, 0, nullptr, nullptr, key, 1, nullptr, nullptr);
    auto& constraint = newObject<DamColumnObjW>(tree_, DAMOBJ_TYPE_COLUMN);
    updateColumnObject(constraint, nullptr, nullptr, nullptr, nullptr, DAMOBJ_NULL_DATA_TYPE,
                       nullptr, -1, -1, -1, -1, key == DAM_KEY_PRIMARY, -1,
                       key == DAM_KEY_PRIMARY ? u"mine" : nullptr, nullptr, -1, -1, nullptr);
    column.columns.append(constraint.header);
  }
  // Must precede parseAddColumn, which completes just the last column object of the set.
  mergeSchemaObjects(column);
  // This code falls on the null entry of the type names. The refusal comes before any field is
  // set, so the next call can complete the same object.
  EXPECT_FALSE(parseAddColumn(tree_, column, u"c", {.dataType = -11}, nullptr));
  ASSERT_TRUE(parseAddColumn(tree_, column, u"c",
                             {.dataType = SQL_CHAR, .length = 5, .nullable = 1}, u"default"));
  parseAddTable(tree_, moveSchemaObjects(column, table), {u"", u"me", u"t"});

  // One column and one key are left of the two of each.
  EXPECT_EQ(table.columns.size() + table.stats.size(), 2);
  const std::string dump = dumpSchemaObjectSet(table);
  // Nullable stays 0 although the type says 1, "mine" wins over "default", and the two keys have
  // become one of the combined type.
  for (const char* line : {"Table name:      <t>\nColumn name:     <c>\nData type:       <1>\nType "
                           "name:       <CHAR>\n",
                           "nullable:        <0>\n", "user data:       <mine>\n",
                           "Column name:     <c>\nNon-unique:      <0>\n", "Type:            <6>\n",
                           "collation:       < >\nFkey info...\n"}) {
    EXPECT_THAT(dump, HasSubstr(line));
  }
}

}  // namespace
}  // namespace engine
