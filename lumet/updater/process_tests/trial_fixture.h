#ifndef LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_
#define LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_

#include <iosfwd>
#include <string>

#include "lumet/updater/process_tests/disk_stepper.h"
#include "lumet/updater/process_tests/updater_fixture.h"

namespace updater {

// The stages of an update, in their order.
enum class Stage {
  kStart,  // Processes start, and ask the update server.
  kDownload,
  kUnpacking,
  kCopy,  // The new bundle is copied to a folder beside the old one.
  // The new bundle replaces the old one. Then the old bundle and the unpacked files are deleted.
  kExchange,
  kRecording,  // The new version is written to the prefs. Then the processes end.
};
std::ostream& operator<<(std::ostream& out, Stage stage);

// Returns the stage to which `step` belongs. `stage` is the stage of the step before it.
Stage StageAt(const DiskStepper::Step& step, Stage stage);

// The base class of tests that disturb the update of the application "notes". In these tests,
// "notes" is a bundle without an install script, so the updater itself puts the bundle in place.
// The versions of "notes" are 1, 2, 3 and so on, and the content of each file differs between them.
class TrialFixture : public UpdaterFixture {
 protected:
  void SetUp() override;

  // Installs the updater, which then installs the first version of "notes".
  void InstallWithNotesBundle();
  void PublishNextVersion();

  int newest() const { return newest_; }
  // Returns the version of "notes" that is completely on the disk, with all of its files and no
  // others. Returns 0 if there is no such version.
  int WholeVersion();
  // Returns the registered version of "notes". Returns 0 if it isn't registered with its path.
  int RegisteredVersion();

  // Returns the sorted paths of everything in the scope's "Library" and beside the application.
  // Some names change with each update. They are left out or replaced by a fixed name, so that the
  // lists from before and after an update can be compared.
  Texts ListDisk();

 private:
  base::FilePath BundlePath() { return machine->AppPath("Notes.app"); }

  int newest_ = 0;
};

}  // namespace updater

#endif  // LUMET_UPDATER_PROCESS_TESTS_TRIAL_FIXTURE_H_
