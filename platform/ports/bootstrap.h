#ifndef PLATFORM_PORTS_BOOTSTRAP_H_
#define PLATFORM_PORTS_BOOTSTRAP_H_

#include <string_view>

#include "base/core/port_rights.h"
#include "platform/ports/results.h"

// Names by which unrelated processes find each other's ports. The names of root are one set that
// everybody can look up; every other user has a set of his own, which only he can see. The
// effective user counts.
namespace platform {

// Makes a port and publishes it under `name`, or answers kNameInUse while another port has that
// name. The name belongs to the receive right: it moves with it to other processes and is free
// again as soon as the right is released or its owner dies, however that happens. So a published
// name also serves as a lock between processes.
//
// Strangers may send to such a port: limit what you receive. Since anybody can look it up, it
// never runs out of senders.
BootstrapResult BootstrapCheckIn(std::string_view name, base::ScopedMachReceiveRight* receive);

// Finds the port that has `name`, among the user's own names first and then among those of root.
// Never waits for the port's owner. The right does not hang up when the owner dies; whoever needs
// to know sends a right of his own along and watches that one.
BootstrapResult BootstrapLookUp(std::string_view name, base::ScopedMachSendRight* send);

}  // namespace platform

#endif  // PLATFORM_PORTS_BOOTSTRAP_H_
