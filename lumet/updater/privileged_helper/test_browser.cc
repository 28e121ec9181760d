// A program for tests that calls the privileged helper as a browser does. It prints the result of
// each request, or "refused":
//
//   test_browser ROOT MANNER PATH...
//
// ROOT is the directory that stands in for "/". MANNER is "ask" for one correct request with the
// first PATH. Otherwise it is the name of one of `kManners`, and there is a request for each PATH.

#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string_view>
#include <vector>

#include "lumet/updater/privileged_helper/client.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"

namespace updater {
namespace {

using Requests = const base::ScopedMachSendRight&;

void Send(Requests requests, std::string_view path, uint32_t id = kHelperSetupRequest,
          std::span<platform::MachHandle> handles = {}) {
  const std::vector<uint8_t> bytes(path.begin(), path.end());
  (void)platform::SendMachMessage(requests, id, bytes, handles);
}

// The ways to send a request besides "ask". `Call` sends the requests for all paths before it reads
// the first answer.
constexpr struct Manner {
  std::string_view name;
  void (*send)(Requests requests, const char* path);
} kManners[] = {
    {"in-a-row", [](Requests requests, const char* path) { Send(requests, path); }},
    {"and-leave",
     [](Requests requests, const char* path) {
       Send(requests, path);
       _exit(0);
     }},
    {"wrong-id", [](Requests requests, const char* path) { Send(requests, path, 7); }},
    {"with-handle",
     [](Requests requests, const char* path) {
       platform::MachHandle handles[] = {base::ScopedFD(open("/dev/null", O_RDONLY))};
       Send(requests, path, kHelperSetupRequest, handles);
     }},
    {"through-child",
     [](Requests requests, const char* path) {
       if (fork() == 0) {
         Send(requests, path);
         _exit(0);
       }
       wait(nullptr);
     }},
};

void Print(std::optional<int32_t> result) {
  result ? printf("%d\n", *result) : printf("refused\n");
}

std::optional<int32_t> ReadAnswer(const base::ScopedMachReceiveRight& answers) {
  platform::MachMessage answer;
  if (platform::ReceiveMachMessage(answers, &answer) != platform::MachResult::kSuccess)
    return std::nullopt;
  int32_t result;
  memcpy(&result, answer.bytes.data(), sizeof(result));
  return result;
}

int Call(const Manner& manner, std::span<char*> paths) {
  base::ScopedMachReceiveRight answers;
  platform::MachMessage welcome;
  if (platform::BootstrapLookUp(kPrivilegedHelperName, &answers) !=
          platform::BootstrapResult::kSuccess ||
      platform::ReceiveMachMessage(answers, &welcome) != platform::MachResult::kSuccess) {
    return 1;
  }
  for (const char* const path : paths)
    manner.send(std::get<base::ScopedMachSendRight>(welcome.handles.at(0)), path);
  for (size_t i = 0; i < paths.size(); ++i) Print(ReadAnswer(answers));
  return 0;
}

}  // namespace
}  // namespace updater

int main(int argc, char** argv) {
  if (argc < 4) return 2;
  platform::MoveNamesForTests(argv[1]);
  for (const updater::Manner& manner : updater::kManners)
    if (manner.name == argv[2]) return updater::Call(manner, {argv + 3, argv + argc});
  updater::Print(updater::RequestSystemUpdaterSetup(argv[3]));
  return 0;
}
