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

// Runs the handshake on a new transport. When the handshake succeeds, the connector adds the new
// `NodeLink` to the node and connects the initial portals over it. When it fails, the initial
// portals see their peers closed.
//
// Each kind of handshake has a subclass for each of its sides. A connector sends at most one
// message, and then waits for one, without a timeout.
class NodeConnector : public NodeMessageListener {
 public:
  // What the handshake needs to know about the connection.
  struct Request {
    base::scoped_refptr<Node> node;
    base::scoped_refptr<DriverTransport> transport;
    uint32_t flags = 0;
    // Null unless the other node is an untrusted peer.
    base::scoped_refptr<UntrustedPeerBudget> untrusted_peer_budget;
    std::vector<base::scoped_refptr<Router>> initial_routers;
    // Optional. Receives the new link, or null if the handshake fails.
    Node::LinkCallback on_done;
  };

  // Starts the handshake that suits the flags of `IpcCoreApi::ConnectNode`. Returns
  // `kInvalidArgument` if the flags contradict each other or don't suit the node,
  // `kResourceExhausted` if a broker can't allocate a primary buffer, and `kUnknown` if the
  // transport doesn't work.
  static Result ConnectNode(Request request);

  // Handles a referral: a non-broker at the other end of `referrer` wants to share this broker with
  // the node at the other end of `transport`. Links the new node to this broker and to the
  // referrer. The referrer is always told whether this has succeeded. Returns false if the
  // transport can't be activated.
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

  // Sends the first message of the handshake. The reply can't arrive before this function has
  // returned.
  virtual bool Connect() = 0;
  // Calls `Connect`, and then listens for messages on the transport.
  virtual bool Start();
  // Handles the first message that arrives. If this function returns false, the message is rejected
  // and the handshake fails.
  virtual bool OnHandshake(NodeMessage& message) = 0;
  virtual void OnFailed() {}

  // Creates the link on the connector's own transport. From then on, the link receives the
  // transport's messages instead of the connector. Returns null if `primary_buffer` can't be used,
  // or if the other node has no name or the same name as this node.
  base::scoped_refptr<NodeLink> CreateActiveLink(NodeLink::Ends ends,
                                                 const DriverMemory& primary_buffer);

  void DelegateAllocationIfAsked(const base::scoped_refptr<NodeLink>& broker);

  // Every handshake ends with a call of one of these two functions.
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
