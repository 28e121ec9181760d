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

// Passes port rights (see platform/ports/message_port.h) from a parent process to a child. The
// child can't inherit them when it starts. So a server in the parent keeps them until the child
// asks for them. The name of the server contains the process id of the parent. When the child ends,
// the rights that it hasn't taken are released.
namespace base {

// A port right for a child, or one that a child has received.
using MachRendezvousPort = platform::MachHandle;
// Each right has a key that both processes know, for example from the child's command line.
using MachPortsForRendezvous = std::map<uint32_t, MachRendezvousPort>;

// Runs in the parent, and keeps the port rights for its children. Only `LaunchProcess` uses this
// class.
class MachPortRendezvousServer {
 public:
  // Starts the server on first use. If the server's name can't be published, for example because
  // another process already has that name, this process ends.
  static MachPortRendezvousServer& GetInstance();

  // `LaunchProcess` holds this lock from before the start of a child until the child's rights are
  // registered. Otherwise the child could ask for them too early.
  Lock& lock() { return lock_; }
  // The caller must hold the lock.
  void RegisterPortsForPid(pid_t pid, MachPortsForRendezvous ports);

  // Moves the server's name to the machine's new root after a test has changed that root, because
  // children look for the name there. No child may be starting at the same time.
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
  // Removes the port rights that are registered for the caller, and returns them. Returns
  // std::nullopt if there are none.
  std::optional<MachPortsForRendezvous> TakePorts(const platform::AuditToken& caller);

  Lock lock_;
  std::map<pid_t, Client> clients_;
  ScopedMachReceiveRight port_;
  // This descriptor is readable while a child is calling, and when a child has ended.
  ScopedFD events_;
  std::optional<DispatchSourceMach> source_;
};

// Lets a child take the port rights that its parent has registered for it. Thread-safe.
class MachPortRendezvousClient {
 public:
  // Fetches the rights from the parent on first use, which may block for some seconds. If that
  // fails, this call and all later ones return null.
  static MachPortRendezvousClient* GetInstance();

  // Return the right that the parent has registered under this key. Each right can be taken once.
  // The result is empty if there is no such right, or if `TakeReceiveRight` finds a send right.
  MachRendezvousPort TakePort(uint32_t key);
  ScopedMachReceiveRight TakeReceiveRight(uint32_t key);

 private:
  explicit MachPortRendezvousClient(MachPortsForRendezvous ports) : ports_(std::move(ports)) {}

  Lock lock_;
  MachPortsForRendezvous ports_;
};

// Whether a parent and its child should check each other's code signature. With `kValidateOnly`,
// they should only report a difference. At present, the policy has no effect: it is only passed on
// to children.
//
// The policy comes from feature flags if the process has a `FeatureList`. Otherwise it comes from
// an environment variable that the parent has set, or from the defaults of the feature flags if
// there is no such variable.
enum class PeerValidationPolicy : int { kNoValidation = 0, kValidateOnly = 1, kEnforce = 2 };
PeerValidationPolicy GetPeerValidationPolicy();
// Adds the environment variable that passes this process's policy on to a child. Does nothing if
// `environment_changes` already contains this variable.
void SetPeerValidationPolicyForChild(std::map<std::string, std::string>* environment_changes);

}  // namespace base

#endif  // BASE_PROCESS_MACH_PORT_RENDEZVOUS_H_
