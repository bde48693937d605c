// The utilities that the engine lends to plug-ins, used from inside an entry point.
#include <unistd.h>

#include <clocale>

#include "tests/engine/callbacks/probe_fixture.h"

namespace {

using testing::HasSubstr;
using Wide = std::u16string_view;

class Utilities : public ProbeTest {
 protected:
  // Runs the work within the probe's execute function, where there is a live statement. Trace
  // options have to be set before, as this is what connects.
  void inPlugIn(std::function<void(DAM_HSTMT)> work) {
    connect({"CREATE TABLE t (a INTEGER)"});
    run("SELECT a FROM t", work);
  }
};

TEST_F(Utilities, TextsAreCopiedAndConverted) {
  inPlugIn([](DAM_HSTMT) {
    char16_t wide[20] = {}, *end = nullptr;
    char narrow[20] = {};
    // The copies return their target, so they nest from the inside: a, then aB, then two units of
    // cde.
    EXPECT_TRUE(Wide(lfwcsncat(lfwcscat(lfwcscpy(wide, u"a"), u"B"), u"cde", 2)) == u"aBcd");
    // Just the first unit is replaced. No terminator is written, or the text would end after x.
    EXPECT_TRUE(Wide(lfwcsncpy(wide, u"xyz", 1)) == u"xBcd");
    EXPECT_EQ(lfwcschr(wide, u'c'), wide + 2);
    EXPECT_EQ(lfwcsstr(wide, u"bc"), nullptr);
    // The text is xBcd, so bc is found at offset 1 only if case is ignored.
    EXPECT_EQ(lfwcsistr(wide, u"bc"), wide + 1);
    EXPECT_STREQ(cv_stristr("xBcd", "bC"), "Bcd");
    EXPECT_EQ(lfwcstol(u" -1f!", &end, 16), -31);
    EXPECT_TRUE(*end == u'!' && lfiswspace(u'\t') && !lfiswspace(u'x'));

    // Each é is one wide unit but two bytes in UTF-8, so three units turn back into five bytes.
    // Neither count includes the terminator.
    EXPECT_EQ(lfmbstowcs(wide, "\u00e9t\u00e9", 20), 3u);
    EXPECT_EQ(lfwcstombs(narrow, wide, 20), 5u);
    EXPECT_STREQ(narrow, "\u00e9t\u00e9");
    _lfmbstowcs(wide, "abc", 2);
    _lfwcstombs(narrow, wide, 3);
    EXPECT_STREQ(plib_strupr(narrow), "AB");
    EXPECT_STREQ(plib_strlwr(narrow), "ab");
    EXPECT_TRUE(plib_tolower('A') == 'a' && plib_wtolower(u'\u00c9') == u'\u00e9');
    EXPECT_NE(lfsetlocale(LC_ALL, nullptr), nullptr);
  });
}

TEST_F(Utilities, EachComparisonMindsWhatItsNameSays) {
  inPlugIn([](DAM_HSTMT) {
    for (auto exact : {glf_wstrcmp, lfwcscmp}) EXPECT_LT(exact(u"A", u"a"), 0);
    // For an exact comparison B comes before a; folded, a comes before B.
    for (auto folded : {glf_wstricmp, lfwcsicmp})
      EXPECT_TRUE(folded(u"A", u"a") == 0 && folded(u"a", u"B") < 0);
    // With a limit of 1 the texts are equal; with 2 the second letters decide, and B sorts before
    // b.
    for (auto exact : {glf_wstrncmp, lfwcsncmp})
      EXPECT_TRUE(exact(u"aB", u"ab", 1) == 0 && exact(u"aB", u"ab", 2) < 0);
    for (auto folded : {glf_wstrnicmp, lfwcsnicmp, plib_wcsnicmp})
      EXPECT_TRUE(folded(u"ab", u"AC", 1) == 0 && folded(u"ab", u"AC", 2) < 0);
    for (auto folded : {glf_stricmp, plib_stricmp})
      EXPECT_TRUE(folded("A", "a") == 0 && folded("a", "B") < 0);
    EXPECT_LT(glf_strcmp("A", "a"), 0);
    EXPECT_TRUE(glf_strncmp("aB", "ab", 1) == 0 && glf_strncmp("aB", "ab", 2) < 0);
    EXPECT_TRUE(glf_strnicmp("ab", "AC", 1) == 0 && glf_strnicmp("ab", "AC", 2) < 0);
  });
}

TEST_F(Utilities, MemoryMutexesAndFactsAboutTheEngine) {
  inPlugIn([](DAM_HSTMT hstmt) {
    XM_TREE tree = _xm_allocTree(dam_getMemTree(hstmt));
    EXPECT_EQ(xm_getParentOfTree(tree), dam_getMemTree(hstmt));
    void* item = _xm_allocItem(tree, 8, 0);
    EXPECT_EQ(xm_getParentOfItem(item), tree);
    _xm_freeItem(item);
    // An item taken from a page is not freed singly here, but goes with its tree.
    EXPECT_EQ(*static_cast<int64_t*>(xm_allocItemFromPage(tree, 8, XM_ZEROED)), 0);
    _xm_freeTree(tree);
    EXPECT_EQ(*static_cast<int64_t*>(_xm_allocItemWithTree(8, XM_ZEROED)), 0);

    timerStart();
    void* mutex = LfCreateMutex();
    EXPECT_TRUE(LfIsMultiThreaded());
    // The mutex may be taken again by the thread that holds it, and each of the two waits needs
    // its own release.
    EXPECT_TRUE(LfWaitForSingleObject(mutex) == 0 && LfWaitForSingleObject(mutex) == 0);
    EXPECT_TRUE(LfReleaseMutex(mutex) && LfReleaseMutex(mutex) && LfCloseHandle(mutex));
    EXPECT_THAT(timerStop(), testing::AllOf(testing::Ge(0), testing::Lt(600)));

    char program[] = "ip", option[] = "-fvalue", *arguments[] = {program, option, nullptr};
    // The colon says that f takes a value, which here is attached to the letter in the same
    // argument.
    EXPECT_EQ(lf_getopt(2, arguments, "f:"), 'f');
    EXPECT_STREQ(lf_optarg, "value");

    char path[1];
    EXPECT_EQ(lf_getInfo(LF_INFO_CONFIGURATION_FILE + 1, nullptr, path, sizeof path, 0), 0);
    EXPECT_TRUE(*lf_getPlatformName() && *lf_getVersionText());
    EXPECT_EQ(xo_get_element_type(xo_make_array_type(SQL_BIGINT)), SQL_BIGINT);
  });
}

TEST_F(Utilities, APlugInTracesToAFileOfItsChoice) {
  const platform::TemporaryFolder folder;
  const std::string file = folder.pathOf("own.log");
  options.traceFile = folder.pathOf("engine.log");
  options.traceOption = 1;
  inPlugIn([&](DAM_HSTMT) {
    const int module = tm_openModule("IP:", "ip");
    tm_setModuleLevel(module, TM_INFORMATION);
    EXPECT_TRUE(TM_ENABLED(module, TM_INFORMATION) && !TM_ENABLED(module, TM_DETAIL));
    EXPECT_TRUE(tm_redirect(file.c_str(), 0, 0));
    // The trace call carries only the format, so the values for it have to be stored just before.
    tm_setArgs(7, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    _tm_trace(module, TM_INFORMATION, "ip.c", 1, "narrow %d\n");
    tm_setArgs(8, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    _tm_tracew(module, TM_INFORMATION, "ip.c", 2, u"wide %d\n");
    tm_dump(module, TM_INFORMATION, "bytes", "AB", 2, "ip.c", 3, 1);
    tm_closeModule(module);
  });
  EXPECT_THAT(platform::readFile(file),
              testing::AllOf(HasSubstr("narrow 7"), HasSubstr("wide 8"), HasSubstr("41 42")));
}

// The replacement is for the whole process, so this runs in one of its own.
TEST_F(Utilities, EachExportedComparisonCanBeReplaced) {
  const auto replaces = [](int type, auto& pointer) {
    // The address of this variable equals no real function, so finding it in the pointer proves
    // the replacement. It must never be called, so the old pointer is put back before the next one
    // is tried.
    static char stranger;
    const auto own = pointer;
    const bool replaced = dam_setInfo(nullptr, nullptr, type, &stranger) == DAM_SUCCESS &&
                          reinterpret_cast<void*>(pointer) == &stranger;
    pointer = own;
    return replaced;
  };
  const auto replacesAll = [&] {
    return replaces(DAM_INFO_STRCMP, glf_strcmp) && replaces(DAM_INFO_STRNCMP, glf_strncmp) &&
           replaces(DAM_INFO_STRICMP, glf_stricmp) && replaces(DAM_INFO_STRNICMP, glf_strnicmp) &&
           replaces(DAM_INFO_WSTRCMP, glf_wstrcmp) && replaces(DAM_INFO_WSTRNCMP, glf_wstrncmp) &&
           replaces(DAM_INFO_WSTRICMP, glf_wstricmp) && replaces(DAM_INFO_WSTRNICMP, glf_wstrnicmp);
  };
  // The exit code is 0 when every pointer was replaced, as the answer is negated. _exit ends the
  // child at once, without running exit handlers or static destructors.
  EXPECT_EXIT(_exit(!replacesAll()), testing::ExitedWithCode(0), "");
}

TEST_F(Utilities, APlugInMaySteerItsConnectionsTransactions) {
  inPlugIn([](DAM_HSTMT) {
    DAM_HDBC hdbc = probe().connection;
    const auto information = [&](int type) {
      int16_t answer = -1;
      dam_getInfo(hdbc, nullptr, type, &answer, sizeof answer, nullptr);
      return answer;
    };
    EXPECT_EQ(sqldrv_set_info(hdbc, nullptr, "SQL_AUTOCOMMIT '0'"), 0);
    EXPECT_EQ(information(DAM_INFO_TXN_TYPE), DAM_TXN_MANUAL);
    for (auto end : {sqldrv_commit, sqldrv_rollback}) {
      // Measured afresh in each round, so each end must take back exactly the one level that the
      // start added, whether it commits or rolls back.
      const int level = information(DAM_INFO_TXN_NESTING_LEVEL);
      EXPECT_EQ(sqldrv_start_transaction(hdbc, 1, nullptr), 0);
      EXPECT_EQ(information(DAM_INFO_TXN_NESTING_LEVEL), level + 1);
      EXPECT_EQ(end(hdbc), 0);
      EXPECT_EQ(information(DAM_INFO_TXN_NESTING_LEVEL), level);
    }
    int completed = 0;
    EXPECT_EQ(sqldrv_start_transaction(hdbc, 0, "g"), 0);
    // A commit in two phases: the transaction started under the name g is first prepared, with g
    // leading the identifier, and then committed.
    EXPECT_EQ(sqldrv_prepare_to_commit(hdbc, "(g,1,d)", &completed), 0);
    EXPECT_EQ(sqldrv_commit(hdbc), 0);
  });
}

}  // namespace
