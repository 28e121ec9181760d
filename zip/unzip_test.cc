/*
 * Extracts archives into real directories and inspects the files, links and log messages that
 * result. Well-formed samples come from the zip program, while hostile and damaged ones are built
 * or altered in memory. The fixture's `Unzip` writes the archive to a file and extracts it into a
 * fresh "deep/out". Since "deep" holds nothing else, anything that escapes by one level appears in
 * its listing.
 */
#include "zip/unzip.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <random>
#include <thread>

#include "base/files/file_enumerator.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "testing/file_fixture.h"
#include "testing/output.h"
#include "zip/testing/archive_builder.h"

namespace zip {
namespace {

using testing::BuildArchive;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::Link;
using ::testing::StderrOf;
using testing::TestEntry;

class UnzipTest : public ::testing::FileFixture {
 protected:
  // Extracts `archive` into "deep/out", which is emptied first.
  bool Unzip(const std::string& archive, const ZipExtractOptions& options = {},
             bool create_links = true) {
    Write("archive", archive);
    // Existing files aren't overwritten, so leftovers of an earlier call would make entries fail.
    EXPECT_TRUE(base::DeletePathRecursively(Path("deep/out")));
    EXPECT_TRUE(base::CreateDirectory(Path("deep/out")));
    return UnzipToDirectory(Path("archive"), Path("deep/out"), options, create_links);
  }

  // Not recursive. The names are sorted because the file system may return them in any order.
  std::vector<std::string> List(std::string_view directory) {
    using base::FileEnumerator;
    std::vector<std::string> names;
    FileEnumerator(Path(directory), /*recursive=*/false, FileEnumerator::NAMES_ONLY)
        .ForEach([&](const base::FilePath& path) { names.push_back(path.BaseName().value()); });
    std::ranges::sort(names);
    return names;
  }

  // Returns an archive of a small directory tree that the zip program has made in a time zone five
  // hours west of Greenwich.
  std::string ZipSample(const std::string& options) {
    // `$0` is the directory of the test and `$1` the options. `$1` is unquoted so that "-P secret"
    // becomes two arguments and an empty string none. An old made.zip is removed because zip would
    // add to it. "bin" gets its time last, since creating files in it changes that time.
    // 2400000000 is above 2147483647, the largest time that a signed 32-bit number can hold.
    constexpr char kScript[] = R"(
        set -e; cd "$0"; rm -rf in made.zip; mkdir -p in/bin in/empty; cd in
        seq 100000 > bin/long; printf run > bin/run; chmod 4755 bin/run; ln -s bin/run link
        touch -hd @1600000000 bin/run link; touch -d @2400000000 bin
        TZ=West5 zip -qry $1 ../made.zip .)";
    std::string output;
    EXPECT_TRUE(base::GetAppOutput({"sh", "-c", kScript, Path("").value(), options}, &output));
    return Read("made.zip");
  }
};

TEST_F(UnzipTest, ExtractsWhatTheZipProgramMakesAlsoBehindAHeader) {
  // The second header contains another archive, which must be ignored.
  for (const std::string& header : {std::string(), "Zn24" + BuildArchive({{"forged"}})}) {
    // Deflated, stored, zip64 and encrypted entries. The password is passed in every round and
    // must not disturb the archives without encryption.
    for (const char* const options : {"", "-0", "-fz", "-P secret"}) {
      SCOPED_TRACE(options);
      ASSERT_TRUE(Unzip(header + ZipSample(options), {.password = "secret"}));
      EXPECT_THAT(List("deep/out"), ElementsAre("bin", "empty", "link"));
      EXPECT_TRUE(Read("deep/out/bin/long") == Read("in/bin/long"));
      EXPECT_EQ(std::filesystem::read_symlink(Path("deep/out/link").value()), "bin/run");
      struct stat run, plain, bin, link;
      ASSERT_EQ(base::File::Stat(Path("deep/out/bin/run"), &run), 0);
      ASSERT_EQ(base::File::Stat(Path("deep/out/bin/long"), &plain), 0);
      // Of the mode 4755, only the owner's rights remain: the set-user-ID bit and the access of
      // others are dropped.
      EXPECT_EQ(run.st_mode & 07777, 0700u);
      EXPECT_EQ(plain.st_mode & 07777, 0600u);
      ASSERT_EQ(base::File::Stat(Path("deep/out/bin"), &bin), 0);
      ASSERT_EQ(base::File::Lstat(Path("deep/out/link"), &link), 0);
      EXPECT_EQ(run.st_mtime, 1600000000);
      EXPECT_EQ(link.st_mtime, 1600000000);
      // The time is right only if it is set after the files in "bin" have been created.
      EXPECT_EQ(bin.st_mtime, 2400000000);
    }
  }
}

TEST_F(UnzipTest, NeedsTheRightPassword) {
  const std::string archive = ZipSample("-P secret");
  EXPECT_FALSE(Unzip(archive));
  EXPECT_FALSE(Unzip(archive, {.password = "wrong"}));
}

TEST_F(UnzipTest, AnEmptyArchiveIsOneButAnEmptyFileIsNot) {
  // Without entries, the archive is just an end record of 22 bytes.
  EXPECT_TRUE(Unzip(BuildArchive({})));
  EXPECT_TRUE(Unzip("header" + BuildArchive({})));
  EXPECT_FALSE(Unzip(""));
}

TEST_F(UnzipTest, ACommentMayLookLikeTheEndOfAnotherArchive) {
  // The comment has the signature and the 22 bytes of an end record, but its last field states a
  // comment of 65535 bytes, for which there is no room. So the search must go on to the real
  // record before it.
  const std::string comment = "PK\5\6" + std::string(18, '\xFF');
  std::string archive = BuildArchive({{"a", "1"}});
  // The archive's last two bytes are the length of its comment, which changes from 0 to 22.
  archive.replace(archive.size() - 2, 2, testing::LittleEndian(comment.size(), 2));
  ASSERT_TRUE(Unzip("header" + archive + comment));
  EXPECT_EQ(Read("deep/out/a"), "1");
}

TEST_F(UnzipTest, FailsAtANameThatItCannotRead) {
  // The name is plain ASCII, so only the unknown encoding can make this fail.
  EXPECT_FALSE(Unzip(BuildArchive({{"a"}}), {.encoding = "no such encoding"}));
}

TEST_F(UnzipTest, MakesTheLinksOfAFramework) {
  // The first two links are created before their targets exist. Reading "bin/tool" then follows
  // three links: to "F/F", through "F/Versions/Current" and on to "F/Versions/A/F". The target
  // "../F/F" is allowed because "bin/tool" is one directory deep, which its single ".." uses up.
  ASSERT_TRUE(Unzip(BuildArchive({Link("F/F", "Versions/Current/F"),
                                  Link("F/Versions/Current", "./A"),
                                  {"F/Versions/A/F", "code"},
                                  Link("bin/tool", "../F/F")})));
  EXPECT_EQ(Read("deep/out/bin/tool"), "code");
}

TEST_F(UnzipTest, RefusesHostileEntries) {
  constexpr char kOutside[] = "Won't create link with target outside extract dir";
  // A link to "." is refused because it would be the destination itself. The link "d/e/up" is
  // allowed, as it leads to "d". But through it, "up/../../x" leads from "d" to "deep/x", although
  // the text alone suggests "d/x"; hence no ".." may follow a name. "a//b/l/m" reaches the link
  // "a/b/l" by another spelling. The target of 9000 bytes exceeds the limit of 8192.
  const struct {
    std::vector<TestEntry> entries;
    const char* complaint;
  } kCases[] = {
      {{{"a/.."}}, "Found unsafe entry 'a/UP' in ZIP"},
      {{Link("l", "/etc")}, "Won't create link with an absolute target"},
      {{Link("l", "../x")}, kOutside},
      {{Link("l", ".")}, kOutside},
      {{Link("d/l", "..")}, kOutside},
      {{Link("d/l", "./../../x")}, kOutside},
      {{Link("d/e/up", ".."), Link("l", "d/e/up/../../x")}, kOutside},
      {{Link("d/e/up", ".."), Link("d/e/l", "up/../../x")}, kOutside},
      {{{"d/"}, Link("l", "d"), {"l/x"}}, "Found entry 'l/x' in symlinked directory 'l'"},
      {{{"d/"}, Link("a/b/l", "../../d"), Link("a//b/l/m", "../../x")}, "in symlinked directory"},
      {{Link("l", "x"), {"l"}}, "Cannot create file"},
      {{{"twice", "1"}, {"twice", "2"}}, "Cannot create file"},
      {{Link("l", std::string(9000, 'a'))}, "Failed to read link target"}};
  for (const auto& test : kCases) {
    // The complaints that quote a name need INFO records to be logged, since `Redact` hides the
    // paths otherwise.
    EXPECT_THAT(StderrOf([&] { EXPECT_FALSE(Unzip(BuildArchive(test.entries))); }),
                HasSubstr(test.complaint));
    EXPECT_THAT(List("deep"), ElementsAre("out"));
  }
}

// On a file system that ignores case, the link "a/l" also has the name "a/L". So the extraction
// can't recognise links only by the names of their entries. This test imitates such a file system
// with a link that exists before the extraction.
TEST_F(UnzipTest, WritesThroughNoLinkWhateverItsName) {
  ASSERT_TRUE(base::CreateDirectory(Path("out/a")) && base::CreateDirectory(Path("elsewhere")));
  ASSERT_TRUE(base::CreateSymbolicLink(Path("elsewhere"), Path("out/a/L")));
  // A file, a directory and a link. The link's target would be accepted by itself: "a/L/link" is
  // two directories deep, which covers both "..". So only the check for links above the entry can
  // refuse it.
  for (const TestEntry& entry : {TestEntry{"a/L/file"}, {"a/L/b/"}, Link("a/L/link", "../../x")}) {
    Write("archive", BuildArchive({entry}));
    EXPECT_FALSE(UnzipToDirectory(Path("archive"), Path("out"), {}, /*create_links=*/true));
  }
  EXPECT_THAT(List("elsewhere"), ElementsAre());
}

TEST_F(UnzipTest, SkipsWhatIsFilteredAndOnRequestWhatFails) {
  const std::string archive = BuildArchive({{"first", "123"},
                                            {"filtered", "1"},
                                            {.name = "bad", .content = "12", .stated_checksum = 1},
                                            Link("link", "first"),
                                            {"last", "1234"}});
  uint64_t progress = 0;
  ZipExtractOptions options = {
      .filter = base::BindRepeating(
          [](const base::FilePath& path) { return path.value() != "filtered"; }),
      .progress = base::BindRepeating([](uint64_t* sum, uint64_t bytes) { *sum += bytes; },
                                      base::Unretained(&progress))};
  EXPECT_FALSE(Unzip(archive, options, /*create_links=*/false));
  // The filtered entry is no failure, but the wrong checksum of "bad" ends the extraction before
  // "last". The file "bad" doesn't stay behind.
  EXPECT_THAT(List("deep/out"), ElementsAre("first"));

  progress = 0;
  options.continue_on_error = true;
  EXPECT_TRUE(Unzip(archive, options, /*create_links=*/false));
  EXPECT_THAT(List("deep/out"), ElementsAre("first", "last"));
  // 3 bytes of "first", 2 of "bad" and 4 of "last". The content of "bad" counts because its
  // checksum can be judged only after all of it has been read.
  EXPECT_EQ(progress, 9u);
}

TEST_F(UnzipTest, ExtractsSeveralArchivesAtOnce) {
  std::vector<TestEntry> entries;
  for (int i = 0; i < 100; ++i) entries.push_back({std::to_string(i), "content"});
  Write("archive", BuildArchive(entries));
  const auto extract = [&](const char* directory) {
    ASSERT_TRUE(base::CreateDirectory(Path(directory)));
    // Each call opens the archive itself, so the two threads share no file position.
    EXPECT_TRUE(UnzipToDirectory(Path("archive"), Path(directory), {}, /*create_links=*/true));
  };
  std::thread other(extract, "other");
  extract("one");
  other.join();
  EXPECT_EQ(List("one"), List("other"));
}

TEST_F(UnzipTest, FailsOnAFullDisk) {
  const ::testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  Write("archive", BuildArchive({{"large", std::string(1 << 20, 'a')}}));
  EXPECT_FALSE(UnzipToDirectory(Path("archive"), Path("disk"), {}, /*create_links=*/true));
  // `errno` is checked before `List` makes system calls that could change it. The empty listing
  // then shows that the partial file was removed.
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_THAT(List("disk"), ElementsAre());
}

TEST_F(UnzipTest, DamagedArchivesStayInside) {
  const std::string originals[] = {
      BuildArchive({{"d/"}, {"d/a", std::string(300, 'a')}, Link("d/l", "../d/a"), {"../b", "b"}}),
      ZipSample("-fz -x bin/long @")};
  // The fixed seed makes every run damage the archives in the same way.
  std::mt19937 random(1);
  StderrOf([&] {
    for (int round = 0; round < 1500; ++round) {
      std::string archive = originals[round % 2];
      // Overwrites one to three bytes, depending on the round. Every eleventh round also removes
      // up to 39 bytes, which shifts all that follows.
      for (int i = 0; i <= round % 3; ++i) archive[random() % archive.size()] = random();
      if (round % 11 == 0) archive.erase(random() % archive.size(), random() % 40);
      // The result is ignored, since some damage does no harm. What counts is that nothing crashes
      // or appears beside "out". Going on after errors lets the entries behind a damaged one be
      // tried, too.
      Unzip(archive, {.continue_on_error = true});
    }
  });
  EXPECT_THAT(List("deep"), ElementsAre("out"));
}

}  // namespace
}  // namespace zip
