#include "lumet/updater/bundle/with_timeout.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pwd.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/core/descriptor_table.h"
#include "base/core/time_ticks.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"
#include "testing/silent_disk.h"

static constexpr int kLookedUpUserOnOwnThread = 99;

// Replaces `getpwuid_r` of the C library. The real function may use a connection to a directory
// service, which is only open in the file descriptor table that most threads share. So this
// function ends the process if the calling thread has a table of its own.
extern "C" int getpwuid_r(uid_t user, passwd* entry, char* texts, size_t size, passwd** found) {
  if (base::HasOwnDescriptorTable()) _exit(kLookedUpUserOnOwnThread);
  static const auto real = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, "getpwuid_r"));
  return real(user, entry, texts, size, found);
}

namespace updater {
namespace {

using base::FilePath;
using testing::Eventually;
using testing::SilentDisk;

constexpr base::TimeDelta kBriefly = base::Milliseconds(500);

// Opens and reads the file at `path`, and returns its size.
std::optional<size_t> Measure(const FilePath& path) {
  const std::optional<TreeEntry> entry = WalkTo(path, LastLink::kFollow);
  std::string content;
  if (!entry || !base::ReadRegularFileToString(FilePath(entry->ProcPath()), &content, 1000))
    return std::nullopt;
  return content.size();
}

// Calls `InspectWithTimeout`. The arguments are the machine's root and the path to inspect.
TEST_CHILD(LookOnce) {
  base::SetMachineRootForTests(FilePath(argv[0]));
  CreateInstallDirectory(geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser);
  const int error = InspectWithTimeout(FilePath(argv[1]), &Measure) ? 0 : errno;
  base::WriteFile(FilePath(argv[0]).Append("looked"), "");
  return error;
}

TEST_CHILD(LookBriefly) {
  SetInspectionTimeoutForTests(kBriefly);
  return TestChildLookOnce(argv);
}

class WithTimeoutTest : public testing::FileFixture {
 protected:
  FilePath MakeDirectory(const char* name) {
    EXPECT_TRUE(base::CreateDirectory(Path(name)));
    return Path(name);
  }
};

TEST_F(WithTimeoutTest, AnswersOrSaysWhyNot) {
  Write("file", "12345");
  EXPECT_EQ(InspectWithTimeout(Path("file"), &Measure), 5u);
  EXPECT_EQ(InspectWithTimeout(Path("missing"), &Measure), std::nullopt);
  EXPECT_EQ(errno, ENOENT);
}

// The child looks up its user, and must not do so on a thread with a file descriptor table of its
// own. If users come from a directory service, each such call could leak a file descriptor. The
// `getpwuid_r` above ends the child if that happens.
TEST_F(WithTimeoutTest, LooksUpItsUserWhereConnectionsAreShared) {
  testing::Child::Options options;
  if (geteuid() == 0) options.uid = 65534;
  EXPECT_EQ(testing::Child("LookOnce", {"/nonexistent", "/nonexistent/a"}, options).Wait(), ENOENT);
}

TEST_F(WithTimeoutTest, WaitsOnlyOnceForWhatDoesNotAnswer) {
  Write("file", "12345");
  const FilePath place = MakeDirectory("disk");
  {
    const SilentDisk disk(place, SilentDisk::Requests::kTaken);
    if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
    SetInspectionTimeoutForTests(kBriefly);
    const base::TimeTicks start = base::TimeTicks::Now();
    for (int round = 0; round < 30; ++round) {
      for (const char* name : {"a", "b"}) {
        EXPECT_EQ(InspectWithTimeout(place.Append(name), &Measure), std::nullopt);
        EXPECT_EQ(errno, ETIMEDOUT);
      }
      EXPECT_TRUE(Eventually([&] { return InspectWithTimeout(Path("file"), &Measure) == 5u; }));
    }
    // Only the first call for each path waits, which takes 0.75 s for both paths together. If all
    // 60 calls waited for at least 200 ms each, they would take 12 s or more.
    EXPECT_LT(base::TimeTicks::Now() - start, base::Seconds(10));
    // A path that is inspected for the first time has at least 200 ms, however much time other
    // paths have taken.
    for (const char* name : {"c", "d", "e", "f", "g"}) {
      const base::TimeTicks look = base::TimeTicks::Now();
      EXPECT_EQ(InspectWithTimeout(place.Append(name), &Measure), std::nullopt);
      EXPECT_GE(base::TimeTicks::Now() - look, base::Milliseconds(200));
    }
  }
  // Once the file system answers again, calls succeed again.
  Write("disk/a", "123");
  EXPECT_TRUE(
      Eventually([&] { return InspectWithTimeout(place.Append("a"), &Measure).has_value(); }));
}

TEST_F(WithTimeoutTest, AProcessThatCannotGoIsJoinedByNoOther) {
  const FilePath place = MakeDirectory("disk");
  std::optional<SilentDisk> disk(std::in_place, place, SilentDisk::Requests::kTaken);
  if (!disk->is_mounted()) GTEST_SKIP() << "No disk may hang here.";

  const std::vector<std::string> look = {Path("").value(), place.Append("a").value()};
  base::Pipe held;
  testing::Child stuck("LookBriefly", look, {.fds = {{held.write_end.get(), 3}}});
  held.write_end.reset();
  ASSERT_TRUE(Eventually([&] { return base::PathExists(Path("looked")); }));
  // The process can't end, but its file descriptors are closed. So the locks and ports that it had
  // are free.
  pollfd end = {held.read_end.get(), POLLIN, 0};
  EXPECT_EQ(poll(&end, 1, 60'000), 1);
  EXPECT_EQ(testing::Child("LookBriefly", look).Wait(), ETIMEDOUT);
  EXPECT_EQ(waitpid(stuck.pid(), nullptr, WNOHANG), 0);
  disk.reset();
  EXPECT_EQ(stuck.Wait(), ETIMEDOUT);
}

TEST_F(WithTimeoutTest, AProcessDoesNotStayForTheDiskOfAServerThatIsGone) {
  const FilePath place = MakeDirectory("disk");
  const SilentDisk disk(place, SilentDisk::Requests::kIgnored);
  if (!disk.is_mounted()) GTEST_SKIP() << "No disk may hang here.";
  EXPECT_EQ(testing::Child("LookBriefly", {Path("").value(), place.Append("a").value()}).Wait(),
            ETIMEDOUT);
}

}  // namespace
}  // namespace updater
