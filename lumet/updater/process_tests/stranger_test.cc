#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>

#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/ipc/server_address.h"
#include "lumet/updater/process_tests/updater_fixture.h"
#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"
#include "testing/child.h"
#include "testing/silent_disk.h"

namespace updater {
namespace {

using testing::HasSubstr;

constexpr uid_t kNobody = ScratchMachine::kNobody;

// Takes the machine's root and a file, and sends that in many connections to the public server.
// Answers 0 if it could do so at all.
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

class StrangerTest : public UpdaterFixture {
 protected:
  void KillServers() {
    for (const pid_t process : machine->Processes()) {
      const std::string words =
          Read(base::FilePath("/proc/" + base::NumberToString(process) + "/cmdline"));
      if (words.find("--server") != std::string::npos) kill(process, SIGKILL);
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, StrangerTest, testing::Values(UpdaterScope::kSystem),
                         testing::PrintToStringParamName());

TEST_P(StrangerTest, FilesThatNeverCloseStopNeitherTheServerNorTheNextOne) {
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

}  // namespace
}  // namespace updater
