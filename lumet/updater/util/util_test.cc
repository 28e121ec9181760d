#include <sys/stat.h>

#include "base/files/places.h"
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
  const mode_t old_umask = umask(077);
  EXPECT_TRUE(CreateInstallDirectory(UpdaterScope::kSystem));
  umask(old_umask);
  base::FilePath directory = *GetInstallDirectory(UpdaterScope::kSystem);
  EXPECT_EQ(directory, Path("tree").Append(kRelative));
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
                .Append(kUpdaterVersion)
                .Append("TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater"));
}

TEST(CommandLineTest, HidesTheTagOfAnInstallation) {
  constexpr struct {
    const char* word;
    const char* shown;
  } kCases[] = {{"--install=etoken=abc", "--install=(hidden)"},
                {"-handoff=etoken=abc", "-handoff=(hidden)"},
                {"--Install=etoken=abc", "--Install=(hidden)"},
                {"--install", "--install"},
                {"--app-id=abc", "--app-id=abc"}};
  for (const auto& [word, shown] : kCases) {
    const char* const argv[] = {"updater", word, "--system"};
    EXPECT_EQ(WithoutSecrets(base::CommandLine(3, argv)).GetCommandLineString(),
              std::string("updater ") + shown + " --system");
  }
}

}  // namespace
}  // namespace updater
