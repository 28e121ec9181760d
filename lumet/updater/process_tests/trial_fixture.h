#ifndef LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_
#define LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_

#include <iosfwd>
#include <string>

#include "lumet/updater/process_tests/disk_stepper.h"
#include "lumet/updater/process_tests/updater_fixture.h"

namespace updater {

// What an update does to the disk, in its order.
enum class Stage {
  kStart,  // Processes start, and the server is asked.
  kDownload,
  kUnpacking,
  kCopy,       // Of the bundle, to beside the old one.
  kExchange,   // Of the two. Then the old one and what was unpacked are deleted.
  kRecording,  // Of the new version in the prefs. Then the processes end.
};
std::ostream& operator<<(std::ostream& out, Stage stage);

// The stage that an update has reached with `step`, after having been in `stage`.
Stage StageAt(const DiskStepper::Step& step, Stage stage);

// For tests that disturb the update of "notes", here a bundle that the updater itself puts in
// place. Its versions are numbers, and no two have a file's content in common.
class TrialFixture : public UpdaterFixture {
 protected:
  void SetUp() override;

  // Installs the updater, and has it bring "notes" to its first version.
  void InstallWithNotesBundle();
  void PublishNextVersion();

  int newest() const { return newest_; }
  // The version of which the application has every file, and no other. 0 if there is none.
  int WholeVersion();
  // 0 if the application is not registered, or not with its place.
  int RegisteredVersion();

  // The sorted paths of all that is in the scope's "Library" and beside the application, but for
  // what changes its name in the ordinary course of things.
  Texts ListDisk();

 private:
  base::FilePath BundlePath() { return machine->AppPath("Notes.app"); }

  int newest_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_
