#ifndef IPC_CORE_NODE_NODE_CONNECTOR_H_
#define IPC_CORE_NODE_NODE_CONNECTOR_H_

#include <stdint.h>

#include <atomic>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_memory.h"
#include "ipc_core/driver/driver_transport.h"
#include "ipc_core/node/node.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/wire/node_message_listener.h"

namespace ipc_core {

class Router;

// Runs the handshake on a fresh transport until there is a `NodeLink`, gives that to the node and
// connects the initial portals over it. There is one kind of connector for each way in which nodes
// meet; each sends at most one message and waits, without a time limit, for one.
//
// If the handshake fails, the initial portals see their peers closed.
class NodeConnector : public NodeMessageListener {
 public:
  // What `Node::ConnectNode` was asked for.
  struct Request {
    base::scoped_refptr<Node> node;
    base::scoped_refptr<DriverTransport> transport;
    uint32_t flags = 0;
    // Only if the other node is an untrusted peer.
    base::scoped_refptr<UntrustedPeerBudget> untrusted_peer_budget;
    std::vector<base::scoped_refptr<Router>> initial_routers;
    // Optional. Gets the new link, or null.
    Node::LinkCallback on_done;
  };

  // `kInvalidArgument` for flags that don't suit each other or the node, `kResourceExhausted` if a
  // broker gets no primary buffer, `kUnknown` if the transport doesn't work.
  static Result ConnectNode(Request request);

  // On a broker: admits the node at the other end of `transport` and links it to `referrer`, who is
  // told the outcome in any case. False if the transport can't be activated.
  static bool AcceptReferral(base::scoped_refptr<NodeLink> referrer, uint64_t referral_id,
                             uint32_t num_initial_portals,
                             base::scoped_refptr<DriverTransport> transport);

  // NodeMessageListener:
  void OnTransportError() override;

 protected:
  explicit NodeConnector(Request request);
  ~NodeConnector() override;

  Node& node() const { return *request_.node; }
  DriverTransport& transport() const { return *request_.transport; }

  uint32_t num_initial_portals() const;

  // Sends the first message. The answer can't come before this has returned.
  virtual bool Connect() = 0;
  // Connects and then listens on the transport.
  virtual bool Start();
  // Gets the first message. False rejects it, and the handshake fails.
  virtual bool OnHandshake(NodeMessage& message) = 0;
  virtual void OnFailed() {}

  // Makes the link over our own transport, which takes over from the connector. Null if the
  // buffer is unusable, or if the peer has no name or ours.
  base::scoped_refptr<NodeLink> CreateActiveLink(NodeLink::Ends ends,
                                                 const DriverMemory& primary_buffer);

  void DelegateAllocationIfAsked(const base::scoped_refptr<NodeLink>& broker);

  // The two ways in which a handshake ends.
  void AcceptConnection(NodeConnection connection, uint32_t num_remote_portals);
  void Fail();

 private:
  // NodeMessageListener:
  bool DispatchMessage(NodeMessage& message) final;

  void EstablishInitialPortals(NodeLink* link, size_t num_remote_portals);

  Request request_;
  std::atomic<bool> is_finished_ = false;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_NODE_CONNECTOR_H_
