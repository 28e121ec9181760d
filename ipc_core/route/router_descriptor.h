#ifndef IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_
#define IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_

#include <stdint.h>

#include <type_traits>

#include "ipc_core/ids.h"
#include "ipc_core/memory/fragment.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// How a portal crosses a node link: all that the other node needs to make the router that takes
// over. These are the bytes on the wire. The new sublinks are on the link that carries them.
struct RouterDescriptor {
  static constexpr uint8_t kPeerClosed = 1;
  // The portal's peer was on the old node, and has a central link to the new router already.
  static constexpr uint8_t kProxyAlreadyBypassed = 2;

  // With `kPeerClosed`: how many parcels the peer has sent.
  SequenceNumber closed_peer_sequence_length = 0;
  // The new router's outward link.
  SublinkId new_sublink{};
  // With `kProxyAlreadyBypassed`, and null without: the state of `new_sublink`. One of its
  // references is the receiver's.
  FragmentDescriptor new_link_state_fragment;
  // With `kProxyAlreadyBypassed`: the link over which the old router passes on what it still has.
  SublinkId new_decaying_sublink{};
  SequenceNumber next_outgoing_sequence_number = 0;
  SequenceNumber next_incoming_sequence_number = 0;
  // Inbound parcels below this come over `new_decaying_sublink`.
  SequenceNumber decaying_incoming_sequence_length = 0;
  uint8_t flags = 0;
  uint8_t padding[7] = {};
  // Unless all zero: the new router is to bypass the old one at once, toward this node, where the
  // peer has that sublink on the link to the old node.
  NodeName proxy_peer_node_name;
  SublinkId proxy_peer_sublink{};
};

static_assert(sizeof(RouterDescriptor) == 96 && std::is_trivially_copyable_v<RouterDescriptor>);

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_ROUTER_DESCRIPTOR_H_
