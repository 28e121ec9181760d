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

// Helpers for tests that look behind the API, or that send messages which a correct node would
// never send.
namespace ipc_core {

NodeName NameOf(Handle node);

// Returns the link that `from` has listed under the name of the node `to`, or null.
base::scoped_refptr<NodeLink> LinkBetween(Handle from, Handle to);

// Returns the number of link states that can be allocated. The node must have been created with
// `kMemoryFixedParcelCapacity`, because this function tries to allocate more blocks than there are.
size_t CountFreeLinkStates(NodeLinkMemory& memory);

// A `DeliverParcel` message that a test builds field by field. The fields may contradict each
// other.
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
