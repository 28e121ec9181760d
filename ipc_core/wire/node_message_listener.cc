/*
 * Parses an arriving message and hands it to the subclass if its id is known. The envelope is
 * attached first, so that it is available during dispatch.
 */
#include "ipc_core/wire/node_message_listener.h"

#include <utility>

#include "ipc_core/wire/node_message.h"

namespace ipc_core {

bool NodeMessageListener::OnTransportMessage(const RawMessage& raw,
                                             const DriverTransport& transport,
                                             DriverObject envelope) {
  NodeMessage message;
  message.SetEnvelope(std::move(envelope));
  if (!message.ParseFromTransport(raw, transport)) return false;
  return !DescribeMessage(message.id()) || DispatchMessage(message);
}

}  // namespace ipc_core
