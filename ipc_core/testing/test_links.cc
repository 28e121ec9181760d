/*
 * Reaches through API handles to the nodes and links behind them, to look up links, count free
 * blocks and send messages built by hand.
 */
#include "ipc_core/testing/test_links.h"

#include <utility>

#include "ipc_core/node/node.h"

namespace ipc_core {

NodeName NameOf(Handle node) { return ObjectAs<Node>(node)->GetAssignedName(); }

base::scoped_refptr<NodeLink> LinkBetween(Handle from, Handle to) {
  return ObjectAs<Node>(from)->GetLink(NameOf(to));
}

size_t CountFreeLinkStates(NodeLinkMemory& memory) {
  std::vector<Fragment> blocks;
  // Holds every block until the count is done. If each were freed at once, the loop might get the
  // same block again and never end.
  for (Fragment block; !(block = memory.AllocateFragment(64)).is_null();) blocks.push_back(block);
  for (const Fragment& block : blocks) memory.FreeFragment(block);
  return blocks.size();
}

void HandMadeParcel::SendOver(NodeLink& link) const {
  std::vector<DriverObject> objects;
  for (const DriverHandle handle : driver_objects) {
    objects.emplace_back(link.node().driver(), handle);
  }
  NodeMessage message(params);
  // The four array fields get the values returned by the calls below; the others stay as the test
  // set them.
  msg::DeliverParcel filled = params;
  filled.parcel_data = message.AppendArray<char>(data);
  filled.handle_types = message.AppendArray<HandleType>(types);
  filled.new_routers = message.AppendArray<RouterDescriptor>(routers);
  filled.driver_objects = message.AddDriverObjects(std::move(objects));
  message.SetParams(filled);
  link.Transmit(message);
}

}  // namespace ipc_core
