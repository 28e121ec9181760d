#include "lumet/updater/privileged_helper/client.h"

#include <string.h>

#include <vector>

#include "lumet/updater/privileged_helper/protocol.h"
#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"

namespace updater {
namespace {

// Waits for the next message from the helper. Returns false if the helper closes the connection
// instead, or if the message isn't of the kind `id`.
bool Receive(const base::ScopedMachReceiveRight& from, HelperMessage id,
             platform::MachMessage* message) {
  return platform::ReceiveMachMessage(from, message) == platform::MachResult::kSuccess &&
         message->id == id;
}

}  // namespace

std::optional<int32_t> RequestSystemUpdaterSetup(std::string_view browser_path) {
  base::ScopedMachReceiveRight answers;
  platform::MachMessage welcome;
  if (platform::BootstrapLookUp(kPrivilegedHelperName, &answers) !=
          platform::BootstrapResult::kSuccess ||
      !Receive(answers, kHelperWelcome, &welcome) || welcome.handles.size() != 1) {
    return std::nullopt;
  }
  const auto* const requests = std::get_if<base::ScopedMachSendRight>(&welcome.handles.front());
  const std::vector<uint8_t> path(browser_path.begin(), browser_path.end());
  platform::MachMessage answer;
  int32_t result;
  if (!requests ||
      platform::SendMachMessage(*requests, kHelperSetupRequest, path) !=
          platform::MachResult::kSuccess ||
      !Receive(answers, kHelperSetupAnswer, &answer) || answer.bytes.size() != sizeof(result)) {
    return std::nullopt;
  }
  memcpy(&result, answer.bytes.data(), sizeof(result));
  return result;
}

}  // namespace updater
