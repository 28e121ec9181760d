#ifndef IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_
#define IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_

#include <stdint.h>

#include <type_traits>

#include "ipc_core/ids.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// Describes a portal that moves to another node. From this description, the other node creates a
// new router, which is the portal from then on. The struct is sent byte by byte, so its layout must
// not change. The new sublinks belong to the node link over which the descriptor is sent.
struct RouterDescriptor {
  // A value of `flags`: the portal's peer is closed.
  static constexpr uint8_t kPeerClosed = 1;
  // A value of `flags`: the portal's peer is on the node that the portal leaves, and already has a
  // central link to the new router.
  static constexpr uint8_t kProxyAlreadyBypassed = 2;

  // If `kPeerClosed` is set, the number of parcels that the peer has sent in all.
  SequenceNumber closed_peer_sequence_length = 0;
  // The sublink of the new router's outward link.
  SublinkId new_sublink{};
  // A reference to the shared state of the link `new_sublink`. The receiver of the descriptor owns
  // this reference. Null unless `kProxyAlreadyBypassed` is set.
  FragmentDescriptor new_link_state_fragment;
  // The sublink over which the old router forwards the parcels that it still has. This link is
  // retiring from the beginning. Used only if `kProxyAlreadyBypassed` is set.
  SublinkId new_decaying_sublink{};
  SequenceNumber next_outgoing_sequence_number = 0;
  SequenceNumber next_incoming_sequence_number = 0;
  // Inbound parcels with numbers below this come over `new_decaying_sublink`.
  SequenceNumber decaying_incoming_sequence_length = 0;
  uint8_t flags = 0;
  uint8_t padding[7] = {};
  // If `proxy_peer_node_name` is valid, the new router has to bypass the old router at once. The
  // old router's outward neighbour is on the node with this name, and `proxy_peer_sublink` is that
  // neighbour's link to the old router.
  NodeName proxy_peer_node_name;
  SublinkId proxy_peer_sublink{};
};

static_assert(sizeof(RouterDescriptor) == 96 && std::is_trivially_copyable_v<RouterDescriptor>);

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_
