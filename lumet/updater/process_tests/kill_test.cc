// Kills the updater at random moments. The test prints its seed. With --gtest_random_seed=SEED it
// chooses the same moments again.

#include <gmock/gmock.h>
#include <sys/mount.h>

#include <iostream>
#include <map>
#include <random>
#include <vector>

#include "base/files/file_util.h"
#include "lumet/updater/process_tests/trial_fixture.h"
#include "testing/file_fixture.h"

namespace updater {
namespace {

// Returns the stage in which the update is killed, for each round of the test. With a sanitizer a
// round takes ten times as long, so each scope gets only half of the stages.
std::vector<Stage> StagesOfRounds([[maybe_unused]] bool is_system) {
  using enum Stage;
#ifdef TARVEL_SANITIZE
  return is_system ? std::vector{kDownload, kCopy, kRecording}
                   : std::vector{kStart, kUnpacking, kExchange};
#else
  std::vector<Stage> stages;
  for (int i = 0; i < 3; ++i)
    stages.insert(stages.end(), {kStart, kDownload, kUnpacking, kCopy, kExchange, kRecording});
  return stages;
#endif
}

// The moment just before a step of a stage. The steps of each stage are counted from 0.
struct Moment {
  bool operator==(const Moment&) const = default;

  Stage stage = Stage::kStart;
  int step = 0;
};

// Mounts an overlay file system over a folder, as on a machine that starts from a read-only image.
// On an overlay, directories that belong to the image can't be renamed.
class Image {
 public:
  Image(const base::FilePath& folder, const base::FilePath& layers)
      : folder_(folder.value()), layers_(layers.value()) {
    is_mounted_ =
        base::CreateDirectory(layers) && mount("none", layers_.c_str(), "tmpfs", 0, nullptr) == 0;
    if (!is_mounted_) return;
    const std::string options =
        "lowerdir=" + folder_ + ",upperdir=" + layers_ + "/upper,workdir=" + layers_ + "/work";
    EXPECT_TRUE(base::CreateReadableDirectory(layers.Append("upper")) &&
                base::CreateDirectory(layers.Append("work")) &&
                mount("overlay", folder_.c_str(), "overlay", 0, options.c_str()) == 0);
  }
  ~Image() {
    if (!is_mounted_) return;
    EXPECT_TRUE(testing::Unmount(folder_) && testing::Unmount(layers_));
  }

  // Returns false if this process may not mount file systems.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string folder_, layers_;
  bool is_mounted_ = false;
};

class KillTest : public TrialFixture {
 protected:
  // Runs the hourly job, which updates the application, and kills all processes at `moment`. The
  // number of steps varies a little, so the update may finish before `moment` comes. In this case,
  // returns false.
  bool UpdateAndKillAt(std::optional<Moment> moment) {
    return UpdateAndKillWhen([moment](Moment now) { return now == moment; });
  }

  bool UpdateAndKillWhen(const std::function<bool(Moment now)>& is_time) {
    PublishNextVersion();
    machine->MakeCheckDue();
    DiskStepper stepper(*machine, WakeCommand());
    std::map<Stage, int> steps;
    Stage stage = Stage::kStart;
    bool has_killed = false;
    while (const std::optional<DiskStepper::Step> step = stepper.Next()) {
      stage = StageAt(*step, stage);
      has_killed = is_time({stage, steps[stage]++});
      if (has_killed) break;
    }
    machine->KillAll();
    ScratchMachine::Finish(stepper.program());
    if (has_killed) return true;
    EXPECT_EQ(RegisteredVersion(), newest());
    steps_of_whole_update_ = steps;
    return false;
  }

  void ExpectOldOrNewAfterKillAt(Moment moment) {
    const int latest = moment.stage < Stage::kExchange ? newest() - 1 : newest();
    EXPECT_THAT(WholeVersion(), testing::AnyOf(newest() - 1, latest));
    // If the new version were recorded before it is in place, the updater would never install it.
    EXPECT_THAT(RegisteredVersion(), testing::AnyOf(newest() - 1, WholeVersion()));
  }

  // Runs the hourly job, and expects that it finishes the update. `ScratchMachine::Wake` would
  // first make an update check due. This function doesn't, because the check must still be due
  // after the update was killed.
  void ExpectNewAfterNextWake() {
    EXPECT_EQ(machine->RunUpdater(machine->Current(), {"--wake-all"}).exit_code, 0);
    EXPECT_EQ(WholeVersion(), newest());
    EXPECT_EQ(RegisteredVersion(), newest());
  }

  // Kills an update when `fraction` of the stage's steps are done, and expects that the next hourly
  // job finishes it.
  void KillAndRecover(Stage stage, double fraction) {
    Moment moment = {stage};
    do {
      ASSERT_GT(steps_of_whole_update_[stage], 0) << stage;
      moment.step = static_cast<int>(fraction * steps_of_whole_update_[stage]);
    } while (!UpdateAndKillAt(moment) && !HasFailure());
    std::cout << "Killed before step " << moment.step << " of " << steps_of_whole_update_[stage]
              << " of the " << stage << ": " << (WholeVersion() == newest() ? "new" : "old")
              << std::endl;
    ExpectOldOrNewAfterKillAt(moment);
    ExpectNewAfterNextWake();
  }

  Texts WakeCommand() { return machine->UpdaterCommand(machine->Current(), {"--wake-all"}); }

  std::map<Stage, int> steps_of_whole_update_;
};
INSTANTIATE_IN_BOTH_SCOPES(KillTest);

TEST_P(KillTest, LeavesTheOldOrTheNewApplicationAndTheNextWakeFinishes) {
  const int seed = testing::UnitTest::GetInstance()->random_seed();
  std::cout << "--gtest_random_seed=" << seed << std::endl;
  std::mt19937 random(2 * seed + IsSystem());
  ASSERT_NO_FATAL_FAILURE(InstallWithNotesBundle());
  UpdateAndKillAt(std::nullopt);
  const Texts tidy_disk = ListDisk();

  // First kills the update just before the new bundle gets its final name, because a random choice
  // rarely hits this moment. If the updater had already moved the old bundle away, the application
  // would be missing now.
  KillAndRecover(Stage::kExchange, 0);
  for (const Stage stage : StagesOfRounds(IsSystem())) {
    if (HasFailure()) return;
    KillAndRecover(stage, std::uniform_real_distribution<>()(random));
  }
  if (HasFailure()) return;

  // Temporary files are only deleted when they are older than a day, since newer ones may belong to
  // a running process.
  machine->LetDaysPass(2);
  UpdateAndKillAt(std::nullopt);
  EXPECT_THAT(ListDisk(), testing::ContainerEq(tidy_disk));
}

// On an overlay file system, the old and the new bundle can't be exchanged in a single step. So for
// a moment neither is in place. If the update is killed then, the application must not count as
// uninstalled.
TEST_P(KillTest, AnApplicationOfTheMachinesImageIsNotLostEither) {
  if (!IsSystem()) GTEST_SKIP() << "Only root can mount.";
  ASSERT_NO_FATAL_FAILURE(InstallWithNotesBundle());
  const Image image(machine->AppPath(""), machine->Path("layers"));
  if (!image.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  const base::FilePath bundle = machine->AppPath("Notes.app");
  EXPECT_TRUE(UpdateAndKillWhen([&](Moment) { return !base::PathExists(bundle); }));
  ExpectNewAfterNextWake();
  EXPECT_TRUE(machine->WaitUntilQuiet());
}

}  // namespace
}  // namespace updater
