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
  // The link to the broker that has introduced the other node to this one. Equal to `link` if the
  // other node is a broker that was connected without an introduction. Null if this node is the
  // other node's broker.
  base::scoped_refptr<NodeLink> broker;
};

// A process's part in the IPC core. A node has a name and links to other nodes. It gets further
// links from brokers, which introduce nodes to each other.
//
// A link is listed if `GetLink` finds it by the other node's name. For each name, only the newest
// link is listed. Links to untrusted peers are never listed. An unlisted link still carries its
// routes, and ends when the last of its routes ends.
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

  // Returns the node's name. The name is invalid after the node was shut down. The name of a
  // non-broker is also invalid until the node is connected to its broker.
  NodeName GetAssignedName();
  // Returns an invalid name if the driver can't provide random bytes.
  NodeName GenerateRandomName() const;

  base::scoped_refptr<NodeLink> GetBrokerLink();
  std::optional<NodeConnection> GetConnection(const NodeName& name);
  base::scoped_refptr<NodeLink> GetLink(const NodeName& name);

  // Calls `callback` with the link to the broker as soon as there is one. Calls it with null if the
  // broker can't be reached, or if the node shuts down first.
  void WaitForBrokerLink(LinkCallback callback);

  // Calls `callback` with the link to the node `name`. If there is no such link, asks the brokers
  // for an introduction first.
  void EstablishLink(const NodeName& name, LinkCallback callback);

  // Adds the link that a handshake has created. If the link leads to a broker and this node isn't a
  // broker, the remote node becomes this node's broker and gives this node its name. If this node
  // is closed, deactivates the link instead.
  void AddConnection(NodeConnection connection);

  // Removes a link that has ended. A non-broker shuts down when the link to its broker ends.
  void DropConnection(NodeLink& link);

  // From now on, the node at the other end of `link` allocates the shared memory that this node
  // needs.
  void SetAllocationDelegate(base::scoped_refptr<NodeLink> link);
  // Allocates shared memory and passes it to `callback`, possibly before this function returns.
  // Passes an empty object if the memory can't be allocated.
  void AllocateSharedMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback);

  // Ends all links, and passes null to all callbacks that wait for one.
  void ShutDown();

  // ---- Messages that the links receive for the node ----

  // Handles a request for a link to `target`. Replies with an introduction or a rejection. Only a
  // broker gets such requests.
  void HandleIntroductionRequest(NodeLink& from, const NodeName& target);
  // Handles a request from another broker to introduce `source` and `target` to each other. If that
  // isn't possible, sends them a rejection. Only a broker gets such requests.
  void HandleIndirectIntroductionRequest(const NodeName& source, const NodeName& target);

  // Lists and activates `link`, which `broker` has sent in an introduction. If this node already
  // has a link to the same node, drops the new link.
  //
  // If four or more brokers are connected in a row, two of them may introduce the same two nodes at
  // the same time. Each of the two nodes may then keep a different link. In that case both links
  // end, and routes that were just being moved to them are disconnected.
  void AcceptIntroduction(NodeLink& broker, base::scoped_refptr<NodeLink> link);
  // Handles a broker's rejection of a request for a link to the node `name`.
  void NotifyIntroductionFailed(NodeLink& broker, const NodeName& name);

  // Passes the message in a `RelayRequest` on to its destination. Drops the message if the
  // destination isn't connected. Only a broker gets such requests.
  void RelayMessage(const NodeName& source, NodeMessage& request);
  // Handles a `RelayedMessage`, in which a broker passes on a message from a third node. Handles
  // the inner message as if it had come over the link to that node. If this node has no such link,
  // drops the inner message. If the inner message is malformed, the link to the third node ends.
  // Returns false if `message` contains no inner message.
  bool AcceptRelayedMessage(NodeMessage& message);

 private:
  struct PendingIntroduction {
    // The brokers that may know the wanted node. The first one was asked for a link to that node.
    // If the first broker refuses, or if the link to it ends, it is removed from the list and the
    // next broker is asked.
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
