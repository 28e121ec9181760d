#ifndef IPC_CORE_NODE_NODE_H_
#define IPC_CORE_NODE_NODE_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "ipc_core/driver/driver_memory.h"
#include "ipc_core/ids.h"
#include "ipc_core/ipc_core.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/objects/api_object.h"

namespace ipc_core {

class NodeLink;
class NodeMessage;

// A link to another node, and the way in which this node got to know that node.
struct NodeConnection {
  base::scoped_refptr<NodeLink> link;
  // The link to the broker through which this node knows the other one. If the other node is itself
  // a broker to which this node has connected, this is `link`. If this node is the other node's
  // broker, this is null.
  base::scoped_refptr<NodeLink> broker;
};

// A process's part in the IPC core. A node has a name and links to other nodes. It gets further
// links from brokers, which introduce nodes to each other.
//
// For each name, only one link is listed, which means that it can be found by this name. Two kinds
// of links aren't listed: links that a newer link to the same name has replaced, and links to
// untrusted peers. They continue to carry their routes, and end with the last of these.
//
// May be used on any thread. A node calls no other object while it holds its lock.
class Node final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kNode;

  // Receives a link, or null if there is no way to get one.
  using LinkCallback = base::OnceCallback<void(base::scoped_refptr<NodeLink>)>;

  // `options` may be null, and is used only during this call.
  Node(NodeType type, const IpcCoreDriver& driver, const CreateNodeOptions* options);

  NodeType type() const { return type_; }
  const IpcCoreDriver& driver() const { return driver_; }
  uint32_t memory_flags() const { return memory_flags_; }
  Capabilities capabilities() const { return capabilities_; }

  // From `APIObject`. Shuts the node down for good.
  Result Close() override;

  // Starts a handshake over `transport`, and fills `initial_portals` if it returns `kOk`. Takes
  // ownership of the transport even if it fails.
  Result ConnectNode(DriverHandle transport, uint32_t flags, const ConnectNodeOptions* options,
                     std::span<Handle> initial_portals);

  // Returns the node's name. The name is invalid while a non-broker isn't connected to its broker,
  // and after any node was shut down.
  NodeName GetAssignedName();
  // Returns an invalid name if the driver can't provide random bytes.
  NodeName GenerateRandomName() const;

  base::scoped_refptr<NodeLink> GetBrokerLink();
  std::optional<NodeConnection> GetConnection(const NodeName& name);
  base::scoped_refptr<NodeLink> GetLink(const NodeName& name);

  // Passes the link to the broker to `callback` as soon as there is one. Passes null if the broker
  // can't be reached, or if the node shuts down first.
  void WaitForBrokerLink(LinkCallback callback);

  // Passes the link to the node `name` to `callback`. If there is none, asks the brokers for an
  // introduction first.
  void EstablishLink(const NodeName& name, LinkCallback callback);

  // Adds the link that a handshake has created. If this node isn't a broker and the link leads to
  // one, that broker becomes this node's broker and gives this node its name. If this node is
  // closed, deactivates the link instead.
  void AddConnection(NodeConnection connection);

  // Removes a link that has ended. A non-broker shuts down when the link to its broker ends.
  void DropConnection(NodeLink& link);

  // From now on, the node at the other end of `link` allocates shared memory for this one.
  void SetAllocationDelegate(base::scoped_refptr<NodeLink> link);
  // Passes new shared memory to `callback`, possibly at once. Passes an empty object if there is
  // none.
  void AllocateSharedMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback);

  // Ends all links, and passes null to all callbacks that wait for one.
  void ShutDown();

  // ---- Messages that the links receive for the node ----

  // Only on a broker. Handles a request for a link to `target`. The reply is an introduction or a
  // rejection.
  void HandleIntroductionRequest(NodeLink& from, const NodeName& target);
  // Only on a broker. Introduces two nodes to each other because another broker has asked for it,
  // or sends them a rejection.
  void HandleIndirectIntroductionRequest(const NodeName& source, const NodeName& target);

  // Lists and activates `link`, which `broker` has sent in an introduction. If there already is a
  // link to the same node, drops the new one.
  //
  // If four or more brokers are connected in a row, two of them may introduce the same two nodes at
  // the same time. Each of the two nodes may then keep a different link. In that case both links
  // end, and routes that were just being moved to them are disconnected.
  void AcceptIntroduction(NodeLink& broker, base::scoped_refptr<NodeLink> link);
  // Handles a broker's rejection of a request for a link to the node `name`.
  void NotifyIntroductionFailed(NodeLink& broker, const NodeName& name);

  // Only on a broker. Passes the message in a `RelayRequest` on to its destination. Drops the
  // message if the destination isn't connected.
  void RelayMessage(const NodeName& source, NodeMessage& request);
  // Handles the message in a `RelayedMessage`, as if it had come over the link to its sender. Drops
  // it if the sender isn't connected. If the message is malformed, the link to its sender ends.
  // Returns false if there is no message in `message`.
  bool AcceptRelayedMessage(NodeMessage& message);

 private:
  struct PendingIntroduction {
    // The first of these brokers was asked for the link. If it refuses or its link ends, it is
    // removed from the list, and the next one is asked.
    std::vector<base::scoped_refptr<NodeLink>> brokers;
    std::vector<LinkCallback> callbacks;
  };

  ~Node() override;

  void StopWaitingForBrokerLink();
  void EstablishLinkWithoutAsking(const NodeLink* asker, const NodeName& name,
                                  LinkCallback callback);
  std::vector<base::scoped_refptr<NodeLink>> BrokersToAskLocked(const NodeLink* asker) const;
  bool IsAskingFor(const NodeName& name);
  void IntroduceRemoteNodes(NodeLink& side_a, NodeLink& side_b);
  void StopWaitingFor(const NodeLink& broker, const NodeName& name);
  void FinishIntroduction(const NodeName& name, const base::scoped_refptr<NodeLink>& link);

  const NodeType type_;
  const IpcCoreDriver& driver_;
  const uint32_t memory_flags_;
  const Capabilities capabilities_;

  base::Lock lock_;
  bool is_closed_ = false;
  NodeName assigned_name_;
  base::scoped_refptr<NodeLink> broker_link_;
  base::scoped_refptr<NodeLink> allocation_delegate_link_;
  std::map<NodeName, NodeConnection> connections_;
  std::map<const NodeLink*, NodeConnection> unlisted_connections_;
  std::map<NodeName, PendingIntroduction> pending_introductions_;
  // The pairs of nodes that this broker is introducing to each other. The smaller name comes first
  // in each pair.
  std::set<std::pair<NodeName, NodeName>> introductions_in_progress_;
  std::vector<LinkCallback> broker_link_waiters_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_NODE_H_
