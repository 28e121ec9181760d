#ifndef IPC_CORE_LINK_TYPE_H_
#define IPC_CORE_LINK_TYPE_H_

#include <stdint.h>

namespace ipc_core {

// The type of a link between two routers, as the router at one end sees it. `route/router.h` has
// pictures of routes and their links.
enum class LinkType : uint32_t {
  // Connects the two halves of a route. It is the outward link of both its routers.
  kCentral = 0,
  // Leads from a proxy inward, to the router that has replaced the proxy.
  kPeripheralInward = 1,
  // The same link as seen by the other router: it leads outward, to the proxy.
  kPeripheralOutward = 2,
  // Connects the routers of two portals that were merged.
  kBridge = 3,
};

// Returns true if the link leads outward, which is toward the other end of the route. Inbound
// parcels come over such a link.
constexpr bool IsOutward(LinkType type) {
  return type == LinkType::kCentral || type == LinkType::kPeripheralOutward;
}

constexpr const char* ToString(LinkType type) {
  constexpr const char* kNames[] = {"central", "peripheral-inward", "peripheral-outward", "bridge"};
  return kNames[static_cast<uint32_t>(type)];
}

}  // namespace ipc_core

#endif  // IPC_CORE_LINK_TYPE_H_
