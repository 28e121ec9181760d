// Two processes that know nothing of each other but a name: one publishes a port under it, the
// other calls it by that name, gets a greeting and answers. Each step is one line.

#include <poll.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <string>
#include <string_view>

#include "platform/ports/bootstrap.h"
#include "platform/ports/message_port.h"

namespace {

using platform::BootstrapResult;
using platform::MachResult;

// Limits each single wait, not the whole run.
constexpr base::TimeDelta kPatience = base::Seconds(10);

void Say(const std::string& what) {
  // The flush matters before `fork`: text still in the buffer would be copied into the child and
  // could be printed twice.
  std::cout << "process " + std::to_string(getpid()) + " " + what + "\n" << std::flush;
}

// Ends the whole process on a failure, so the code after each call can rely on its result. In the
// child, the exit code 1 reaches the parent through `waitpid`.
template <typename Result>
void Must(const std::string& step, Result result) {
  if (result == Result::kSuccess) return;
  Say("could not " + step + ": error " + std::to_string(static_cast<int>(result)));
  exit(1);
}

std::span<const uint8_t> BytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string Quoted(const platform::MachMessage& message) {
  return "\"" + std::string(message.bytes.begin(), message.bytes.end()) + "\"";
}

// The caller's side, run by the child. The lookup yields a port to receive from, and the right to
// answer only comes with the greeting.
void Call(const std::string& name) {
  base::ScopedMachReceiveRight greetings;
  Must("find the port", platform::BootstrapLookUp(name, &greetings));
  Say("found the port by its name and calls it");

  platform::MachMessage greeting;
  Must("get a greeting", platform::ReceiveMachMessage(greetings, &greeting, kPatience));
  Say("was greeted " + Quoted(greeting) + ", with the right to answer");
  // Throws if the greeting has no handle, or if its first handle isn't a send right.
  const auto& answer_to = std::get<base::ScopedMachSendRight>(greeting.handles.at(0));
  Must("answer", platform::SendMachMessage(answer_to, 2, BytesOf("Good morning too")));
}

void GreetOneCaller(const base::ScopedMachReceiveRight& port) {
  pollfd call = {port.get(), POLLIN, 0};
  // Only waits. Whether a caller has come is decided by `BootstrapAccept` below.
  poll(&call, 1, static_cast<int>(kPatience.InMilliseconds()));
  platform::BootstrapClient client;
  Must("take the call", platform::BootstrapAccept(port, &client));
  Say("is called by process " + std::to_string(client.identity.pid()) + " of user " +
      std::to_string(client.identity.effective_uid()));

  // A new pair for this one caller: the receiving end stays here, and the sending end travels with
  // the greeting.
  base::ScopedMachReceiveRight answers;
  base::ScopedMachSendRight answer_here;
  if (!platform::CreateMachPort(&answers, &answer_here)) exit(1);
  platform::MachHandle handles[] = {std::move(answer_here)};
  Must("greet", platform::SendMachMessage(client.answer_to, 1, BytesOf("Good morning"), handles));
  platform::MachMessage answer;
  Must("get an answer", platform::ReceiveMachMessage(answers, &answer, kPatience));
  Say("was answered " + Quoted(answer));
}

}  // namespace

int main() {
  // The process ID keeps runs at the same time apart. The name is built before `fork`, because
  // `getpid` would return another number in the child.
  const std::string name = "com.tarvel.Demo." + std::to_string(getpid());
  base::ScopedMachReceiveRight port;
  // This has to come before `fork`, or the child could look for a name that doesn't exist yet.
  Must("publish a port", platform::BootstrapCheckIn(name, &port));
  Say("published a port under the name " + name);

  const pid_t other = fork();
  if (other == 0) {
    // The child drops its inherited copy, so that it has nothing but the name to find the port.
    port.reset();
    Call(name);
    return 0;
  }
  GreetOneCaller(port);
  int status = 0;
  waitpid(other, &status, 0);
  // The status is 0 only if the child has exited normally with 0, so a crash counts as a failure
  // too.
  return status == 0 ? 0 : 1;
}
