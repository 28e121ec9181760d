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

struct NodeConnection {
  base::scoped_refptr<NodeLink> link;
  // The broker through which we know that node: `link` itself if we connected to it as a broker,
  // null if we are its broker.
  base::scoped_refptr<NodeLink> broker;
};

// A process's part in the IPC core: its name, its links to other nodes, and what it does to get
// further links.
//
// One link for each name is listed, and only that one is ever found by the name. Links that a newer
// one has displaced, and links to untrusted peers, serve their routes and end with the last of
// them.
//
// May be used on any thread. It calls nobody while it holds its lock.
class Node final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kNode;

  // Gets null if there is no link to be had.
  using LinkCallback = base::OnceCallback<void(base::scoped_refptr<NodeLink>)>;

  // `options` may be null, and are not kept.
  Node(NodeType type, const IpcCoreDriver& driver, const CreateNodeOptions* options);

  NodeType type() const { return type_; }
  const IpcCoreDriver& driver() const { return driver_; }
  uint32_t memory_flags() const { return memory_flags_; }
  Capabilities capabilities() const { return capabilities_; }

  // APIObject. Shuts the node down for good.
  Result Close() override;

  // Starts a handshake and fills `initial_portals`, if it answers `kOk`. The transport is taken
  // over whatever the answer.
  Result ConnectNode(DriverHandle transport, uint32_t flags, const ConnectNodeOptions* options,
                     std::span<Handle> initial_portals);

  // A non-broker has none until it is connected to its broker, and no node after its shutdown.
  NodeName GetAssignedName();
  // Not valid if the driver has no random bytes.
  NodeName GenerateRandomName() const;

  base::scoped_refptr<NodeLink> GetBrokerLink();
  std::optional<NodeConnection> GetConnection(const NodeName& name);
  base::scoped_refptr<NodeLink> GetLink(const NodeName& name);

  // Runs `callback` with the broker's link as soon as there is one, or with null if a broker can't
  // be reached or the node shuts down before.
  void WaitForBrokerLink(LinkCallback callback);

  // Runs `callback` with the link to `name`: now, or when the brokers have answered.
  void EstablishLink(const NodeName& name, LinkCallback callback);

  // Takes the link that a handshake has made. A non-broker's link to a broker becomes its broker's
  // link and gives it its name. A closed node deactivates the link instead.
  void AddConnection(NodeConnection connection);

  // Forgets a link that has ended. A non-broker shuts down with its broker's link.
  void DropConnection(NodeLink& link);

  // From now on the node at the other end allocates shared memory for this one.
  void SetAllocationDelegate(base::scoped_refptr<NodeLink> link);
  // `callback` may run at once, and gets empty memory on failure.
  void AllocateSharedMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback);

  // Ends every link and fails every pending introduction.
  void ShutDown();

  // ---- What links receive for the node ----

  // On a broker. Each request is answered, with an introduction or a rejection.
  void HandleIntroductionRequest(NodeLink& from, const NodeName& target);
  void HandleIndirectIntroductionRequest(const NodeName& source, const NodeName& target);

  // Lists and activates `link`, which is inactive, unless its node is connected already.
  //
  // Where four or more brokers are connected in a row, two of them may introduce the same pair at
  // once. Each of the pair may then keep another link: both links end, and the routes that were
  // just being moved to them are disconnected.
  void AcceptIntroduction(NodeLink& broker, base::scoped_refptr<NodeLink> link);
  void NotifyIntroductionFailed(NodeLink& broker, const NodeName& name);

  // A `RelayRequest` on a broker, and the `RelayedMessage` that the broker makes of it. Both are
  // dropped if the node that they name isn't connected. False if there is no inner message; one
  // that is malformed ends the link to its sender.
  void RelayMessage(const NodeName& source, NodeMessage& request);
  bool AcceptRelayedMessage(NodeMessage& message);

 private:
  struct PendingIntroduction {
    // The first has been asked. If that one refuses or goes, it is the next one's turn.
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
  // Each with the smaller name first.
  std::set<std::pair<NodeName, NodeName>> introductions_in_progress_;
  std::vector<LinkCallback> broker_link_waiters_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_NODE_NODE_H_
