/*
 * Turns a driver transport between two nodes into a `NodeLink` by means of a handshake.
 * `ConnectNode` checks the flags and picks a connector for the roles of the two nodes, while
 * `AcceptReferral` starts the broker's part of a referral. `Start` normally sends the first
 * message and activates the transport, `DispatchMessage` passes the reply to `OnHandshake`, and
 * `AcceptConnection` hands the new link to the node and joins the initial portals. `Fail` ends an
 * attempt that goes wrong once a connector exists. Both compete for `is_finished_`, so an attempt
 * has a single outcome and its callback runs at most once.
 */
#include "ipc_core/node/node_connector.h"

#include <utility>

#include "base/functional/bind.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/route/router.h"
#include "ipc_core/wire/node_message.h"

namespace ipc_core {
namespace {

using LinkRef = base::scoped_refptr<NodeLink>;

// Used by a broker that connects to a non-broker.
class BrokerSideConnector final : public NodeConnector {
 public:
  BrokerSideConnector(Request request, DriverMemory primary_buffer)
      : NodeConnector(std::move(request)), primary_buffer_(std::move(primary_buffer)) {}

 private:
  bool Connect() override {
    // The message must exist before its parameters are filled in, because `AddDriverObject` and
    // `AppendWordArray` put data into it and return the values by which the parameters refer to
    // that data. The other connectors build their messages in the same way.
    NodeMessage message(msg::BrokerHandshake{});
    // Sends a clone of the buffer, because `OnHandshake` still needs the original for this end of
    // the link.
    message.SetParams(msg::BrokerHandshake{
        .broker_name = own_name_,
        .assigned_name = assigned_name_,
        .num_initial_portals = num_initial_portals(),
        .primary_buffer = message.AddDriverObject(primary_buffer_.Clone().TakeDriverObject()),
        .capabilities = message.AppendWordArray(node().capabilities())});
    return transport().Transmit(message) == Result::kOk;
  }

  bool OnHandshake(NodeMessage& message) override {
    if (message.id() != msg::NonBrokerHandshake::kId) return false;
    const auto params = message.params<msg::NonBrokerHandshake>();
    // The broker takes side A here and `NonBrokerSideConnector` takes side B. The two ends must
    // not claim the same side, so change them only together.
    const LinkRef link =
        CreateActiveLink({.side = LinkSide::kA,
                          .local_name = own_name_,
                          .remote_name = assigned_name_,
                          .remote_type = NodeType::kNonBroker,
                          .remote_protocol_version = params.protocol_version,
                          .remote_capabilities = message.GetFirstArrayWord(params.capabilities)},
                         primary_buffer_);
    if (!link) return false;
    AcceptConnection({link, nullptr}, params.num_initial_portals);
    return true;
  }

  const NodeName own_name_ = node().GetAssignedName();
  // Generated once and kept, because the name that `Connect` sends must be the one under which
  // `OnHandshake` sets up the link.
  const NodeName assigned_name_ = node().GenerateRandomName();
  const DriverMemory primary_buffer_;
};

// Used by a non-broker that connects to its broker.
class NonBrokerSideConnector final : public NodeConnector {
 public:
  explicit NonBrokerSideConnector(Request request) : NodeConnector(std::move(request)) {}

 private:
  bool Connect() override {
    NodeMessage message(msg::NonBrokerHandshake{});
    message.SetParams(
        msg::NonBrokerHandshake{.num_initial_portals = num_initial_portals(),
                                .capabilities = message.AppendWordArray(node().capabilities())});
    return transport().Transmit(message) == Result::kOk;
  }

  bool OnHandshake(NodeMessage& message) override {
    if (message.id() != msg::BrokerHandshake::kId) return false;
    const auto params = message.params<msg::BrokerHandshake>();
    // Both names come from the broker's message. This node has no name of its own until
    // `AcceptConnection` passes the link to `Node::AddConnection`.
    const LinkRef link =
        CreateActiveLink({.side = LinkSide::kB,
                          .local_name = params.assigned_name,
                          .remote_name = params.broker_name,
                          .remote_type = NodeType::kBroker,
                          .remote_protocol_version = params.protocol_version,
                          .remote_capabilities = message.GetFirstArrayWord(params.capabilities)},
                         DriverMemory(message.ExtractDriverObject(params.primary_buffer)));
    if (!link) return false;
    // Comes before `AcceptConnection`, so the delegate is already set when the `on_done` callback
    // runs and the initial portals get their links.
    DelegateAllocationIfAsked(link);
    AcceptConnection({link, link}, params.num_initial_portals);
    return true;
  }
};

// Used by both of two brokers that connect to each other.
class BrokerPeerConnector final : public NodeConnector {
 public:
  BrokerPeerConnector(Request request, DriverMemory offered_buffer)
      : NodeConnector(std::move(request)), offered_buffer_(std::move(offered_buffer)) {}

 private:
  bool Connect() override {
    NodeMessage message(msg::BrokerPeerHandshake{});
    message.SetParams(msg::BrokerPeerHandshake{
        .broker_name = own_name_,
        .num_initial_portals = num_initial_portals(),
        .buffer = message.AddDriverObject(offered_buffer_.Clone().TakeDriverObject()),
        .capabilities = message.AppendWordArray(node().capabilities())});
    return transport().Transmit(message) == Result::kOk;
  }

  bool OnHandshake(NodeMessage& message) override {
    if (message.id() != msg::BrokerPeerHandshake::kId) return false;
    const auto params = message.params<msg::BrokerPeerHandshake>();
    const DriverMemory their_buffer(message.ExtractDriverObject(params.buffer));
    // Both brokers send the same kind of message, so they settle sides and buffer by comparing
    // names, without another round trip. The larger name gets side A, and its buffer is used. With
    // names 3 and 7, broker 7 finds 3 < 7, takes side A and uses the buffer it offered. Broker 3
    // finds that 7 < 3 is false, takes side B and uses the buffer it received, which is the same
    // one.
    const bool is_side_a = params.broker_name < own_name_;
    const LinkRef link =
        CreateActiveLink({.side = is_side_a ? LinkSide::kA : LinkSide::kB,
                          .local_name = own_name_,
                          .remote_name = params.broker_name,
                          .remote_type = NodeType::kBroker,
                          .remote_protocol_version = params.protocol_version,
                          .remote_capabilities = message.GetFirstArrayWord(params.capabilities)},
                         is_side_a ? offered_buffer_ : their_buffer);
    if (!link) return false;
    AcceptConnection({link, link}, params.num_initial_portals);
    return true;
  }

  // Read once, so that the name sent is also the name compared in `OnHandshake`. `GetAssignedName`
  // would return an invalid name if the node shut down in between, and the two brokers could then
  // disagree about their sides.
  const NodeName own_name_ = node().GetAssignedName();
  const DriverMemory offered_buffer_;
};

// Used by a non-broker that shares its broker with the node at the other end of the transport. The
// non-broker sends the transport to its broker, and gets a new transport to the other node in
// return.
class ReferringConnector final : public NodeConnector {
 public:
  explicit ReferringConnector(Request request) : NodeConnector(std::move(request)) {}

 private:
  // Leaves out the activation that `NodeConnector::Start` does. The transport is to be handed to
  // the broker, so this node must not begin to read from it.
  bool Start() override { return Connect(); }

  bool Connect() override {
    // The broker link may not exist yet. `ConnectNode` therefore returns `kOk` here before the
    // outcome is known, and a later failure is reported only through `on_done` and the initial
    // routers.
    node().WaitForBrokerLink(base::BindOnce(&ReferringConnector::Refer, this));
    return true;
  }

  void Refer(LinkRef broker) {
    if (!broker) return Fail();
    broker->ReferNewNode(transport().TakeDriverObject(), num_initial_portals(),
                         base::BindOnce(&ReferringConnector::OnReferred, this, broker));
  }

  // Receives the link to the other node, or null if the referral failed. The broker was bound to
  // the callback so that it can be recorded as the one that introduced the two nodes.
  void OnReferred(LinkRef broker, LinkRef link, uint32_t num_remote_portals) {
    if (!link) return Fail();
    AcceptConnection({std::move(link), std::move(broker)}, num_remote_portals);
  }

  bool OnHandshake(NodeMessage& message) override { return false; }
};

// Used by a non-broker that gets its broker from the node at the other end of the transport. That
// node sends its end of the transport to the broker, so the transport then connects this node with
// the broker.
class ReferredConnector final : public NodeConnector {
 public:
  explicit ReferredConnector(Request request) : NodeConnector(std::move(request)) {}

 private:
  bool Connect() override {
    NodeMessage message(msg::ReferredNodeHandshake{});
    message.SetParams(
        msg::ReferredNodeHandshake{.num_initial_portals = num_initial_portals(),
                                   .capabilities = message.AppendWordArray(node().capabilities())});
    return transport().Transmit(message) == Result::kOk;
  }

  bool OnHandshake(NodeMessage& message) override {
    if (message.id() != msg::ReferredNodeWelcome::kId) return false;
    const auto params = message.params<msg::ReferredNodeWelcome>();
    // Created inactive, because this node must first have its broker and its initial portals in
    // place. Until `Activate` is called below, no message from the referrer is handled. The
    // transport for this link is a new one from the message, as the original transport now leads
    // to the broker.
    const LinkRef referrer = NodeLink::CreateInactive(
        &node(),
        {.side = LinkSide::kB,
         .local_name = params.assigned_name,
         .remote_name = params.referrer_name,
         .remote_type = NodeType::kNonBroker,
         .remote_capabilities = message.GetFirstArrayWord(params.referrer_capabilities)},
        base::MakeRefCounted<DriverTransport>(
            message.ExtractDriverObject(params.referrer_transport)),
        DriverMemory(message.ExtractDriverObject(params.referrer_link_buffer)));
    if (!referrer) return false;
    // The link to the broker takes over the transport on which this handshake runs.
    const LinkRef broker = CreateActiveLink(
        {.side = LinkSide::kB,
         .local_name = params.assigned_name,
         .remote_name = params.broker_name,
         .remote_type = NodeType::kBroker,
         .remote_capabilities = message.GetFirstArrayWord(params.broker_capabilities)},
        DriverMemory(message.ExtractDriverObject(params.broker_link_buffer)));
    if (!broker) return false;

    DelegateAllocationIfAsked(broker);
    // The broker is added before the referrer, so that this node has its name and its broker when
    // the second link is added.
    node().AddConnection({broker, broker});
    // `AcceptConnection` finishes the set-up only of the link passed to it, which is the one to
    // the referrer, so the broker link needs its own call.
    broker->FinishSetUp();
    // The initial portals lead to the referrer and not to the broker, so `on_done` gets the
    // referrer's link as well.
    AcceptConnection({referrer, broker}, params.num_initial_portals);
    referrer->Activate();
    return true;
  }
};

// Used by a broker when one of its non-brokers refers a new node to it.
class ReferralConnector final : public NodeConnector {
 public:
  struct Referral {
    LinkRef referrer;
    // Chosen by the referrer and sent back in both `ReferralAccepted` and `ReferralRejected`, so
    // that the referrer can tell which referral is meant.
    uint64_t id;
    uint32_t num_initial_portals;
    // The primary buffer for the link between this broker and the referred node.
    DriverMemory broker_link_buffer;
    // The primary buffer for the link between the referrer and the referred node.
    DriverMemory referrer_link_buffer;
  };

  ReferralConnector(Request request, Referral referral)
      : NodeConnector(std::move(request)), referral_(std::move(referral)) {}

 private:
  // Sends nothing, because in this handshake the referred node speaks first. `Start` then just
  // activates the transport.
  bool Connect() override { return true; }

  bool OnHandshake(NodeMessage& message) override {
    if (message.id() != msg::ReferredNodeHandshake::kId) return false;
    const auto params = message.params<msg::ReferredNodeHandshake>();
    // Made before the link to the referred node, so that a failure can still return false and take
    // the normal way through `Fail`, which sends the rejection.
    auto [for_referrer, for_referred] =
        DriverTransport::CreatePair(referral_.referrer->transport(), transport());
    if (!for_referrer.is_valid()) return false;
    const LinkRef link =
        CreateActiveLink({.side = LinkSide::kA,
                          .local_name = node().GetAssignedName(),
                          .remote_name = node().GenerateRandomName(),
                          .remote_type = NodeType::kNonBroker,
                          .remote_capabilities = message.GetFirstArrayWord(params.capabilities)},
                         referral_.broker_link_buffer);
    if (!link) return false;

    // The broker has no portals of its own in a referral, so the count is 0. It only passes on the
    // counts of the other two nodes. If the referrer has 2 portals and the referred node 3, the
    // welcome says 2 and the answer to the referrer says 3.
    AcceptConnection({link, nullptr}, 0);
    // `AcceptConnection` has already set `is_finished_`, so `Fail` would do nothing from here on.
    // The link is ended and the referrer is told directly instead. The referrer gets its answer
    // only after the welcome was sent, so it isn't told of success if the welcome fails.
    if (!WelcomeReferredNode(*link, std::move(for_referred)) ||
        !AnswerReferrer(*link, params, std::move(for_referrer))) {
      link->Deactivate();
      OnFailed();
    }
    return true;
  }

  bool WelcomeReferredNode(NodeLink& link, DriverObject transport_to_referrer) {
    const NodeLink::Ends& referrer = referral_.referrer->ends();
    NodeMessage message(msg::ReferredNodeWelcome{});
    // The link to the referred node already exists, so its buffer can be given away here. The
    // referrer's buffer is cloned, because `AnswerReferrer` still has to send it to the other end.
    message.SetParams(msg::ReferredNodeWelcome{
        .assigned_name = link.remote_node_name(),
        .broker_name = link.local_node_name(),
        .referrer_name = referrer.remote_name,
        .referrer_protocol_version = referrer.remote_protocol_version,
        .num_initial_portals = referral_.num_initial_portals,
        .broker_link_buffer =
            message.AddDriverObject(referral_.broker_link_buffer.TakeDriverObject()),
        .referrer_transport = message.AddDriverObject(std::move(transport_to_referrer)),
        .referrer_link_buffer =
            message.AddDriverObject(referral_.referrer_link_buffer.Clone().TakeDriverObject()),
        .broker_capabilities = message.AppendWordArray(node().capabilities()),
        .referrer_capabilities = message.AppendWordArray(referrer.remote_capabilities)});
    return link.Transmit(message);
  }

  bool AnswerReferrer(const NodeLink& link, const msg::ReferredNodeHandshake& handshake,
                      DriverObject transport_to_referred) {
    NodeMessage message(msg::ReferralAccepted{});
    message.SetParams(msg::ReferralAccepted{
        .referral_id = referral_.id,
        .protocol_version = handshake.protocol_version,
        .num_initial_portals = handshake.num_initial_portals,
        .referred_name = link.remote_node_name(),
        .transport = message.AddDriverObject(std::move(transport_to_referred)),
        .buffer = message.AddDriverObject(referral_.referrer_link_buffer.TakeDriverObject()),
        .capabilities = message.AppendWordArray(link.ends().remote_capabilities)});
    return referral_.referrer->Transmit(message);
  }

  // Runs from `Fail`, and from `OnHandshake` when a message can't be sent after the connection was
  // accepted.
  void OnFailed() override { referral_.referrer->Send(msg::ReferralRejected{referral_.id}); }

  Referral referral_;
};

// A broker may have no role flag or `kConnectNodeToBroker`. A non-broker needs exactly one of the
// three. Comparing the masked value as a whole also refuses combinations, such as inheriting and
// sharing a broker at once.
bool AreValidFlags(NodeType type, uint32_t flags) {
  const uint32_t role =
      flags & (kConnectNodeToBroker | kConnectNodeInheritBroker | kConnectNodeShareBroker);
  if (role == kConnectNodeToBroker) return true;
  if (type == NodeType::kBroker) return role == 0;
  // With either of these roles, the link to the other node would have no `UntrustedPeerBudget`, so
  // an untrusted peer would count as trusted.
  return (role == kConnectNodeInheritBroker || role == kConnectNodeShareBroker) &&
         !(flags & kConnectNodeToUntrustedPeer);
}

// Returns null if a broker can't allocate a primary buffer.
base::scoped_refptr<NodeConnector> ChooseConnector(NodeConnector::Request request) {
  // Relies on `AreValidFlags` having passed. For a non-broker without the first two flags, only
  // `kConnectNodeInheritBroker` is left, so it isn't tested.
  const uint32_t flags = request.flags;
  if (request.node->type() == NodeType::kNonBroker) {
    if (flags & kConnectNodeToBroker) return new NonBrokerSideConnector(std::move(request));
    if (flags & kConnectNodeShareBroker) return new ReferringConnector(std::move(request));
    return new ReferredConnector(std::move(request));
  }
  // A broker needs the buffer up front because its first message carries it. Non-brokers receive
  // theirs during the handshake.
  DriverMemory buffer = NodeLinkMemory::AllocateMemory(request.node->driver());
  if (!buffer.is_valid()) return nullptr;
  if (flags & kConnectNodeToBroker) {
    return new BrokerPeerConnector(std::move(request), std::move(buffer));
  }
  return new BrokerSideConnector(std::move(request), std::move(buffer));
}

}  // namespace

// For `kInvalidArgument` and `kResourceExhausted` there is no connector yet, so `on_done` doesn't
// run and the initial routers hear nothing. For `kUnknown`, `Fail` has already informed both.
Result NodeConnector::ConnectNode(Request request) {
  if (!AreValidFlags(request.node->type(), request.flags)) return Result::kInvalidArgument;
  const base::scoped_refptr<NodeConnector> connector = ChooseConnector(std::move(request));
  if (!connector) return Result::kResourceExhausted;
  return connector->Start() ? Result::kOk : Result::kUnknown;
}

bool NodeConnector::AcceptReferral(LinkRef referrer, uint64_t referral_id,
                                   uint32_t num_initial_portals,
                                   base::scoped_refptr<DriverTransport> transport) {
  Node& node = referrer->node();
  ReferralConnector::Referral referral{referrer, referral_id, num_initial_portals,
                                       NodeLinkMemory::AllocateMemory(node.driver()),
                                       NodeLinkMemory::AllocateMemory(node.driver())};
  // A lack of memory ends only this referral. The referrer is told by message, and the request
  // counts as handled, hence the true.
  if (!referral.broker_link_buffer.is_valid() || !referral.referrer_link_buffer.is_valid()) {
    referrer->Send(msg::ReferralRejected{referral_id});
    return true;
  }
  const base::scoped_refptr<NodeConnector> connector = new ReferralConnector(
      {.node = &node, .transport = std::move(transport)}, std::move(referral));
  // If this returns false, `Fail` has already sent the rejection through `OnFailed`.
  return connector->Start();
}

NodeConnector::NodeConnector(Request request) : request_(std::move(request)) {}

NodeConnector::~NodeConnector() = default;

uint32_t NodeConnector::num_initial_portals() const {
  return static_cast<uint32_t>(request_.initial_routers.size());
}

bool NodeConnector::Start() {
  // The first message of the handshake must be sent before the transport is activated. Once the
  // transport is active, a message from the other node can create the new link, which may send
  // messages at once. These must not overtake the first message of the handshake.
  if (Connect() && transport().Activate(this) == Result::kOk) return true;
  Fail();
  return false;
}

// Accepts a single handshake message. A wrong message ID, a link that can't be created or a
// message after the attempt has finished gives false. In the last case `Fail` has no effect, so an
// accepted connection isn't undone.
bool NodeConnector::DispatchMessage(NodeMessage& message) {
  if (!is_finished_ && OnHandshake(message)) return true;
  Fail();
  return false;
}

void NodeConnector::OnTransportError() { Fail(); }

// Adds the budget for untrusted peers in one place, so the connectors needn't do it in their
// `Ends`. The referrer link in `ReferredConnector` isn't created here and gets no budget, which is
// why `AreValidFlags` refuses untrusted peers for that role.
LinkRef NodeConnector::CreateActiveLink(NodeLink::Ends ends, const DriverMemory& primary_buffer) {
  ends.untrusted_peer_budget = request_.untrusted_peer_budget;
  return NodeLink::CreateActive(request_.node, ends, request_.transport, primary_buffer);
}

// An untrusted broker isn't made the delegate even if the flag asks for it.
void NodeConnector::DelegateAllocationIfAsked(const LinkRef& broker) {
  if ((request_.flags & kConnectNodeToAllocationDelegate) && !broker->is_untrusted_peer()) {
    node().SetAllocationDelegate(broker);
  }
}

void NodeConnector::AcceptConnection(NodeConnection connection, uint32_t num_remote_portals) {
  // Kept separately because `connection` is moved into the node before the link is used for the
  // last time.
  const LinkRef link = connection.link;
  // If `Fail` came first, `on_done` has already received null and the routers were closed, so the
  // new link is of no use and must end.
  if (is_finished_.exchange(true)) return link->Deactivate();
  // The node learns of the link first, so that code run by `on_done` can already find it there.
  // `FinishSetUp` comes last, when the initial portals are joined.
  node().AddConnection(std::move(connection));
  if (request_.on_done) std::move(request_.on_done).Run(link);
  EstablishInitialPortals(link.get(), num_remote_portals);
  link->FinishSetUp();
}

// May be called more than once, for example by a transport error after a refused message. Only the
// first call has an effect, and none does after `AcceptConnection`.
void NodeConnector::Fail() {
  if (is_finished_.exchange(true)) return;
  // The callback or the deactivation may release the last other reference to this connector while
  // this method is still running.
  const base::scoped_refptr<NodeConnector> keep_alive(this);
  OnFailed();
  if (request_.on_done) std::move(request_.on_done).Run(nullptr);
  // With a count of 0, each router takes the closing branch, so the null link isn't used.
  EstablishInitialPortals(nullptr, 0);
  transport().Deactivate();
}

// Joins portals by position: both nodes use the index as the sublink ID, so portal 0 here meets
// portal 0 there without further messages. With 3 local and 2 remote portals, routers 0 and 1 get
// links and router 2 is closed. Surplus remote portals are left to the other node, which runs the
// same loop. `link` may be null only if `num_remote_portals` is 0.
void NodeConnector::EstablishInitialPortals(NodeLink* link, size_t num_remote_portals) {
  for (size_t i = 0; i < request_.initial_routers.size(); ++i) {
    const base::scoped_refptr<Router>& router = request_.initial_routers[i];
    if (i >= num_remote_portals) {
      router->ReceiveRouteClosed(LinkType::kCentral, 0);
    } else if (auto router_link = link->AddRemoteRouterLink(
                   SublinkId{i}, link->memory().GetInitialRouterLinkState(i), LinkType::kCentral,
                   link->link_side(), router)) {
      router->SetOutwardLink(std::move(router_link));
    } else {
      // The other node has a portal at this index, but the link gave no router link for it. The
      // route therefore counts as disconnected, not as closed by the other side.
      router->ReceiveRouteDisconnected(LinkType::kCentral);
    }
  }
}

}  // namespace ipc_core
