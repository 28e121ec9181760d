#include "platform/disk_image/disk_image.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "base/process/launch.h"
#include "base/strings/base64.h"
#include "base/strings/string_util.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "zip/testing/archive_builder.h"

namespace platform {
namespace {

void PutBigEndian(std::string& record, size_t offset, uint64_t value, int size) {
  const std::string bytes = zip::testing::LittleEndian(value, size);
  std::ranges::reverse_copy(bytes, record.begin() + offset);
}

// Returns a compressed disk image with the content `plain`: the deflated data as one chunk, a
// property list with the table of chunks, and a trailer.
std::string CompressImage(const std::string& plain, const std::string& kind) {
  const std::string data = zip::testing::Deflate(plain, 6, 0, /*window_bits=*/15);
  const uint64_t sectors = plain.size() / 512;

  std::string table = "mish" + std::string(280, '\0');
  PutBigEndian(table, 4, /*version*/ 1, 4);
  PutBigEndian(table, 16, sectors, 8);
  PutBigEndian(table, 200, /*chunks*/ 2, 4);
  PutBigEndian(table, 204, /*a deflated one*/ 0x80000005, 4);
  PutBigEndian(table, 220, sectors, 8);
  PutBigEndian(table, 236, data.size(), 8);
  PutBigEndian(table, 244, /*the last one*/ 0xFFFFFFFF, 4);
  PutBigEndian(table, 252, sectors, 8);
  const std::string list =
      "<?xml version=\"1.0\"?><plist><dict><key>resource-fork</key><dict><key>blkx</key><array>"
      "<dict><key>Name</key><string>whole disk (" +
      kind + " : 0)</string><key>Data</key><data>" + base::Base64Encode(base::AsByteSpan(table)) +
      "</data></dict></array></dict></dict></plist>";

  std::string trailer = "koly" + std::string(508, '\0');
  PutBigEndian(trailer, 4, /*version*/ 4, 4);
  PutBigEndian(trailer, 8, trailer.size(), 4);
  PutBigEndian(trailer, 32, data.size(), 8);
  PutBigEndian(trailer, 216, /*the list's offset*/ data.size(), 8);
  PutBigEndian(trailer, 224, list.size(), 8);
  PutBigEndian(trailer, 492, sectors, 8);
  return data + list + trailer;
}

// Returns an HFS+ attributes file, which is a B-tree. It gives the top folder one empty extended
// attribute "a". The first node of the tree has only the fields that 7-Zip reads.
std::string MakeAttributes() {
  constexpr int kNodeSize = 4096, kTopFolder = 2;
  std::string nodes(2 * kNodeSize, '\0');
  const struct {
    int offset, value, size;
  } kNumbers[] = {{24, /*first leaf*/ 1, 4},
                  {32, kNodeSize, 2},
                  {36, /*nodes*/ 2, 4},
                  {kNodeSize + 8, /*a leaf*/ 0xFF01, 2},
                  {kNodeSize + 10, /*records*/ 1, 2},
                  {kNodeSize + 14, /*size of the key*/ 14, 2},
                  {kNodeSize + 18, kTopFolder, 4},
                  {kNodeSize + 26, /*size of the name*/ 1, 2},
                  {kNodeSize + 28, 'a', 2},
                  {kNodeSize + 30, /*its content follows*/ 0x10, 4},
                  {2 * kNodeSize - 4, /*the record's end*/ 46, 2},
                  {2 * kNodeSize - 2, /*and its start*/ 14, 2}};
  for (const auto& [offset, value, size] : kNumbers) PutBigEndian(nodes, offset, value, size);
  return nodes;
}

// Returns an image of a FAT file system, which has no execute bits, with one empty file.
std::string MakeFatImage() {
  std::string image("\xEB\x3C\x90\0\0\0\0\0\0\0\0\0\2\1\1\0\1\x10\0\x40\0\xF8\1\0\1\0\1", 27);
  image.resize(64 * 512);
  image.replace(510, 5, "\x55\xAA\xF8\xFF\xFF");
  image.replace(1024, 12, "FILE        ");
  return image;
}

// The tests run these two functions in child processes. The first argument is the temporary
// directory that the child should use.
TEST_CHILD(AttachAndBeKilled) {
  setenv("MAC_LUMORA_TMPDIR", argv[0].c_str(), /*replace=*/1);
  DiskImage image;
  return image.Attach(base::FilePath(argv[1]), base::TimeTicks::Now() + base::Days(1))
             ? raise(SIGKILL)
             : 1;
}
TEST_CHILD(DeleteOlderThanHours) {
  setenv("MAC_LUMORA_TMPDIR", argv[0].c_str(), /*replace=*/1);
  DiskImage::DeleteAbandoned(base::Hours(std::stoi(argv[1])));
  return 0;
}

class DiskImageTest : public testing::FileFixture {
 protected:
  // Runs the shell commands in an empty folder, and makes an image of that folder.
  base::FilePath MakeImage(const std::string& commands, const std::string& options = "-R",
                           const std::string& tool = "genisoimage") {
    const std::string script = "set -e; cd \"$0\"; rm -rf in; mkdir in; cd in; " + commands + "; " +
                               tool + " -quiet " + options +
                               " -o '../-a*.dmg' . 2>/dev/null; chmod -R u+w .";
    std::string output;
    EXPECT_TRUE(base::GetAppOutput({"sh", "-c", script, Path("").value()}, &output));
    return Path("-a*.dmg");
  }

  // Runs the shell commands in an empty folder, and returns the content of an HFS+ volume with the
  // files of that folder.
  std::string MakeMacVolume(const std::string& commands, const std::string& options = "") {
    const std::string image =
        Read(MakeImage(commands, "-hfsplus " + options, "xorriso -as mkisofs").BaseName().value());
    // The tool puts an ISO file system in front of the HFS+ volume. Cut it off.
    return image.substr(image.find("H+") - 1024);
  }

  const base::TimeTicks never_ = base::TimeTicks::Now() + base::Days(1);
};

TEST_F(DiskImageTest, KeepsExecuteBitsAndLinksAndLeavesNothing) {
  Write("-another.dmg", "would match the name as a pattern");
  base::FilePath volume;
  {
    DiskImage image;
    ASSERT_TRUE(image.Attach(
        MakeImage("mkdir -p F/Versions/A; printf code > F/Versions/A/é; chmod 755 F/Versions/A/é; "
                  "ln -s A F/Versions/Current; ln -s Versions/Current/é F/F; mkdir bin; "
                  "ln -s ../F/F bin/tool; : > .install; "
                  "chmod 555 F/Versions/A"),
        never_));
    volume = image.volume();
    std::string content;
    EXPECT_TRUE(base::ReadFileToString(volume.Append("bin/tool"), &content));
    EXPECT_EQ(content, "code");
    EXPECT_TRUE(base::IsLink(volume.Append("F/F")));
    EXPECT_EQ(access(volume.Append("F/F").value().c_str(), X_OK), 0);
    EXPECT_NE(access(volume.Append(".install").value().c_str(), X_OK), 0);
  }
  EXPECT_FALSE(base::PathExists(volume));
}

TEST_F(DiskImageTest, LeavesThePublishersUsersAndRightsBehindButNotTheTimes) {
  DiskImage image;
  ASSERT_TRUE(
      image.Attach(MakeImage("mkdir A.app; : > A.app/f; chown -R 1234:1234 A.app || :; "
                             "chmod 6755 A.app/f A.app; touch -d @1600000000 A.app/f A.app"),
                   never_));
  for (const char* const name : {"A.app/f", "A.app"}) {
    struct stat info;
    ASSERT_EQ(stat(image.volume().Append(name).value().c_str(), &info), 0);
    EXPECT_EQ(info.st_uid, geteuid()) << name;
    EXPECT_EQ(info.st_gid, getegid()) << name;
    EXPECT_EQ(info.st_mode & 07777, 0755) << name;
    EXPECT_EQ(info.st_mtime, 1600000000) << name;
  }
}

TEST_F(DiskImageTest, ASingleDirectoryIsTheVolumeUnlessItIsABundle) {
  for (const char* const commands :
       {"mkdir A.app; : > A.app/f", "mkdir -p Volume/A.app/3/4/5/6/7/8/9; : > Volume/A.app/f"}) {
    DiskImage image;
    ASSERT_TRUE(image.Attach(MakeImage(commands), never_));
    EXPECT_TRUE(base::PathExists(image.volume().Append("A.app/f"))) << commands;
  }
}

// Images often contain extended attributes, because files that were downloaded on a Mac have them.
TEST_F(DiskImageTest, AVolumeMayBeCalledLikeItsApplicationAndHaveAttributes) {
  const std::string attributes = MakeAttributes();
  Write("attributes", attributes);
  std::string volume = MakeMacVolume(
      "mkdir A.app; : > A.app/f; chmod 755 A.app/f; cp ../attributes A.app", "-V A.app");
  constexpr int kBlockSize = 2048, kFieldOfAttributes = 1376;
  const uint64_t block_count = attributes.size() / kBlockSize;
  PutBigEndian(volume, kFieldOfAttributes, attributes.size(), 8);
  PutBigEndian(volume, kFieldOfAttributes + 12, block_count, 4);
  PutBigEndian(volume, kFieldOfAttributes + 16, volume.find(attributes) / kBlockSize, 4);
  PutBigEndian(volume, kFieldOfAttributes + 20, block_count, 4);
  Write("plain.dmg", volume);
  Write("compressed.dmg", CompressImage(volume, "Apple_HFS"));
  for (const char* const name : {"plain.dmg", "compressed.dmg"}) {
    DiskImage image;
    ASSERT_TRUE(image.Attach(Path(name), never_)) << name;
    EXPECT_TRUE(base::PathExists(image.volume().Append("A.app/f"))) << name;
  }
}

TEST_F(DiskImageTest, ApplicationsArriveWholeWhateverElseTheImageHas) {
  // These files include two difficult cases for a program that extracts ISO images:
  // - The link to "/usr/bin/env" has such a long name that the image has to store the link's target
  //   in two parts, "/usr/bin" and "env".
  // - The folder with the long name lies deeper than ISO 9660 allows. So some images store the
  //   folder in another place.
  const std::string folder = "A.app/3/4/5/6/7/8/" + std::string(100, 'n') + "/10";
  const std::string commands = "mkdir -p A.app/no " + folder + "; printf code > " + folder +
                               "/tool; chmod 755 " + folder + "/tool; ln -s ../" + folder +
                               "/tool A.app/tool; ln -s /usr/bin/env A.app/" +
                               std::string(89, 'l') + "; ln -s " + std::string(120, 't') +
                               " A.app/long; : > A.app/" + std::string(160, 'n') + "; : > A.app/ü";
  for (const char* const options : {"-R", "-R -D", "-R -J", "-r -J -joliet-long -D", "-R -udf"}) {
    MakeImage(commands, options);
    Write("compressed.dmg", CompressImage(Read("-a*.dmg"), "Apple_ISO"));
    Write("of unknown kind.dmg", CompressImage(Read("-a*.dmg"), "unknown partition"));
    // The tar archive stands in for an image with a file system that this test can't create. 7-Zip
    // extracts the links in an archive in the same way as those in such an image.
    std::string output;
    ASSERT_TRUE(base::GetAppOutput(
        {"tar", "-C", Path("in").value(), "-cf", Path("no iso.dmg").value(), "."}, &output));
    for (const char* const name :
         {"-a*.dmg", "compressed.dmg", "of unknown kind.dmg", "no iso.dmg"}) {
      DiskImage image;
      ASSERT_TRUE(image.Attach(Path(name), never_)) << options;
      std::string differences;
      EXPECT_TRUE(base::GetAppOutput({"diff", "-r", "--no-dereference", Path("in/A.app").value(),
                                      image.volume().Append("A.app").value()},
                                     &differences))
          << name << " made with " << options << ": " << differences;
      EXPECT_EQ(access(image.volume().Append("A.app/tool").value().c_str(), X_OK), 0) << options;
    }
  }
}

// xorriso stores a file that is too large for ISO 9660 as a folder with the file's parts.
TEST_F(DiskImageTest, JoinsAFileThatLiesInPartsInTheImage) {
  DiskImage image;
  ASSERT_TRUE(
      image.Attach(MakeImage("mkdir -p A.app/f; printf on > A.app/f/part_1_of_2_at_0_with_2_of_4; "
                             "printf ce > A.app/f/part_2_of_2_at_2_with_2_of_4"),
                   never_));
  std::string content;
  EXPECT_TRUE(base::ReadFileToString(image.volume().Append("A.app/f"), &content));
  EXPECT_EQ(content, "once");
}

TEST_F(DiskImageTest, WhatAKilledProcessHasLeftIsDeletedWhenItIsOld) {
  const std::string image = MakeImage("mkdir A.app; : > A.app/f; chmod 555 A.app").value();
  const base::FilePath temp = Path("tmp");
  ASSERT_TRUE(base::CreateDirectory(temp));
  const auto clean_up = [&](const char* hours) {
    EXPECT_EQ(testing::Child("DeleteOlderThanHours", {temp.value(), hours}).Wait(), 0);
  };
  ASSERT_EQ(testing::Child("AttachAndBeKilled", {temp.value(), image}).Wait(), -SIGKILL);
  clean_up("1");
  EXPECT_FALSE(base::IsDirectoryEmpty(temp));
  clean_up("-1");
  EXPECT_TRUE(base::IsDirectoryEmpty(temp));

  const base::FilePath open = temp.Append(base::FormatTemporaryFileName("disk_image.open", false));
  ASSERT_TRUE(base::CreateDirectory(open) && base::SetPosixFilePermissions(open, 0777));
  ASSERT_TRUE(base::CreateDirectory(temp.Append("other")));
  const base::FilePath foreign =
      temp.Append(base::FormatTemporaryFileName("disk_image.foreign", false));
  ASSERT_TRUE(base::CreateDirectory(foreign));
  const bool is_foreign = chown(foreign.value().c_str(), geteuid() + 1, -1) == 0;
  clean_up("-1");
  EXPECT_EQ(base::PathExists(foreign), is_foreign);
  EXPECT_TRUE(base::PathExists(open));
  EXPECT_TRUE(base::PathExists(temp.Append("other")));
}

TEST_F(DiskImageTest, RefusesWhatCantArriveWhole) {
  MakeImage("seq 200000 > long; printf 'the end' > short");
  const std::string whole = Read("-a*.dmg");
  // The image contains the directories first, then the file "long", and then the file "short".
  Write("cut early.dmg", whole.substr(0, 40'000));
  Write("cut late.dmg", whole.substr(0, 200'000));
  Write("cut between files.dmg", whole.substr(0, whole.find("the end")));
  Write("text.dmg", "no image");
  Write("fat.dmg", MakeFatImage());
  Write("compressed.dmg", CompressImage(MakeFatImage(), "DOS_FAT_12"));
  for (const char* const name : {"cut early.dmg", "cut late.dmg", "cut between files.dmg",
                                 "text.dmg", "fat.dmg", "compressed.dmg", "missing.dmg"})
    EXPECT_FALSE(DiskImage().Attach(Path(name), never_)) << name;
  // Without "-R", the image has no Rock Ridge fields, so links or execute bits would get lost.
  for (const char* const options : {"-J", "-udf", ""})
    EXPECT_FALSE(DiskImage().Attach(MakeImage("mkdir A.app; : > A.app/f", options), never_))
        << options;
}

// HFS+ keeps the content of files with several hard links in a folder whose name begins with four
// zero characters. No tool can create such a name. So the test creates a folder whose name begins
// with "0000", and replaces the digits in the finished image.
TEST_F(DiskImageTest, RefusesHardLinksThatWouldArriveEmpty) {
  std::string prefix;
  for (const char c : {'0', '0', '0', '0', 'H'}) prefix += {'\0', c};
  for (const std::string content : {"", "iNode7"}) {
    std::string volume = MakeMacVolume(
        "mkdir A.app '0000HFS+ Private Data'; : > A.app/f; chmod 755 A.app/f; cd 0*; touch ./" +
        content + "; cd ..");
    for (size_t at; (at = volume.find(prefix)) != std::string::npos;)
      volume.replace(at, 8, 8, '\0');
    Write("hfs.dmg", volume);
    EXPECT_EQ(DiskImage().Attach(Path("hfs.dmg"), never_), content.empty());
  }
}

// If an image is at least 4 GiB larger than its files together, one of the files has been
// truncated.
TEST_F(DiskImageTest, RefusesAnImageThatCutsOffALargeFile) {
  const base::FilePath image = MakeImage("mkdir A.app; : > A.app/f");
  for (const int64_t gib_in_no_file : {3, 5}) {
    std::filesystem::resize_file(image.value(), gib_in_no_file << 30);
    EXPECT_EQ(DiskImage().Attach(image, never_), gib_in_no_file < 4);
  }
}

}  // namespace
}  // namespace platform
