// Libraries, files, the operator log and configuration resources.
#include "svclayer/runtime/system.h"

#include <random>

#include "platform/file.h"
#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

class System : public RuntimeTest {
 protected:
  Owned<RSC_Handle> open(std::string_view text) {
    Owned<RSC_Handle> handle;
    RSC_IRO_AllocHandle(into(handle), folder.write("settings.ini", text).c_str(), errors);
    RSC_Handle_Open(handle.get(), RSC_MODE_READ, errors);
    return handle;
  }
  const platform::TemporaryFolder folder;
};

TEST_F(System, AFailedLoadKeepsTheLoadersReason) {
  void *library, *address;
  SHLBLoadNoExt("missing", &library, errors);
  EXPECT_THAT(takeFirstError(errors)->Description, testing::HasSubstr("missing.so"));
  SHLBLoad(folder.write("text.so", "no library").c_str(), &library, errors);
  ASSERT_EQ(SHLBLoad("libcounting_mechanism.dll", &library, errors), kOk);
  SHLBGetEntryPoint(&library, "nothing", &address, errors);
  EXPECT_EQ(SHLBUnload(&library, errors), kOk);
  EXPECT_EQ(takeErrors(), "12/2 1/8 12/3 1/2 12/1");
}

TEST_F(System, FilesAreCreatedExclusivelyAndReportTheirErrors) {
  const std::string path = folder.pathOf("file");
  FM_File* file;
  ASSERT_EQ(FMCreate(path.c_str(), nullptr, errors), kOk);
  ASSERT_EQ(FMOpen(&file, path.c_str(), "a b+", errors), kOk);
  FMPutString(file, "a", errors);
  FMPrintFormatted(file, errors, "%d", 12);
  FMClose(file, errors);
  FMCreate(path.c_str(), nullptr, errors);
  for (const char* mode : {"rr", "rb+b", "rx"}) FMOpen(&file, path.c_str(), mode, errors);
  FMOpen(&file, folder.pathOf("missing").c_str(), "r", errors);
  FMFlush(file, errors);

  ASSERT_EQ(FMOpen(&file, path.c_str(), "rb", errors), kOk);
  char bytes[9] = {};
  uint32_t count = 8;
  bool atEnd;
  EXPECT_TRUE(FMRead(file, bytes, &count, &atEnd, errors) == kOk && count == 3 && atEnd);
  EXPECT_STREQ(bytes, "a12");
  FMWrite(file, bytes, &count, errors);
  FMClose(file, errors);
  EXPECT_EQ(takeErrors(), "14/11 14/6 14/6 14/9 22/2 14/5 22/9");
}

TEST_F(System, TheOperatorLogLooksAtTheMaskBeforeTheType) {
  OLOG_Handle* log;
  OLOG_Create(&log, errors);
  EXPECT_EQ(OLOG_Msg(log, 16, "x", 1, errors), kOk);
  OLOG_Msg(log, 3, "x", 1, errors);
  OLOG_Msg(log, OLOG_ERROR, "x", 0, errors);
  OLOG_SetMask(log, 0xF0, nullptr, errors);
  EXPECT_EQ(OLOG_Msg(log, 3, "x", 1, errors), kOk);
  OLOG_Destroy(log, errors);
  EXPECT_EQ(takeErrors(), "13/2 13/3");

  OSInfo* info;
  OSInfo_Create(&info, errors);
  ASSERT_EQ(OSInfo_GetInfo(info, errors), kOk);
  EXPECT_THAT(info->build, testing::StartsWith(info->version));
  OSInfo_Destroy(info, errors);
}

TEST_F(System, ResourcesListInFileOrderAndConvertValues) {
  const auto handle =
      open("[zebra]\r\nbig = 300\r\nminus=-1\nlong=" + std::string(5000, 'x') + "=y\n[ant]\n");
  char names[3][4];
  uint32_t count = 3, longest, type, size;
  RSC_Handle_ListSections(handle.get(), names[0], &count, 4, errors);
  EXPECT_THAT(std::vector<std::string>(names, names + count), testing::ElementsAre("zeb", "ant"));
  RSC_Section_ListKeys(handle.get(), "zebra", names[0], &(count = 2), 4, errors);
  EXPECT_THAT(std::vector<std::string>(names, names + count), testing::ElementsAre("big", "min"));
  EXPECT_TRUE(RSC_Section_GetInfo(handle.get(), "ZEBRA", &count, &longest, errors) == kOk &&
              count == 3 && longest == 5);
  EXPECT_TRUE(RSC_Key_GetInfo(handle.get(), "zebra", "long", &type, &size, errors) == kOk &&
              size == 5002);

  int16_t number = 0;
  const auto get = [&](const char* key, RSC_ValueType as, void* value,
                       const void* fallback = nullptr) {
    return RSC_Key_GetValue(handle.get(), "zebra", key, as, value, 3, fallback, errors);
  };
  EXPECT_TRUE(get("Big", RSC_TYPE_INT16, &number) == kOk && number == 300);
  get("big", RSC_TYPE_UINT8, &number);
  get("minus", RSC_TYPE_UINT16, &number);
  get("big", RSC_TYPE_STRING, names[0]);
  RSC_Key_GetInfo(handle.get(), "bee", "big", &type, &size, errors);
  EXPECT_EQ(takeErrors(), "16/11 16/11 16/7 16/3 16/4");

  get("", RSC_TYPE_STRING, names[0]);
  EXPECT_EQ(get("missing", RSC_TYPE_STRING, names[0], "default"), kOk);
  EXPECT_STREQ(names[0], "de");
  EXPECT_EQ(takeErrors(), "");  // the missing key has emptied the stack
  get("missing", RSC_TYPE_STRING, names[0]);
  RSC_Handle_Close(handle.get(), errors);
  get("big", RSC_TYPE_INT16, &number);
  EXPECT_EQ(takeErrors(), "16/4 16/6");
}

TEST_F(System, AnyIniTextParsesOrLeavesAnOpenHandleWithoutSections) {
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    std::string text(random() % 24, 0);
    for (char& byte : text) byte = "[]=;\n\r a\xFF"[random() % 10];
    const auto handle = open(text);
    const std::string failure = takeErrors();
    uint32_t sections, longest;
    ASSERT_EQ(RSC_Handle_GetInfo(handle.get(), &sections, &longest, errors), kOk);
    ASSERT_TRUE(failure.empty() || (failure == "16/19" && sections == 0));
  }
}

TEST_F(System, ABackendMayLeaveOperationsOut) {
  const RSC_Operations none{};
  Owned<RSC_Handle> handle;
  int32_t value = 0, fallback = 7;
  EXPECT_EQ(RSC_Handle_AllocCustom(into(handle), &none, &value, errors), kFailed);
  ASSERT_EQ(RSC_Handle_AllocCustom(into(handle), &none, nullptr, errors), kOk);
  RSC_Handle_Open(handle.get(), RSC_MODE_READ, errors);
  EXPECT_EQ(RSC_Key_GetValue(handle.get(), "a", "b", RSC_TYPE_INT32, &value, sizeof value,
                             &fallback, errors),
            kOk);
  EXPECT_EQ(value, 7);
  char name[] = "old";
  uint32_t count = 1;
  RSC_Handle_ListSections(handle.get(), name, &count, sizeof name, errors);
  EXPECT_EQ(name + std::to_string(count), "0");
  EXPECT_EQ(takeErrors(), "16/13");
}

}  // namespace
}  // namespace svclayer
