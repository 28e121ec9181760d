#ifndef PLATFORM_PORTS_BOOTSTRAP_H_
#define PLATFORM_PORTS_BOOTSTRAP_H_

#include <string>
#include <string_view>

#include "base/core/port_rights.h"
#include "platform/ports/audit_token.h"
#include "platform/ports/results.h"

// Names by which unrelated processes find each other's ports. The names of root are one set that
// everybody can look up; every other user has a set of their own, which only they can see. The
// effective user counts.
//
// They are files in one directory. Whatever directories lie beside them are left alone: the updater
// has its locks there.
//
// A port with a name may have untrusted peers for clients, so it takes no messages of theirs: it
// learns who calls and gets the right to answer. Whoever wants to hear more sends that client a
// right.
namespace platform {

// Who can call a port by its name, which is unknown to all others. What untrusted peers leave in
// their calls can keep the process that has the port from ever ending, and whoever waits for it as
// well.
enum class BootstrapCallers { kEverybody, kOwnUser };

// Makes a port and publishes it under `name`, or answers kNameInUse while another port has that
// name. The name belongs to the receive right: it moves with it to other processes and is free
// again as soon as the right is released or its owner dies, however that happens. So a published
// name also serves as a lock between processes. To find that a name is in use takes 50 ms.
//
// The port is readable while clients wait for `BootstrapAccept`.
BootstrapResult BootstrapCheckIn(std::string_view name, base::ScopedMachReceiveRight* port,
                                 BootstrapCallers callers = BootstrapCallers::kEverybody);

// For a service that is started on demand: systemd has published its name, and started it for the
// first call. Takes that port over, once and before other threads run. None if the process was
// started in another way. The name stays taken as long as systemd keeps its socket unit.
base::ScopedMachReceiveRight BootstrapAdopt();

// Releases the right of a port with a name, which is free at once. Just dropping the right does
// the same, but then calls that were never taken can hold this thread up: see
// untrusted_peer_port.h.
void BootstrapRelease(base::ScopedMachReceiveRight port);

// Finds the port that has `name`, among the user's own names first and then among those of root,
// and calls it: only its owner can send to `answers`. These end when the owner dies or releases the
// right to send them, which also happens to calls that it never takes.
//
// Doesn't wait for the owner unless 128 clients do so already; then it waits its turn, for ten
// seconds at most.
BootstrapResult BootstrapLookUp(std::string_view name, base::ScopedMachReceiveRight* answers);

struct BootstrapClient {
  base::ScopedMachSendRight answer_to;
  AuditToken identity;
};

// Takes the next call for a port that has a name. Never waits: kTimedOut says that there is none,
// or that it was one that is refused. Those are the calls of users who have sent what can't be
// closed (untrusted_peer_port.h), and of whoever speaks before they are answered. After any other
// failure the call still waits and the port stays readable, so pause before trying again.
MachResult BootstrapAccept(const base::ScopedMachReceiveRight& port, BootstrapClient* client);

// Keeps all names below `root` as if that were "/", or in their real places again when it is empty.
// `base::SetMachineRootForTests` calls it, and the same rules hold.
void MoveNamesForTests(std::string root);

}  // namespace platform

#endif  // PLATFORM_PORTS_BOOTSTRAP_H_
