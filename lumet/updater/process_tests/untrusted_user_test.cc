#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <optional>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "lumet/updater/ipc/server_address.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

using testing::Eventually;
using testing::HasSubstr;

constexpr uid_t kNobody = ScratchMachine::kNobody;
constexpr int kReady = 3;

// Connects to the public service of the machine's updater many times, and sends a file through each
// connection. The arguments are the machine's root and the path of the file. Returns 0 if the file
// was sent at least once.
TEST_CHILD(FileSender) {
  using namespace platform;
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const std::string name =
      ServerAddress{UpdaterScope::kSystem, ServerAddress::Service::kPublic}.Name();
  int sent = 0;
  for (int i = 0; i < 300; ++i) {
    base::ScopedMachReceiveRight answers;
    MachMessage handshake;
    if (BootstrapLookUp(name, &answers) != BootstrapResult::kSuccess ||
        ReceiveMachMessage(answers, &handshake) != MachResult::kSuccess) {
      continue;
    }
    MachHandle file = base::ScopedFD(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
    const auto& server = std::get<base::ScopedMachSendRight>(handshake.handles.at(0));
    sent += SendMachMessage(server, 0, {}, {&file, 1}) == MachResult::kSuccess;
  }
  return sent > 0 ? 0 : 1;
}

// Tries to send a file to the process that holds a lock. That process has published a port with the
// lock's name. The arguments are the machine's root, the path of the file, and the name of the
// lock.
TEST_CHILD(FileLeaver) {
  using namespace platform;
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  const base::ScopedFD written(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
  base::ScopedMachReceiveRight answers;
  MachHandle file = base::ScopedFD(open(argv[1].c_str(), O_RDWR | O_CLOEXEC));
  if (BootstrapLookUp(argv[2], &answers) == BootstrapResult::kSuccess)
    (void)SendMachMessage(base::ScopedMachSendRight(answers.release()), 0, {}, {&file, 1});
  // From now on, a process that closes the file has to wait until the disk has stored this byte.
  if (write(written.get(), "x", 1) != 1) return 1;
  (void)!write(kReady, "x", 1);
  return pause();
}

using UntrustedPeerTest = UpdaterFixture;
INSTANTIATE_TEST_SUITE_P(, UntrustedPeerTest, testing::Values(UpdaterScope::kSystem),
                         testing::PrintToStringParamName());

TEST_P(UntrustedPeerTest, FilesThatNeverCloseStopNeitherTheServerNorTheNextOne) {
  // With this delay, the background process is still running when the files arrive.
  machine->settings().Set("task_completion_delay_ms", 600'000);
  InstallWithNotes();
  const base::FilePath directory = machine->Path("hostile");
  ASSERT_TRUE(base::CreateDirectory(directory));
  const testing::SilentDisk disk(directory, testing::SilentDisk::Requests::kAllButClosing);
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_TRUE(Eventually([&] {
    return Call({"GetVersion"}, kNobody) == "10.0" &&
           testing::Child("FileSender", {machine->root().value(), directory.Append("file").value()},
                          {.uid = kNobody})
                   .Wait() == 0;
  }));
  EXPECT_THAT(Call({"GetAppStates"}), HasSubstr("notes 1.0"));
  KillServers();
  EXPECT_THAT(Call({"GetAppStates"}), HasSubstr("notes 1.0"));
}

TEST_P(UntrustedPeerTest, FilesThatNeverCloseKeepNoUninstallFromEnding) {
  InstallWithNotes();
  const base::FilePath directory = machine->Path("hostile");
  ASSERT_TRUE(base::CreateDirectory(directory));
  std::optional<testing::Child> hostile;
  const testing::SilentDisk disk(directory, testing::SilentDisk::Requests::kAllButClosing);
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";

  const ScratchMachine::Running uninstall = StartHeldUninstall(machine->Current(), {"--uninstall"});
  const base::Pipe ready;
  hostile.emplace(
      "FileLeaver",
      Texts{machine->root().value(), directory.Append("file").value(),
            "com.tarvel.BrowserUpdater{D18835E3-7FE5-4B25-BDAC-3839E70EB35E}System.lock"},
      testing::Child::Options{.fds = {{ready.write_end.get(), kReady}}, .uid = kNobody});
  char byte;
  ASSERT_EQ(read(ready.read_end.get(), &byte, 1), 1);
  ReleaseUninstall();
  EXPECT_EQ(ScratchMachine::Finish(uninstall).exit_code, 0);
}

}  // namespace
}  // namespace updater
