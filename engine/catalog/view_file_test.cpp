/*
 * Checks view.dat from both sides: the bytes that save writes against a layout put together by
 * hand, and what a new ViewFile makes of intact, changed and damaged files. SetUp saves two views
 * through the class itself, and the tests start from that file.
 */
#include "engine/catalog/view_file.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/errors.h"
#include "platform/file.h"

namespace engine {
namespace {

class ViewFileTest : public testing::Test {
 protected:
  void SetUp() override {
    ViewFile file(folder);
    file.add({u"Q", u"O", u"vé"}, u"1;t;;");
    // 300 characters, so that the length needs both of its bytes: 2C 01.
    file.add({u"", u"O", u"w"}, std::u16string(300, 'x'));
    file.save(FolderLock(folder, FolderLock::kChange, nullptr));
  }

  // Stands before `folder` and `path`, since members are initialized in this order and those two
  // are built from it.
  platform::TemporaryFolder temporary;
  const std::string folder = temporary.path() + "/";
  const std::string path = folder + "view.dat";
};

TEST_F(ViewFileTest, HasItsFixedLayout) {
  auto padded = [](std::string text, size_t size) { return text.append(size - text.size(), '\0'); };
  // "é" takes two bytes, so "vé" is followed by 127 zeros: 126 of its own field and the zero byte
  // behind the names.
  EXPECT_EQ(platform::readFile(path),
            padded("\2", 4) + padded("View Definition", 32) + padded("Q", 129) + padded("O", 129) +
                padded("vé", 130) + padded("\5", 2) + "1;t;;" + padded("", 129) + padded("O", 129) +
                padded("w", 130) + "\x2c\x01" + std::string(300, 'x'));
}

TEST_F(ViewFileTest, FindsByAnyOwnerButOnlyItsQualifier) {
  ViewFile file(folder);
  EXPECT_TRUE(file.find({u"q", u"", u"VÉ"}));
  EXPECT_FALSE(file.find({u"", u"O", u"vé"}));
  EXPECT_FALSE(file.find({u"", u"other", u"w"}));
  EXPECT_TRUE(file.remove({u"Q", u"O", u"vé"}));
  file.save(FolderLock(folder, FolderLock::kChange, nullptr));
  ASSERT_EQ(ViewFile(folder).records().size(), 1u);
  EXPECT_EQ(ViewFile(folder).records()[0].name, "w");
}

TEST_F(ViewFileTest, CutsNothingToFit) {
  ViewFile file(folder);
  // 65 characters but 130 bytes, and only 128 fit. The text below is one byte longer than a length
  // of two bytes can tell.
  EXPECT_THROW(file.add({u"", u"", std::u16string(65, u'é')}, u""), Failure);
  EXPECT_THROW(file.add({u"", u"", u"v"}, std::u16string(65536, 'x')), Failure);
}

TEST_F(ViewFileTest, RefusesADamagedFile) {
  const std::string bytes = platform::readFile(path);
  constexpr size_t kFirstName = 36, kNameBytes = 129;
  // The first name starts behind the header, at 4 + 32 = 36, and loses all its zeros.
  platform::writeFile(path, std::string(bytes).replace(kFirstName, kNameBytes, kNameBytes, 'Q'));
  EXPECT_THROW(ViewFile{folder}, Failure) << "a name without an end";
  // 0 and 35 end before the header does, 200 within the names of the first record, and the last
  // size lacks one byte of the last text.
  for (size_t size : {size_t{0}, size_t{35}, size_t{200}, bytes.size() - 1}) {
    platform::writeFile(path, bytes.substr(0, size));
    EXPECT_THROW(ViewFile{folder}, Failure) << size;
  }
  platform::writeFile(path, bytes + "left over");
  EXPECT_EQ(ViewFile(folder).records().size(), 2u);
  constexpr size_t kMostBytes = 64 << 20;
  // The file grows behind its valid records, where other bytes were just accepted, so only its
  // size can make it fail.
  std::filesystem::resize_file(path, kMostBytes + 1);
  EXPECT_THROW(ViewFile{folder}, Failure) << "so long that reading it could take all memory";
}

}  // namespace
}  // namespace engine
