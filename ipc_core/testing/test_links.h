#ifndef IPC_CORE_TESTING_TEST_LINKS_H_
#define IPC_CORE_TESTING_TEST_LINKS_H_

#include <stddef.h>

#include <string_view>
#include <vector>

#include "base/memory/ref_counted.h"
#include "ipc_core/ipc_core.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/route/router_descriptor.h"
#include "ipc_core/wire/messages.h"

// For tests that look beneath the API, or say what no router would.
namespace ipc_core {

NodeName NameOf(Handle node);

// The link that `from` has listed under the name of `to`, or null.
base::scoped_refptr<NodeLink> LinkBetween(Handle from, Handle to);

// How many link states could be allocated now. The node needs `kMemoryFixedParcelCapacity`.
size_t CountFreeLinkStates(NodeLinkMemory& memory);

// A `DeliverParcel` whose parts need not agree.
struct HandMadeParcel {
  msg::DeliverParcel params;
  std::string_view data;
  std::vector<HandleType> types;
  std::vector<RouterDescriptor> routers;
  std::vector<DriverHandle> driver_objects;

  void SendOver(NodeLink& link) const;
};

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_TEST_LINKS_H_
