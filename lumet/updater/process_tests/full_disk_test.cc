#include <errno.h>
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/statvfs.h>

#include <list>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/trial_fixture.h"

namespace updater {
namespace {

using testing::ContainerEq;
using testing::HasSubstr;

// A file system in memory whose size can be changed. It is mounted for this test program alone, and
// disappears with it.
class ElasticDisk {
 public:
  ElasticDisk(const base::FilePath& directory, uid_t owner) : path_(directory.value()) {
    const std::string options = "mode=755,uid=" + std::to_string(owner);
    is_mounted_ = base::CreateReadableDirectory(directory) && unshare(CLONE_NEWNS) == 0 &&
                  mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("none", path_.c_str(), "tmpfs", 0, options.c_str()) == 0;
  }
  ~ElasticDisk() { umount2(path_.c_str(), MNT_DETACH); }

  bool is_mounted() const { return is_mounted_; }

  // Shrinks the disk until it has no free space left. The kernel refuses the new size if a process
  // has written something since the size was calculated. Then this function calculates the size
  // again.
  void Fill() {
    struct statvfs info;
    do {
      ASSERT_EQ(statvfs(path_.c_str(), &info), 0);
    } while (!Resize(std::to_string((info.f_blocks - info.f_bfree) * info.f_frsize)) &&
             errno == EINVAL);
  }
  void MakeRoom() { ASSERT_TRUE(Resize("50%")); }

 private:
  bool Resize(const std::string& size) {
    return mount("", path_.c_str(), "", MS_REMOUNT, ("size=" + size).c_str()) == 0;
  }

  const std::string path_;
  bool is_mounted_;
};

class FullDiskTest : public TrialFixture {
 protected:
  void SetUp() override {
    TrialFixture::SetUp();
    if (IsSkipped()) return;
    for (const base::FilePath& path : {machine->LibraryPath(""), machine->AppPath("x").DirName()}) {
      if (!disks_.emplace_back(path, machine->user()).is_mounted())
        GTEST_SKIP() << "mounting is forbidden here";
    }
    InstallWithNotesBundle();
  }

  // Runs "--update-apps" and returns what it prints. The disks become full in the stage `stage`,
  // after `steps_with_room` of its steps. From then on nothing can be written, not even the log or
  // the prefs, and deleting files doesn't free any space.
  std::string UpdateWithDiskFullFrom(Stage stage, int steps_with_room) {
    PublishNextVersion();
    // Each process's crash handler deletes a file of 1 MiB in this folder. That would make room on
    // the full disk.
    EXPECT_TRUE(base::DeletePathRecursively(machine->InstallPath("crash_metrics")));
    DiskStepper stepper(*machine, machine->UpdaterCommand(machine->Current(), {"--update-apps"}));
    Stage reached = Stage::kStart;
    while (const std::optional<DiskStepper::Step> step = stepper.Next()) {
      reached = StageAt(*step, reached);
      if (reached < stage || steps_with_room-- > 0) continue;
      for (ElasticDisk& disk : disks_) disk.Fill();
      // On a real disk, a rename can fail because the disk is full. On this file system it can't,
      // so the failure is simulated in the stage kExchange. If the disk is full from an earlier
      // stage on, the update has to fail before it comes to the rename.
      if (stage == Stage::kExchange && reached == stage && step->is_rename) stepper.Fail(ENOSPC);
    }
    EXPECT_GE(reached, stage);
    EXPECT_THAT(machine->Processes(), testing::IsEmpty());
    for (ElasticDisk& disk : disks_) disk.MakeRoom();
    const ScratchMachine::Outcome outcome = ScratchMachine::Finish(stepper.program());
    EXPECT_EQ(outcome.exit_code, 0) << outcome.errors;
    return outcome.output;
  }

  void ExpectNewAfterNextWake() {
    EXPECT_EQ(machine->Wake().exit_code, 0);
    EXPECT_EQ(WholeVersion(), newest());
    EXPECT_EQ(RegisteredVersion(), newest());
  }

 private:
  std::list<ElasticDisk> disks_;
};
INSTANTIATE_IN_BOTH_SCOPES(FullDiskTest);

TEST_P(FullDiskTest, TheOldVersionStaysTheErrorSaysWhyAndTheNextWakeSucceeds) {
  constexpr struct {
    Stage stage;
    int steps_with_room;
    const char* error;
  } kCases[] = {
      {Stage::kStart, 0, "error code: 13, extra code: 0"},  // The download wouldn't fit.
      // Writing the download fails.
      {Stage::kDownload, 1, "error code: 200, extra code: -1023"},
      {Stage::kUnpacking, 3, "error code: 4, extra code: 28"},  // Unzipping fails with ENOSPC.
      {Stage::kCopy, 8, "error code: 74103, extra code: -6"},   // There is no room for the bundle.
      {Stage::kExchange, 0, "error code: 74103, extra code: -6"},
  };
  const Texts tidy_disk = ListDisk();
  for (const auto& [stage, steps_with_room, error] : kCases) {
    SCOPED_TRACE(stage);
    const std::string output = UpdateWithDiskFullFrom(stage, steps_with_room);
    EXPECT_THAT(output, HasSubstr(std::string("\"notes\": update failed, ") + error + "\n"));
    EXPECT_EQ(WholeVersion(), newest() - 1);
    EXPECT_EQ(RegisteredVersion(), newest() - 1);
    // No temporary files are left. Otherwise they would keep the disk full until a clean-up a day
    // later.
    EXPECT_THAT(ListDisk(), testing::IsSubsetOf(tidy_disk));
    ExpectNewAfterNextWake();
    ASSERT_THAT(ListDisk(), ContainerEq(tidy_disk));
  }
}

TEST_P(FullDiskTest, AVersionThatCannotBeRecordedKeepsItsRegistration) {
  const Texts tidy_disk = ListDisk();
  EXPECT_THAT(UpdateWithDiskFullFrom(Stage::kRecording, 0), HasSubstr("updated version: 2\n"));
  EXPECT_EQ(WholeVersion(), 2);
  EXPECT_EQ(RegisteredVersion(), 1);
  ExpectNewAfterNextWake();
  EXPECT_THAT(ListDisk(), ContainerEq(tidy_disk));
}

}  // namespace
}  // namespace updater
