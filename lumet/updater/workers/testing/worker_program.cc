#include "lumet/updater/workers/testing/worker_program.h"

#include <sys/prctl.h>
#include <sys/wait.h>

#include <sstream>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/process/mach_port_rendezvous.h"
#include "lumet/updater/util/paths.h"

namespace updater {

WorkerProgram::WorkerProgram(const TestMachine& machine) : starts_file_(machine.Path("starts")) {
  // A worker's crash handler can exit later than the worker, and still writes files on the test
  // machine. As a subreaper, this process becomes the parent of such crash handlers, and can wait
  // for them.
  prctl(PR_SET_CHILD_SUBREAPER, 1);
  base::SetBaseBundleID("com.tarvel.BrowserUpdater");
  base::MachPortRendezvousServer::GetInstance().PublishAgainForTests();
  const base::FilePath program = machine.Path("test_updater");
  CHECK(base::CopyFile(base::FilePath(TEST_UPDATER), program));
  TestMachine::Put(machine.Path("test_settings.json"),
                   "{\"root\": \"" + machine.Path("").value() + "\"}");
  ReplaceBy("exec '" + program.value() + "' \"$@\" 2> /dev/null");
}

WorkerProgram::~WorkerProgram() {
  base::TaskEnvironment::Flush();
  while (wait(nullptr) > 0) {
  }
}

void WorkerProgram::ReplaceBy(const std::string& commands) {
  TestMachine::Put(*GetUpdaterExecutablePath(TestMachine::scope()),
                   "#!/bin/sh\necho $$ \"$@\" >> '" + starts_file_.value() + "'\n" + commands,
                   0755);
}

std::vector<WorkerProgram::Start> WorkerProgram::starts() const {
  std::vector<Start> starts;
  std::istringstream lines(TestMachine::Read(starts_file_));
  for (Start start; std::getline(lines >> start.pid >> std::ws, start.switches);)
    starts.push_back({start.pid, start.switches.substr(0, start.switches.find(" --ferry-"))});
  return starts;
}

}  // namespace updater
