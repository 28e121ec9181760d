// Measures how long calls to another process take, and for comparison, how long the same calls take
// with sd-bus over a socket pair. A call has two texts and a number as parameters, and a text and a
// number in its reply. `CALLS_UNDER_WAY` is the number of calls that can wait for their replies at
// the same time.

#include <sys/socket.h>
#include <sys/wait.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <optional>
#include <string>

#include "base/message_loop/run_loop.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/public/bindings/bindings.h"
#include "ferry/public/system/invitation.h"
#include "ferry/public/system/ipc_support.h"
#include "testing/bench.h"

namespace {

constexpr int kUnderWay = CALLS_UNDER_WAY;
constexpr int kCalls = kUnderWay == 1 ? 2000 : 20000;
constexpr char kAppId[] = "{8A69D345-D564-463C-AFF1-A69D9E530F96}";
constexpr char kLanguage[] = "en-GB";
constexpr char kVersion[] = "151.0.7683.170";

struct Service {
  static constexpr char kName[] = "bench.Service";
  using Ask = ferry::Method<0, "Ask",
                            ferry::Reply<std::string, int32_t>(std::string, std::string, int32_t)>;
  using All = ferry::Methods<Ask>;
};

struct ServiceImpl {
  void On(Service::Ask, const std::string& app_id, const std::string& language, int32_t number,
          Service::Ask::Callback reply) {
    CHECK(app_id == kAppId && language == kLanguage);
    std::move(reply).Run(kVersion, number + 1);
  }
};

// Counts the calls of one measurement and checks their replies.
struct Round {
  bool MayCall() const { return sent < kCalls && sent - answered < kUnderWay; }
  bool IsOver() const { return answered == kCalls; }
  void OnReply(std::string_view text, int32_t number) {
    CHECK(text == kVersion && number == ++answered);
  }

  int sent = 0, answered = 0;
};

void ServeOurs(ferry::PlatformChannelEndpoint endpoint) {
  const ferry::IpcSupportThread ipc;
  const base::SingleThreadTaskExecutor executor;
  ServiceImpl impl;
  ferry::Receiver<Service> receiver(
      &impl, ferry::PendingReceiver<Service>(
                 ferry::IncomingInvitation::AcceptIsolated(std::move(endpoint))));
  base::RunLoop loop;
  receiver.set_disconnect_handler(loop.QuitClosure());
  loop.Run();
}

class OurCaller {
 public:
  explicit OurCaller(ferry::Remote<Service>& remote) : remote_(remote) {}

  void Run() {
    Call();
    loop_.Run();
  }

 private:
  void Call() {
    while (round_.MayCall()) {
      remote_.Call<Service::Ask>(kAppId, kLanguage, round_.sent++,
                                 base::BindOnce(&OurCaller::OnReply, base::Unretained(this)));
    }
  }
  void OnReply(std::string text, int32_t number) {
    round_.OnReply(text, number);
    round_.IsOver() ? loop_.Quit() : Call();
  }

  ferry::Remote<Service>& remote_;
  Round round_;
  base::RunLoop loop_;
};

sd_bus* OpenBus(int socket, bool is_server) {
  sd_bus* bus;
  sd_id128_t id;
  CHECK(sd_bus_new(&bus) >= 0 && sd_bus_set_fd(bus, socket, socket) >= 0);
  if (is_server) CHECK(sd_id128_randomize(&id) >= 0 && sd_bus_set_server(bus, 1, id) >= 0);
  CHECK(sd_bus_start(bus) >= 0);
  return bus;
}

// Handles what has arrived, or waits if nothing has. Returns false if the peer has closed the
// connection.
bool Step(sd_bus* bus) {
  const int result = sd_bus_process(bus, nullptr);
  return result > 0 || (result == 0 && sd_bus_wait(bus, UINT64_MAX) >= 0);
}

void ServeTheirs(int socket) {
  sd_bus* const bus = OpenBus(socket, /*is_server=*/true);
  const auto ask = [](sd_bus_message* call, void*, sd_bus_error*) {
    const char *app_id, *language;
    int32_t number;
    CHECK(sd_bus_message_read(call, "ssi", &app_id, &language, &number) >= 0);
    CHECK(std::string_view(app_id) == kAppId && std::string_view(language) == kLanguage);
    return sd_bus_reply_method_return(call, "si", kVersion, number + 1);
  };
  CHECK(sd_bus_add_object(bus, nullptr, "/s", ask, nullptr) >= 0);
  while (Step(bus)) {
  }
}

void CallTheirs(sd_bus* bus) {
  const auto on_reply = [](sd_bus_message* reply, void* round, sd_bus_error*) {
    const char* text;
    int32_t number;
    CHECK(sd_bus_message_read(reply, "si", &text, &number) >= 0);
    static_cast<Round*>(round)->OnReply(text, number);
    return 1;
  };
  for (Round round; !round.IsOver();) {
    while (round.MayCall()) {
      CHECK(sd_bus_call_method_async(bus, nullptr, nullptr, "/s", Service::kName, "Ask", on_reply,
                                     &round, "ssi", kAppId, kLanguage, round.sent++) >= 0);
    }
    CHECK(Step(bus));
  }
}

}  // namespace

int main() {
  // `fork` copies only the thread that calls it. So both children are started before this process
  // has other threads.
  int sockets[2];
  CHECK(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) == 0);
  if (fork() == 0) {
    close(sockets[0]);
    ServeTheirs(sockets[1]);
    _exit(0);
  }
  close(sockets[1]);
  ferry::PlatformChannel channel;
  if (fork() == 0) {
    close(sockets[0]);
    channel.TakeLocalEndpoint();
    ServeOurs(channel.TakeRemoteEndpoint());
    _exit(0);
  }
  channel.ResetEmbeddedPlatformHandle();

  {
    const ferry::IpcSupportThread ipc;
    const base::SingleThreadTaskExecutor executor;
    ferry::Remote remote{ferry::PendingRemote<Service>(
        ferry::OutgoingInvitation::SendIsolated(channel.TakeLocalEndpoint()))};
    sd_bus* const bus = OpenBus(sockets[0], /*is_server=*/false);
    testing::CompareWith(
        "sd-bus", [&] { OurCaller(remote).Run(); }, [&] { CallTheirs(bus); });
    sd_bus_flush_close_unref(bus);
  }
  while (wait(nullptr) > 0) {
  }
}
