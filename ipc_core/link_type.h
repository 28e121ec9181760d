#ifndef IPC_CORE_LINK_TYPE_H_
#define IPC_CORE_LINK_TYPE_H_

#include <stdint.h>

namespace ipc_core {

// The role of a link in its route, as one of its two routers sees it.
enum class LinkType : uint32_t {
  // Joins the two halves of the route, and is the outward link of both its routers.
  kCentral = 0,
  // Leads from a proxy to the router that replaced it.
  kPeripheralInward = 1,
  // The same link, seen from that router.
  kPeripheralOutward = 2,
  // Joins two merged portals.
  kBridge = 3,
};

// Whether the link leads toward the other end of the route, so that it brings inbound parcels.
constexpr bool IsOutward(LinkType type) {
  return type == LinkType::kCentral || type == LinkType::kPeripheralOutward;
}

constexpr const char* ToString(LinkType type) {
  constexpr const char* kNames[] = {"central", "peripheral-inward", "peripheral-outward", "bridge"};
  return kNames[static_cast<uint32_t>(type)];
}

}  // namespace ipc_core

#endif  // IPC_CORE_LINK_TYPE_H_
