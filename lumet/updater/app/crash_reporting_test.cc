#include "lumet/updater/app/crash_reporting.h"

#include <fcntl.h>
#include <sys/resource.h>

#include <set>
#include <string>

#include "base/files/file_enumerator.h"
#include "base/files/places.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

// Runs a crash handler whose install directory is below argv[0]. No file can become larger than
// argv[1] bytes, as on a full disk.
TEST_CHILD(CrashHandler) {
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const rlim_t room = std::stoul(argv[1]);
  const rlimit limit = {room, room};
  return setrlimit(RLIMIT_FSIZE, &limit) == 0 ? CrashReporterMain(UpdaterScope::kSystem) : -1;
}

using CrashHandlerTest = testing::FileFixture;

TEST_F(CrashHandlerTest, KeepsTheLastReportsThatAreWhole) {
  base::SetMachineRootForTests(Path(""));
  ASSERT_TRUE(CreateInstallDirectory(UpdaterScope::kSystem));
  const base::FilePath directory =
      GetInstallDirectory(UpdaterScope::kSystem)->Append("crash_reports");
  // The names of these reports contain a time in the far future, as if the clock had been wrong.
  // They must be deleted before any other report.
  ASSERT_TRUE(base::CreateDirectory(directory));
  for (int i = 10; i < 40; ++i) {
    const std::string name = "90000000000000" + std::to_string(i) + "-1.txt";
    ASSERT_TRUE(base::WriteFile(directory.Append(name), "from the future"));
  }
  std::string reports;
  std::set<std::string> last_reports;
  for (int i = 0; i < 40; ++i) {
    const std::string report = "process " + std::to_string(i) + "\nend\n";
    reports += report;
    if (i >= 10) last_reports.insert(report);
  }
  Write("reports", reports);

  for (const char* const room : {"1000", "5"}) {
    const base::ScopedFD input(open(Path("reports").value().c_str(), O_RDONLY | O_CLOEXEC));
    testing::Child handler("CrashHandler", {Path("").value(), room}, {.fds = {{input.get(), 0}}});
    EXPECT_EQ(handler.Wait(), 0);
    std::set<std::string> kept;
    base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::FILES)
        .ForEach([&](const base::FilePath& path) {
          std::string report;
          EXPECT_TRUE(base::ReadFileToString(path, &report));
          kept.insert(report);
        });
    EXPECT_EQ(kept, last_reports) << room;
  }
}

}  // namespace
}  // namespace updater
