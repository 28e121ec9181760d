#ifndef IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_
#define IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_

#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_object.h"

namespace ipc_core {

class DriverTransport;
class NodeMessage;
struct RawMessage;

// Gets what arrives on a transport, one call at a time.
class NodeMessageListener : public base::RefCountedThreadSafe<NodeMessageListener> {
 public:
  // Decodes a delivery and dispatches it. False rejects it, which the driver answers with an
  // error. A well-formed message with an unknown id is accepted and ignored.
  bool OnTransportMessage(const RawMessage& raw, const DriverTransport& transport,
                          DriverObject envelope);

  // May come more than once, and messages may still follow.
  virtual void OnTransportError() = 0;

 protected:
  friend class base::RefCountedThreadSafe<NodeMessageListener>;
  virtual ~NodeMessageListener() = default;

  // Gets every well-formed message with a known id.
  virtual bool DispatchMessage(NodeMessage& message) = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_
