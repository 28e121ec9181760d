#ifndef IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_
#define IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_

#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_object.h"

namespace ipc_core {

class DriverTransport;
class NodeMessage;
struct RawMessage;

// Receives the messages and errors of a transport, one at a time.
class NodeMessageListener : public base::RefCountedThreadSafe<NodeMessageListener> {
 public:
  // Parses a message and passes it to `DispatchMessage`. Returns false if the message is rejected.
  // The driver then reports an error. A valid message with an unknown id is ignored, and the
  // function returns true.
  bool OnTransportMessage(const RawMessage& raw, const DriverTransport& transport,
                          DriverObject envelope);

  // Called when the transport has failed. May be called more than once, and messages may still
  // arrive afterwards.
  virtual void OnTransportError() = 0;

 protected:
  friend class base::RefCountedThreadSafe<NodeMessageListener>;
  virtual ~NodeMessageListener() = default;

  // Handles a valid message with a known id. Returns false to reject it.
  virtual bool DispatchMessage(NodeMessage& message) = 0;
};

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_NODE_MESSAGE_LISTENER_H_
