#include "ipc_core/node/node.h"

#include <algorithm>

#include "base/functional/bind.h"
#include "ipc_core/node/node_connector.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/route/router.h"
#include "ipc_core/wire/node_message.h"

namespace ipc_core {
namespace {

using LinkRef = base::scoped_refptr<NodeLink>;

bool ListsFeature(const uint32_t* features, size_t count, uint32_t feature) {
  return features && std::find(features, features + count, feature) != features + count;
}

Capabilities CapabilitiesFor(const CreateNodeOptions* options) {
  const bool has_local_ids =
      options &&
      ListsFeature(options->enabled_features, options->num_enabled_features,
                   kFeatureLocalIdAllocation) &&
      !ListsFeature(options->disabled_features, options->num_disabled_features,
                    kFeatureLocalIdAllocation);
  return has_local_ids ? kCapabilityLocalIds : 0;
}

base::scoped_refptr<UntrustedPeerBudget> BudgetFor(uint32_t flags,
                                                   const ConnectNodeOptions* options) {
  if (!(flags & kConnectNodeToUntrustedPeer)) return nullptr;
  if (options && options->size >= sizeof(*options) && options->untrusted_peer_budget) {
    return options->untrusted_peer_budget;
  }
  return base::MakeRefCounted<UntrustedPeerBudget>();
}

bool LeadsToBroker(const NodeLink& link) { return link.remote_node_type() == NodeType::kBroker; }

}  // namespace

Node::Node(NodeType type, const IpcCoreDriver& driver, const CreateNodeOptions* options)
    : APIObject(kKind),
      type_(type),
      driver_(driver),
      memory_flags_(options ? options->memory_flags : 0),
      capabilities_(CapabilitiesFor(options)) {
  if (type == NodeType::kBroker) assigned_name_ = GenerateRandomName();
}

Node::~Node() = default;

Result Node::Close() {
  {
    base::AutoLock lock(lock_);
    is_closed_ = true;
  }
  ShutDown();
  return Result::kOk;
}

void Node::ShutDown() {
  decltype(connections_) listed;
  decltype(unlisted_connections_) unlisted;
  decltype(pending_introductions_) introductions;
  LinkRef broker_link;
  LinkRef delegate_link;
  {
    base::AutoLock lock(lock_);
    listed.swap(connections_);
    unlisted.swap(unlisted_connections_);
    introductions.swap(pending_introductions_);
    broker_link = std::move(broker_link_);
    delegate_link = std::move(allocation_delegate_link_);
    assigned_name_ = {};
  }
  for (const auto& [name, connection] : listed) connection.link->Deactivate();
  for (const auto& [link, connection] : unlisted) connection.link->Deactivate();
  for (auto& [name, introduction] : introductions) {
    for (LinkCallback& callback : introduction.callbacks) std::move(callback).Run(nullptr);
  }
  StopWaitingForBrokerLink();
}

// ---- Connections ----

Result Node::ConnectNode(DriverHandle transport, uint32_t flags, const ConnectNodeOptions* options,
                         std::span<Handle> initial_portals) {
  std::vector<base::scoped_refptr<Router>> routers(initial_portals.size());
  for (auto& router : routers) router = base::MakeRefCounted<Router>();

  LinkCallback on_done;
  if (type_ == NodeType::kNonBroker && (flags & kConnectNodeToBroker)) {
    on_done = base::BindOnce([self = base::scoped_refptr(this)](LinkRef link) {
      if (!link) self->StopWaitingForBrokerLink();
    });
  }
  const Result result = NodeConnector::ConnectNode(
      {.node = this,
       .transport = base::MakeRefCounted<DriverTransport>(DriverObject(driver_, transport)),
       .flags = flags,
       .untrusted_peer_budget = BudgetFor(flags, options),
       .initial_routers = routers,
       .on_done = std::move(on_done)});
  if (result != Result::kOk) return result;

  for (size_t i = 0; i < routers.size(); ++i) {
    initial_portals[i] = ReleaseAsHandle(std::move(routers[i]));
  }
  return Result::kOk;
}

NodeName Node::GetAssignedName() {
  base::AutoLock lock(lock_);
  return assigned_name_;
}

NodeName Node::GenerateRandomName() const {
  NodeName name;
  return driver_.GenerateRandomBytes(sizeof(name), 0, nullptr, &name) == Result::kOk ? name
                                                                                     : NodeName();
}

LinkRef Node::GetBrokerLink() {
  base::AutoLock lock(lock_);
  return broker_link_;
}

std::optional<NodeConnection> Node::GetConnection(const NodeName& name) {
  base::AutoLock lock(lock_);
  const auto found = connections_.find(name);
  if (found == connections_.end()) return std::nullopt;
  return found->second;
}

LinkRef Node::GetLink(const NodeName& name) {
  const std::optional<NodeConnection> connection = GetConnection(name);
  return connection ? connection->link : nullptr;
}

void Node::WaitForBrokerLink(LinkCallback callback) {
  LinkRef link;
  {
    base::AutoLock lock(lock_);
    if (!broker_link_ && !is_closed_) {
      broker_link_waiters_.push_back(std::move(callback));
      return;
    }
    link = broker_link_;
  }
  std::move(callback).Run(std::move(link));
}

// Passes null to all callbacks that wait for a link to a broker.
void Node::StopWaitingForBrokerLink() {
  decltype(broker_link_waiters_) waiters;
  {
    base::AutoLock lock(lock_);
    waiters.swap(broker_link_waiters_);
  }
  for (LinkCallback& waiter : waiters) std::move(waiter).Run(nullptr);
}

void Node::AddConnection(NodeConnection connection) {
  const LinkRef link = connection.link;
  LinkRef displaced;
  LinkRef previous_broker_link;
  std::vector<LinkCallback> waiters;
  bool is_closed = false;
  {
    base::AutoLock lock(lock_);
    is_closed = is_closed_;
    if (is_closed) {
      // The link is deactivated below, after the lock was released.
    } else if (link->is_untrusted_peer()) {
      unlisted_connections_.emplace(link.get(), std::move(connection));
    } else {
      std::swap(connections_[link->remote_node_name()], connection);
      displaced = connection.link;
      if (displaced) unlisted_connections_.emplace(displaced.get(), std::move(connection));
      if (type_ == NodeType::kNonBroker && LeadsToBroker(*link)) {
        previous_broker_link = std::exchange(broker_link_, link);
        assigned_name_ = link->local_node_name();
        waiters.swap(broker_link_waiters_);
      }
    }
  }
  if (is_closed) return link->Deactivate();
  if (link->is_untrusted_peer()) return;
  if (displaced) displaced->Unlist();
  for (LinkCallback& waiter : waiters) std::move(waiter).Run(link);
  FinishIntroduction(link->remote_node_name(), link);
}

void Node::DropConnection(NodeLink& link) {
  decltype(connections_)::node_type listed;
  decltype(unlisted_connections_)::node_type unlisted;
  bool was_broker_link = false;
  std::vector<NodeName> awaited_names;
  {
    base::AutoLock lock(lock_);
    const auto found = connections_.find(link.remote_node_name());
    if (found != connections_.end() && found->second.link == &link) {
      listed = connections_.extract(found);
    }
    unlisted = unlisted_connections_.extract(&link);
    was_broker_link = broker_link_ == &link;
    if (allocation_delegate_link_ == &link) allocation_delegate_link_.reset();
    for (const auto& [name, introduction] : pending_introductions_) awaited_names.push_back(name);
  }
  if (was_broker_link) return ShutDown();
  for (const NodeName& name : awaited_names) StopWaitingFor(link, name);
}

// ---- Shared memory ----

void Node::SetAllocationDelegate(LinkRef link) {
  base::AutoLock lock(lock_);
  std::swap(allocation_delegate_link_, link);
}

void Node::AllocateSharedMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback) {
  LinkRef delegate;
  {
    base::AutoLock lock(lock_);
    delegate = allocation_delegate_link_;
  }
  if (delegate) {
    delegate->RequestMemory(size, std::move(callback));
  } else {
    std::move(callback).Run(DriverMemory::Allocate(driver_, size));
  }
}

// ---- Asking for introductions ----

void Node::EstablishLink(const NodeName& name, LinkCallback callback) {
  EstablishLinkWithoutAsking(nullptr, name, std::move(callback));
}

void Node::EstablishLinkWithoutAsking(const NodeLink* asker, const NodeName& name,
                                      LinkCallback callback) {
  LinkRef link;
  LinkRef first_broker;
  {
    base::AutoLock lock(lock_);
    if (const auto found = connections_.find(name); found != connections_.end()) {
      link = found->second.link;
    } else if (const auto pending = pending_introductions_.find(name);
               pending != pending_introductions_.end()) {
      pending->second.callbacks.push_back(std::move(callback));
      return;
    } else if (std::vector<LinkRef> brokers = BrokersToAskLocked(asker); !brokers.empty()) {
      first_broker = brokers.front();
      PendingIntroduction& introduction = pending_introductions_[name];
      introduction.brokers = std::move(brokers);
      introduction.callbacks.push_back(std::move(callback));
    }
  }
  if (!first_broker) return std::move(callback).Run(std::move(link));
  first_broker->RequestIntroduction(name);
}

// Returns the brokers that can be asked for a link to another node, in the order in which to ask
// them. Leaves out `asker`, from which the request came.
//
// If two nodes ask for each other at the same time, both should ask the same broker, because two
// brokers could give them different links. So brokers that another broker has introduced come last
// on every node. Both nodes then usually begin with the broker that made the introductions.
std::vector<LinkRef> Node::BrokersToAskLocked(const NodeLink* asker) const {
  if (broker_link_) return {broker_link_};
  std::vector<LinkRef> brokers;
  if (type_ != NodeType::kBroker) return brokers;
  for (const bool is_introduced : {false, true}) {
    for (const auto& [name, connection] : connections_) {
      const auto& [link, introducer] = connection;
      if (LeadsToBroker(*link) && (link != introducer) == is_introduced &&
          !(asker && asker->remote_node_name() == name)) {
        brokers.push_back(link);
      }
    }
  }
  return brokers;
}

void Node::AcceptIntroduction(NodeLink& broker, LinkRef link) {
  bool is_listed = false;
  {
    base::AutoLock lock(lock_);
    const bool is_alive = type_ == NodeType::kBroker ? !is_closed_ : broker_link_ != nullptr;
    is_listed = is_alive && !connections_.contains(link->remote_node_name());
    if (is_listed) connections_[link->remote_node_name()] = {link, &broker};
  }
  if (!is_listed) return;
  link->Activate();
  FinishIntroduction(link->remote_node_name(), link);
  link->FinishSetUp();
}

void Node::NotifyIntroductionFailed(NodeLink& broker, const NodeName& name) {
  if (type_ == NodeType::kBroker) return StopWaitingFor(broker, name);
  // A non-broker asks only its own broker, so there is no other broker to try. The rejection may
  // come from a different broker, to which the node's own broker has passed the request on.
  FinishIntroduction(name, nullptr);
}

void Node::StopWaitingFor(const NodeLink& broker, const NodeName& name) {
  decltype(pending_introductions_)::node_type failed;
  LinkRef next_broker;
  {
    base::AutoLock lock(lock_);
    const auto found = pending_introductions_.find(name);
    if (found == pending_introductions_.end()) return;
    std::vector<LinkRef>& brokers = found->second.brokers;
    const bool was_asked = brokers.front() == &broker;
    std::erase(brokers, &broker);
    if (!was_asked) return;
    if (brokers.empty()) {
      failed = pending_introductions_.extract(found);
    } else {
      next_broker = brokers.front();
    }
  }
  if (next_broker) return next_broker->RequestIntroduction(name);
  for (LinkCallback& callback : failed.mapped().callbacks) std::move(callback).Run(nullptr);
}

void Node::FinishIntroduction(const NodeName& name, const LinkRef& link) {
  decltype(pending_introductions_)::node_type finished;
  {
    base::AutoLock lock(lock_);
    finished = pending_introductions_.extract(name);
  }
  if (!finished) return;
  for (LinkCallback& callback : finished.mapped().callbacks) std::move(callback).Run(link);
}

// ---- Making introductions ----

void Node::HandleIntroductionRequest(NodeLink& from, const NodeName& target) {
  const std::optional<NodeConnection> connection = GetConnection(target);
  // If another broker asks for a node while this broker is looking for the same node, reject the
  // request. It may be this broker's own request, which other brokers have passed on. Without the
  // rejection, the brokers would wait for each other forever.
  if (target == from.remote_node_name() ||
      (!connection && LeadsToBroker(from) && IsAskingFor(target))) {
    return from.SendIntroductionRejected(target);
  }
  if (!connection) {
    auto resume = [self = base::scoped_refptr(this), asker = LinkRef(&from), target](LinkRef link) {
      if (!link) return asker->SendIntroductionRejected(target);
      self->HandleIntroductionRequest(*asker, target);
    };
    return EstablishLinkWithoutAsking(&from, target, base::BindOnce(std::move(resume)));
  }

  // The two nodes may ask for each other at the same time, each through its own broker. If both
  // brokers made an introduction, the nodes could keep different links. So on a link between two
  // brokers, the broker on side B passes the request on to the broker on side A.
  const auto& [link, broker] = *connection;
  if (broker && broker != link && broker->IsListed() && broker->link_side() == LinkSide::kB &&
      !LeadsToBroker(from)) {
    return broker->Send(msg::IndirectIntroductionRequest{from.remote_node_name(), target});
  }
  IntroduceRemoteNodes(from, *link);
}

bool Node::IsAskingFor(const NodeName& name) {
  base::AutoLock lock(lock_);
  return pending_introductions_.contains(name);
}

void Node::HandleIndirectIntroductionRequest(const NodeName& source, const NodeName& target) {
  auto introduce = [self = base::scoped_refptr(this), source, target](LinkRef source_link) {
    const LinkRef target_link = self->GetLink(target);
    if (source_link && target_link && source != target) {
      self->IntroduceRemoteNodes(*target_link, *source_link);
    } else if (source_link) {
      source_link->SendIntroductionRejected(target);
    } else if (target_link) {
      target_link->SendIntroductionRejected(source);
    }
  };
  EstablishLink(source, base::BindOnce(std::move(introduce)));
}

void Node::IntroduceRemoteNodes(NodeLink& side_a, NodeLink& side_b) {
  const std::pair<NodeName, NodeName> names =
      std::minmax(side_a.remote_node_name(), side_b.remote_node_name());
  {
    // If two threads introduced the same two nodes at the same time, the introductions could reach
    // the nodes in different orders. Each node keeps only the first link that it gets, so the two
    // nodes would keep different links.
    base::AutoLock lock(lock_);
    if (!introductions_in_progress_.insert(names).second) return;
  }

  DriverMemory buffer = NodeLinkMemory::AllocateMemory(driver_);
  DriverMemory duplicate = buffer.is_valid() ? buffer.Clone() : DriverMemory();
  auto [transport_a, transport_b] =
      DriverTransport::CreatePair(side_a.transport(), side_b.transport());
  if (duplicate.is_valid() && transport_a.is_valid()) {
    side_a.AcceptIntroduction(side_b, LinkSide::kA, std::move(transport_a), std::move(duplicate));
    side_b.AcceptIntroduction(side_a, LinkSide::kB, std::move(transport_b), std::move(buffer));
  } else {
    side_a.SendIntroductionRejected(side_b.remote_node_name());
    side_b.SendIntroductionRejected(side_a.remote_node_name());
  }

  base::AutoLock lock(lock_);
  introductions_in_progress_.erase(names);
}

// ---- Relaying ----

void Node::RelayMessage(const NodeName& source, NodeMessage& request) {
  const auto params = request.params<msg::RelayRequest>();
  const LinkRef link = GetLink(params.destination);
  const std::span<const uint8_t> data = request.GetArrayBytes(params.data);
  // Drops a request that contains no complete message header. If this broker passed the request on,
  // the receiver would end its link to this broker.
  if (!link || data.size() < sizeof(NodeMessageHeader)) return;

  NodeMessage relayed(msg::RelayedMessage{});
  relayed.SetParams(
      msg::RelayedMessage{.source = source,
                          .data = relayed.AppendArray(data),
                          .driver_objects = relayed.AddDriverObjects(request.TakeDriverObjects())});
  link->Transmit(relayed);
}

bool Node::AcceptRelayedMessage(NodeMessage& message) {
  const auto params = message.params<msg::RelayedMessage>();
  const LinkRef link = GetLink(params.source);
  return !link || link->DispatchRelayedMessage(message.GetArrayBytes(params.data),
                                               message.TakeDriverObjects());
}

}  // namespace ipc_core
