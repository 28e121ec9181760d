/*
 * Tests the helpers for install paths, application IDs and command lines. The path tests work in a
 * temporary tree that stands in for the machine's root, so nothing outside of it is created. The
 * other tests are tables of inputs, chosen at the edges of each rule.
 */
#include <sys/stat.h>

#include "base/files/places.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

constexpr char kRelative[] = "Library/Application Support/Tarvel/TarvelBrowserUpdater";

using PathsTest = testing::FileFixture;

TEST_F(PathsTest, LetEverybodyReadWhatIsInstalledForTheMachine) {
  base::SetMachineRootForTests(Path("tree"));
  // With this umask, a new directory would get at most mode 0700. The 0755 expected below thus
  // shows that the function sets modes regardless of the caller's umask. The umask belongs to the
  // whole process, so it is restored at once.
  const mode_t old_umask = umask(077);
  EXPECT_TRUE(CreateInstallDirectory(UpdaterScope::kSystem));
  umask(old_umask);
  base::FilePath directory = *GetInstallDirectory(UpdaterScope::kSystem);
  EXPECT_EQ(directory, Path("tree").Append(kRelative));
  // Checks the install directory and its parents up to "Library", but not the root itself.
  for (; directory != Path("tree"); directory = directory.DirName()) {
    int mode = 0;
    EXPECT_TRUE(base::GetPosixFilePermissions(directory, &mode));
    EXPECT_EQ(mode, 0755) << directory;
  }
}

TEST_F(PathsTest, KeepVersionsApart) {
  EXPECT_EQ(GetUpdaterExecutablePath(UpdaterScope::kUser),
            base::GetHomeDir()
                .Append(kRelative)
                .Append(GetUpdaterVersion())
                .Append("TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater"));
}

TEST_F(PathsTest, FindTheOtherVersions) {
  base::SetMachineRootForTests(Path("tree"));
  const base::FilePath install = *GetInstallDirectory(UpdaterScope::kSystem);
  // Of the four entries, only "1.2.3" is expected: the running version is no other version,
  // "Current" is no version, and "4.5" is a file.
  for (const std::string& name :
       {GetUpdaterVersion(), std::string("1.2.3"), std::string("Current")})
    ASSERT_TRUE(base::CreateDirectory(install.Append(name)));
  ASSERT_TRUE(base::WriteFile(install.Append("4.5"), "no directory"));
  EXPECT_EQ(GetVersionExecutablePaths(UpdaterScope::kSystem),
            std::vector{install.Append(
                "1.2.3/TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater")});
}

TEST(AppIdTest, IsValidIfItCanNameAFile) {
  for (const std::string& id : std::vector<std::string>{"a", "{A-1} ~.", std::string(256, 'a')})
    EXPECT_TRUE(IsValidAppId(id)) << id;
  // The limit is 256 characters, so 257 fail. "\xc3\xa4" is a letter outside ASCII in UTF-8.
  for (const std::string& id : std::vector<std::string>{"", ".a", "a/b", "a\\b", "a\n", "a\x7f",
                                                        "\xc3\xa4", std::string(257, 'a')})
    EXPECT_FALSE(IsValidAppId(id)) << id;
}

TEST(AppIdTest, KnowsTheUpdatersFamilyInAnyCase) {
  EXPECT_TRUE(IsUpdaterOrCompanionApp("{D1868AE9-F180-4C46-BBEF-E20FD1AFFA67}"));
  EXPECT_TRUE(IsUpdaterOrCompanionApp("{d6acc642-8982-441d-949b-312d5ccb559f}"));
  EXPECT_TRUE(IsUpdaterOrCompanionApp("COM.TARVEL.VORDELL"));
  // The closing brace is missing, so a mere prefix of a known ID doesn't match.
  EXPECT_FALSE(IsUpdaterOrCompanionOrHelperApp("{d6acc642-8982-441d-949b-312d5ccb559f"));
  EXPECT_FALSE(IsUpdaterOrCompanionApp("@PLATFORM_EXPERIENCE_HELPER_APPID@"));
  // Only the wider function knows the helper's ID, again in any case.
  EXPECT_TRUE(IsUpdaterOrCompanionOrHelperApp("@platform_experience_helper_appid@"));
}

TEST(CommandLineTest, HidesTheTagOfAnInstallation) {
  constexpr struct {
    const char* word;
    const char* shown;
  } kCases[] = {{"--install=etoken=abc", "--install=(hidden)"},
                {"-handoff=etoken=abc", "-handoff=(hidden)"},
                {"--Install=etoken=abc", "--Install=(hidden)"},
                {"--instal=appguid=a&etoken=abc", "--instal=(hidden)"},
                {"--appguid=a&etoken=abc", "--appguid=(hidden)"},
                {"--install", "--install"},
                {"--app-id=abc", "--app-id=abc"}};
  for (const auto& [word, shown] : kCases) {
    const char* const argv[] = {"updater", word, "--system"};
    EXPECT_EQ(WithoutSecrets(base::CommandLine(3, argv)).GetCommandLineString(),
              std::string("updater ") + shown + " --system");
  }
  // Here the value is a separate word, so it must be recognized without its switch.
  const char* const torn[] = {"updater", "--install", "etoken=abc"};
  EXPECT_EQ(WithoutSecrets(base::CommandLine(3, torn)).GetCommandLineString(),
            "updater --install etoken=(hidden)");
}

}  // namespace
}  // namespace updater
