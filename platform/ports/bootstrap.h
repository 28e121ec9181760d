#ifndef PLATFORM_PORTS_BOOTSTRAP_H_
#define PLATFORM_PORTS_BOOTSTRAP_H_

#include <string>
#include <string_view>

#include "base/core/port_rights.h"
#include "platform/ports/audit_token.h"
#include "platform/ports/results.h"

// Names by which unrelated processes find each other's ports:
//
// 1. A server publishes a port under a name with `BootstrapCheckIn`.
// 2. A client connects to the port with `BootstrapLookUp`. It gets a right to receive the server's
//    answers.
// 3. The port becomes readable, and the server calls `BootstrapAccept`. It learns who the client
//    is, and gets a right to send answers to the client.
//
// A client can't send anything to a named port, because clients may be untrusted. A server that
// wants to receive messages from a client creates another port and sends the client a right to it.
//
// Each user has a set of names. Everybody can look up the names of root, but only a user's own
// processes can look up the names of another user. What counts is the effective user of a process.
//
// Names are files in a directory, which for root is /run/tarvel. These functions ignore
// subdirectories: the updater keeps its locks in one of them.
namespace platform {

// Who can connect to a port by its name. For all others, the name is unknown.
//
// `kEverybody` has a risk. An untrusted client can send a file that blocks every process that tries
// to close it. Then the server's process may never end completely, and a process that waits for its
// end would hang as well.
enum class BootstrapCallers { kEverybody, kOwnUser };

// Creates a port and publishes it under `name`. Returns `kNameInUse`, after 50 ms, if another port
// has that name.
//
// The name belongs to the receive right. It moves to another process together with the right. It is
// free again as soon as the right is closed or the process that owns the right ends, even if that
// process is killed. So a name can also serve as a lock between processes.
//
// The port is readable while clients wait for `BootstrapAccept`.
BootstrapResult BootstrapCheckIn(std::string_view name, base::ScopedMachReceiveRight* port,
                                 BootstrapCallers callers = BootstrapCallers::kEverybody);

// Returns the port that systemd has published for this process. This is for services that systemd
// starts on demand, when the first client connects. Must be called only once, before the process
// starts other threads. Returns an empty right if systemd has passed no port to this process. The
// name stays in use as long as systemd keeps the service's socket unit.
base::ScopedMachReceiveRight BootstrapAdopt();

// Closes a port that has a name, and frees the name at once. Closing the right directly would free
// the name too, but could block for ever: the kernel would also close the files that untrusted
// clients have sent before they were accepted (see untrusted_peer_port.h).
void BootstrapRelease(base::ScopedMachReceiveRight port);

// Connects to the port that has `name`. Looks among the user's own names first, and then among
// those of root. Only the server can send to `answers`. Receiving from `answers` returns
// `kPeerGone` when the server has ended, has closed its right to answer, or has closed the named
// port without accepting this connection.
//
// Returns before the server has accepted the connection. But if 128 other clients are already
// waiting to be accepted, blocks until there is room, for at most ten seconds.
BootstrapResult BootstrapLookUp(std::string_view name, base::ScopedMachReceiveRight* answers);

// A client that has connected to a named port.
struct BootstrapClient {
  base::ScopedMachSendRight answer_to;
  AuditToken identity;
};

// Accepts the next client that has connected to `port`. Never blocks. Returns `kTimedOut` if no
// client is waiting, or if the next client was refused for one of these reasons:
//
// - The client has sent something over the new connection, which isn't allowed.
// - The kernel takes too long to close what this client's user has sent earlier (see
//   `HoldsUpClosing`).
//
// After any other failure, the client is still waiting and the port stays readable. So pause before
// you try again.
MachResult BootstrapAccept(const base::ScopedMachReceiveRight& port, BootstrapClient* client);

// Moves the directories in which port names are published: `root` takes the place of the root
// directory in their paths. An empty string restores the real paths. `base::SetMachineRootForTests`
// also calls this function, and explains when that is allowed.
void MoveNamesForTests(std::string root);

}  // namespace platform

#endif  // PLATFORM_PORTS_BOOTSTRAP_H_
