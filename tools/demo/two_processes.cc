// Two processes that know nothing of each other but a name: one publishes a port under it, the
// other looks it up, sends a greeting and gets an answer. Each step is one line.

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

constexpr base::TimeDelta kPatience = base::Seconds(10);

void Say(const std::string& what) {
  std::cout << "process " + std::to_string(getpid()) + " " + what + "\n" << std::flush;
}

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

void Greet(const std::string& name) {
  base::ScopedMachSendRight service, answer_here;
  Must("find the port", platform::BootstrapLookUp(name, &service));
  Say("found the port by its name");

  base::ScopedMachReceiveRight answers;
  if (!platform::CreateMachPort(&answers, &answer_here)) exit(1);
  platform::MachHandle handles[] = {std::move(answer_here)};
  Say("sends a greeting, and the right to answer it");
  Must("send", platform::SendMachMessage(service, 1, BytesOf("Good morning"), handles));

  platform::MachMessage answer;
  Must("get an answer", platform::ReceiveMachMessage(answers, &answer, kPatience));
  Say("was answered " + Quoted(answer));
}

void AnswerOneGreeting(const base::ScopedMachReceiveRight& port) {
  platform::MachMessage greeting;
  Must("receive", platform::ReceiveMachMessage(port, &greeting, kPatience));
  Say("got " + Quoted(greeting) + " from process " + std::to_string(greeting.sender.pid()) +
      " of user " + std::to_string(greeting.sender.effective_uid()));
  const auto& answer_here = std::get<base::ScopedMachSendRight>(greeting.handles.at(0));
  Must("answer", platform::SendMachMessage(answer_here, 2, BytesOf("Good morning too")));
}

}  // namespace

int main() {
  const std::string name = "com.tarvel.Demo." + std::to_string(getpid());
  base::ScopedMachReceiveRight port;
  Must("publish a port", platform::BootstrapCheckIn(name, &port));
  Say("published a port under the name " + name);

  const pid_t other = fork();
  if (other == 0) {
    port.reset();
    Greet(name);
    return 0;
  }
  AnswerOneGreeting(port);
  int status = 0;
  waitpid(other, &status, 0);
  return status == 0 ? 0 : 1;
}
