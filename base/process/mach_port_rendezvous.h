#ifndef BASE_PROCESS_MACH_PORT_RENDEZVOUS_H_
#define BASE_PROCESS_MACH_PORT_RENDEZVOUS_H_

#include <stdint.h>
#include <sys/types.h>

#include <map>
#include <optional>
#include <string>

#include "base/core/lock.h"
#include "base/core/port_rights.h"
#include "base/core/scoped_fd.h"
#include "base/process/dispatch_source.h"
#include "platform/ports/message_port.h"

// How a child gets port rights from its parent. They can't be given to the new program itself, so
// they wait with a server in the parent, which has a name made of the parent's process id, until
// the child asks for them. What no child takes is released when the child ends.
namespace base {

// A right for a child, or one received from the parent.
using MachRendezvousPort = platform::MachHandle;
// By a key that both sides know, for example from the child's command line.
using MachPortsForRendezvous = std::map<uint32_t, MachRendezvousPort>;

// The parent's side. `LaunchProcess` does all of this.
class MachPortRendezvousServer {
 public:
  // Made and published on first use. Without a free name for it the process ends.
  static MachPortRendezvousServer& GetInstance();

  // Held from before a child is started until its ports are registered, since it may ask at once.
  Lock& lock() { return lock_; }
  // Needs the lock.
  void RegisterPortsForPid(pid_t pid, MachPortsForRendezvous ports);

  // For a test that has moved the machine's root, and with it the place where children look for the
  // server. No child may be starting meanwhile.
  void PublishAgainForTests();

 private:
  struct Client {
    ScopedFD process;
    MachPortsForRendezvous ports;
  };

  MachPortRendezvousServer();

  void Publish();
  void HandleEvent();
  void AnswerClient();
  // Nothing when none are registered for the caller.
  std::optional<MachPortsForRendezvous> TakePorts(const platform::AuditToken& caller);

  Lock lock_;
  std::map<pid_t, Client> clients_;
  ScopedMachReceiveRight port_;
  // Readable when a client calls, or has ended.
  ScopedFD events_;
  std::optional<DispatchSourceMach> source_;
};

// The child's side. May be used on any thread.
class MachPortRendezvousClient {
 public:
  // Asks the parent on first use, which may block for some seconds. Null if the parent can't be
  // asked, also later.
  static MachPortRendezvousClient* GetInstance();

  // What the parent gave under this key; can be taken once. Empty when there is nothing or, in the
  // second case, no receive right.
  MachRendezvousPort TakePort(uint32_t key);
  ScopedMachReceiveRight TakeReceiveRight(uint32_t key);

 private:
  explicit MachPortRendezvousClient(MachPortsForRendezvous ports) : ports_(std::move(ports)) {}

  Lock lock_;
  MachPortsForRendezvous ports_;
};

// How strictly the two sides should look at each other's signatures: not at all, only to report
// differences, or as a condition. The exchange above doesn't depend on it. A process with a list of
// features goes by that. Any other has the policy of its parent, which an environment variable
// tells it, or that of the features' defaults.
enum class PeerValidationPolicy : int { kNoValidation = 0, kValidateOnly = 1, kEnforce = 2 };
PeerValidationPolicy GetPeerValidationPolicy();
// Adds the variable, unless it is among the changes.
void SetPeerValidationPolicyForChild(std::map<std::string, std::string>* environment_changes);

}  // namespace base

#endif  // BASE_PROCESS_MACH_PORT_RENDEZVOUS_H_
