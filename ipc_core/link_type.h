#ifndef IPC_CORE_LINK_TYPE_H_
#define IPC_CORE_LINK_TYPE_H_

#include <stdint.h>

namespace ipc_core {

// The type of a link between two routers, as the router at one end sees it. Each route has one
// central link. "Outward" means toward the central link, and "inward" means away from it, toward a
// portal. `route/router.h` has pictures of this.
enum class LinkType : uint32_t {
  // The link between the two halves of a route. It leads outward for both of its routers.
  kCentral = 0,
  // Leads inward: from a proxy to the next router on the way to the portal.
  kPeripheralInward = 1,
  // Leads outward: from a router to the proxy that forwards parcels to it. For the proxy, the same
  // link is `kPeripheralInward`.
  kPeripheralOutward = 2,
  // Connects the routers of two portals that were merged.
  kBridge = 3,
};

// Returns true if the link leads outward, toward the portal at the other end of the route. The
// parcels from that portal arrive over this link.
constexpr bool IsOutward(LinkType type) {
  return type == LinkType::kCentral || type == LinkType::kPeripheralOutward;
}

constexpr const char* ToString(LinkType type) {
  constexpr const char* kNames[] = {"central", "peripheral-inward", "peripheral-outward", "bridge"};
  return kNames[static_cast<uint32_t>(type)];
}

}  // namespace ipc_core

#endif  // IPC_CORE_LINK_TYPE_H_
