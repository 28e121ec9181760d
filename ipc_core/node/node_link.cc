#include "ipc_core/node/node_link.h"

#include <utility>

#include "base/core/check.h"
#include "ipc_core/node/node_connector.h"
#include "ipc_core/node/remote_router_link.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/route/router.h"

namespace ipc_core {
namespace {

// `RetiredSublinks` stores the ids of removed sublinks as ranges. The ids of existing sublinks lie
// in the gaps between the ranges, and so do ids that were never used. A link allows one range for
// each existing sublink, and this many more for the gaps of unused ids.
constexpr size_t kMaxUnusedIdGaps = 10'000;

// Each `TellRouter` function passes one kind of message to the router for which the message has
// arrived.

bool TellRouter(Router& router, RemoteRouterLink& link, const msg::RouteClosed& params) {
  return router.ReceiveRouteClosed(link.GetLinkType(), params.sequence_length);
}

bool TellRouter(Router& router, RemoteRouterLink& link, const msg::RouteDisconnected&) {
  return router.ReceiveRouteDisconnected(link.GetLinkType(), &link);
}

bool TellRouter(Router& router, RemoteRouterLink& link, const msg::BypassPeer& params) {
  return router.ReceiveBypassRequest(link, params.bypass_target_node, params.bypass_target_sublink);
}

bool TellRouter(Router& router, RemoteRouterLink&, const msg::StopProxying& params) {
  return router.ReceiveStopProxying(params.inbound_sequence_length,
                                    params.outbound_sequence_length);
}

bool TellRouter(Router& router, RemoteRouterLink& link, const msg::ProxyStopping& params) {
  return router.ReceiveProxyStopping(link, params.inbound_sequence_length);
}

bool TellRouter(Router& router, RemoteRouterLink&, const msg::StopProxyingToLocalPeer& params) {
  return router.ReceiveStopProxyingToLocalPeer(params.outbound_sequence_length);
}

bool TellRouter(Router& router, RemoteRouterLink&, const msg::FlushRouter&) {
  router.Flush(FlushMode::kForceBypassAttempt);
  return true;
}

}  // namespace

// ---- Life ----

base::scoped_refptr<NodeLink> NodeLink::CreateInactive(
    base::scoped_refptr<Node> node, const Ends& ends,
    base::scoped_refptr<DriverTransport> transport, const DriverMemory& primary_buffer) {
  if (!transport->driver_object().is_valid() || !ends.remote_name.is_valid() ||
      ends.remote_name == ends.local_name) {
    return nullptr;
  }
  base::scoped_refptr<NodeLinkMemory> memory = NodeLinkMemory::Create(
      node, ends.side, ends.remote_capabilities, primary_buffer, ends.untrusted_peer_budget);
  if (!memory) return nullptr;
  return new NodeLink(std::move(node), ends, std::move(transport), std::move(memory));
}

base::scoped_refptr<NodeLink> NodeLink::CreateActive(base::scoped_refptr<Node> node,
                                                     const Ends& ends,
                                                     base::scoped_refptr<DriverTransport> transport,
                                                     const DriverMemory& primary_buffer) {
  base::scoped_refptr<NodeLink> link =
      CreateInactive(std::move(node), ends, std::move(transport), primary_buffer);
  if (link && link->BecomeActive()) link->transport_->ReplaceListener(link);
  return link;
}

NodeLink::NodeLink(base::scoped_refptr<Node> node, const Ends& ends,
                   base::scoped_refptr<DriverTransport> transport,
                   base::scoped_refptr<NodeLinkMemory> memory)
    : node_(std::move(node)),
      ends_(ends),
      transport_(std::move(transport)),
      memory_(std::move(memory)),
      is_listed_(!is_untrusted_peer()) {}

NodeLink::~NodeLink() { CHECK(state_ != State::kActive); }

void NodeLink::Activate() {
  if (BecomeActive() && transport_->Activate(this) != Result::kOk) Deactivate();
}

bool NodeLink::BecomeActive() {
  {
    base::AutoLock lock(lock_);
    if (state_ != State::kInactive) return false;
    state_ = State::kActive;
  }
  memory_->SetNodeLink(this);
  return true;
}

void NodeLink::OnTransportError() { Deactivate(); }

void NodeLink::Deactivate() { End(0); }

void NodeLink::End(uint32_t deactivation_flags) {
  const base::scoped_refptr<NodeLink> keep_alive(this);
  Holdings holdings;
  {
    base::AutoLock lock(lock_);
    if (state_.exchange(State::kDeactivated) == State::kDeactivated) return;
    std::swap(holdings, holdings_);
    retired_sublinks_ = {};
  }

  // The node forgets the link first. Otherwise, the routers and callbacks that are called below
  // could find the link again.
  is_listed_ = false;
  node_->DropConnection(*this);
  transport_->Deactivate(deactivation_flags);

  for (const auto& [id, sublink] : holdings.sublinks) {
    sublink.router->ReceiveLinkDisconnected(*sublink.router_link);
  }
  for (auto& [id, callback] : holdings.referrals) std::move(callback).Run(nullptr, 0);
  for (auto& [size, callbacks] : holdings.memory_requests) {
    for (auto& callback : callbacks) std::move(callback).Run(DriverMemory());
  }
  memory_->SetNodeLink(nullptr);
  memory_->CancelBufferWaits();
  assembler_.ShutDown();
}

// ---- Finding links by name ----

void NodeLink::Unlist() {
  is_listed_ = false;
  EndIfUnused();
}

void NodeLink::RemoveUser() {
  --num_users_;
  EndIfUnused();
}

void NodeLink::EndIfUnused() {
  // All routes of the link have ended, but the last messages may still wait until the other node
  // has room for them. So the transport stays open until everything has been sent.
  if (!IsListed() && num_users_ == 0) End(kDeactivateAfterSending);
}

bool NodeLink::MayBypassTo(const NodeName& target) const {
  return !is_untrusted_peer() || target == local_node_name();
}

bool NodeLink::CanBeBypassTargetFor(const NodeLink& inward) const {
  // The request to bypass the proxy goes over `inward`. If both links of the proxy lead to the same
  // node, that node looks for the proxy's outward sublink on `inward`, too. So the outward sublink
  // must really belong to `inward`.
  return this == &inward || (IsListed() && !inward.is_untrusted_peer() &&
                             remote_node_name() != inward.remote_node_name());
}

// ---- Routes ----

base::scoped_refptr<RemoteRouterLink> NodeLink::AddRemoteRouterLink(
    SublinkId sublink, FragmentRef state, LinkType type, LinkSide side,
    base::scoped_refptr<Router> router) {
  const base::scoped_refptr<RemoteRouterLink> link =
      RemoteRouterLink::Create(this, sublink, std::move(state), type, side);
  bool is_added = false;
  {
    base::AutoLock lock(lock_);
    is_added = state_ != State::kDeactivated && !holdings_.sublinks.contains(sublink) &&
               CountSublinkLocked(*router);
    if (is_added) holdings_.sublinks.emplace(sublink, Sublink{link, std::move(router)});
  }
  if (IsOverBudget()) Deactivate();
  if (!is_added) return nullptr;
  // An untrusted peer may already have sent parts of parcels for the id `sublink`. They were meant
  // for an earlier route that used this id, and are dropped.
  if (is_untrusted_peer()) assembler_.DropSubparcels(sublink);
  return link;
}

// Counts one more sublink of `router`. Returns false if an untrusted peer then has more routes than
// its budget allows.
bool NodeLink::CountSublinkLocked(const Router& router) {
  if (!is_untrusted_peer()) return true;
  ++holdings_.num_sublinks_by_router[&router];
  return ends_.untrusted_peer_budget->AllowsRoutes(holdings_.num_sublinks_by_router.size());
}

void NodeLink::UncountSublinkLocked(const Router& router) {
  if (is_untrusted_peer() && --holdings_.num_sublinks_by_router[&router] == 0) {
    holdings_.num_sublinks_by_router.erase(&router);
  }
}

void NodeLink::RemoveRemoteRouterLink(SublinkId sublink) {
  decltype(holdings_.sublinks)::node_type removed;
  decltype(holdings_.parked_parcels)::node_type parked;
  {
    base::AutoLock lock(lock_);
    if (state_ == State::kDeactivated) return;
    removed = holdings_.sublinks.extract(sublink);
    if (removed) UncountSublinkLocked(*removed.mapped().router);
    parked = holdings_.parked_parcels.extract(sublink);
    if (!is_untrusted_peer())
      retired_sublinks_.Add(sublink, holdings_.sublinks.size() + kMaxUnusedIdGaps);
  }
  assembler_.DropSubparcels(sublink);
}

std::optional<NodeLink::Sublink> NodeLink::GetSublink(SublinkId sublink) {
  base::AutoLock lock(lock_);
  const auto found = holdings_.sublinks.find(sublink);
  if (found == holdings_.sublinks.end()) return std::nullopt;
  return found->second;
}

base::scoped_refptr<Router> NodeLink::GetRouter(SublinkId sublink) {
  base::AutoLock lock(lock_);
  const auto found = holdings_.sublinks.find(sublink);
  return found != holdings_.sublinks.end() ? found->second.router : nullptr;
}

std::optional<UntrustedPeerCharge> NodeLink::Hold(size_t bytes, size_t descriptors) {
  if (!is_untrusted_peer()) return UntrustedPeerCharge();
  std::optional<UntrustedPeerCharge> charge = ends_.untrusted_peer_budget->Hold(bytes, descriptors);
  if (!charge) Deactivate();
  return charge;
}

// ---- Sending ----

bool NodeLink::Transmit(NodeMessage& message) {
  if (IsOverBudget()) Deactivate();
  if (state_ == State::kDeactivated) return false;

  if (!message.IsTransmittableOn(*transport_)) {
    // The receiver of a relayed message uses the sender's name to find the link to which the
    // message belongs. So only a listed link can send through the broker.
    const base::scoped_refptr<NodeLink> broker = IsListed() ? node_->GetBrokerLink() : nullptr;
    return broker && broker != this && broker->RelayThroughBroker(remote_node_name(), message);
  }
  message.SetSequenceNumber(next_outgoing_sequence_number_.fetch_add(1, std::memory_order_relaxed));
  return transport_->Transmit(message) == Result::kOk;
}

bool NodeLink::RelayThroughBroker(const NodeName& destination, NodeMessage& message) {
  NodeMessage request(msg::RelayRequest{});
  request.SetParams(
      msg::RelayRequest{.destination = destination,
                        .data = request.AppendArray(message.bytes()),
                        .driver_objects = request.AddDriverObjects(message.TakeDriverObjects())});
  return Transmit(request);
}

void NodeLink::ReferNewNode(DriverObject transport, uint32_t num_initial_portals,
                            ReferralCallback callback) {
  uint64_t id = 0;
  {
    base::AutoLock lock(lock_);
    id = next_referral_id_++;
    if (state_ != State::kDeactivated) holdings_.referrals.emplace(id, std::move(callback));
  }
  if (!callback) {
    NodeMessage message(msg::ReferNewNode{});
    message.SetParams(
        msg::ReferNewNode{id, num_initial_portals, message.AddDriverObject(std::move(transport))});
    if (Transmit(message)) return;
    callback = TakeReferral(id);
  }
  if (callback) std::move(callback).Run(nullptr, 0);
}

void NodeLink::RequestIntroduction(const NodeName& name) { Send(msg::IntroductionRequest{name}); }

void NodeLink::AcceptIntroduction(const NodeLink& other, LinkSide side, DriverObject transport,
                                  DriverMemory primary_buffer) {
  NodeMessage message(msg::Introduction{});
  message.SetParams(msg::Introduction{
      .remote_name = other.remote_node_name(),
      .link_side = side,
      .remote_node_type = other.remote_node_type(),
      .remote_protocol_version = other.ends_.remote_protocol_version,
      .transport = message.AddDriverObject(std::move(transport)),
      .buffer = message.AddDriverObject(primary_buffer.TakeDriverObject()),
      .remote_capabilities = message.AppendWordArray(other.ends_.remote_capabilities)});
  if (!Transmit(message)) SendIntroductionRejected(other.remote_node_name());
}

void NodeLink::SendIntroductionRejected(const NodeName& name) {
  Send(msg::IntroductionRejected{name});
}

bool NodeLink::ShareBlockBuffer(BufferId id, uint32_t block_size, DriverMemory memory) {
  NodeMessage message(msg::ShareBlockBuffer{});
  message.SetParams(
      msg::ShareBlockBuffer{id, block_size, message.AddDriverObject(memory.TakeDriverObject())});
  return Transmit(message);
}

void NodeLink::OfferBypassLink(const NodeName& current_peer_node, SublinkId current_peer_sublink,
                               SequenceNumber inbound_sequence_length, SublinkId new_sublink,
                               FragmentRef new_link_state) {
  Send(msg::OfferBypassLink{current_peer_node, current_peer_sublink, inbound_sequence_length,
                            new_sublink, std::move(new_link_state).Release()});
}

void NodeLink::RequestMemory(size_t size, base::OnceCallback<void(DriverMemory)> callback) {
  CHECK(size <= UINT32_MAX);
  const msg::RequestMemory request{static_cast<uint32_t>(size)};
  {
    base::AutoLock lock(lock_);
    if (state_ != State::kDeactivated) {
      holdings_.memory_requests[request.size].push_back(std::move(callback));
    }
  }
  if (callback) return std::move(callback).Run(DriverMemory());
  Send(request);
}

// ---- Receiving ----

bool NodeLink::DispatchMessage(NodeMessage& message) {
  // The driver may still deliver messages after the link has ended. They are ignored.
  if (state_ == State::kDeactivated) return true;
  if (MeetsRequirementsOf(message) && HandleMessage(message) && !IsOverBudget()) return true;
  // The link ends at once. The driver may already have read further messages, and these must not be
  // handled.
  Deactivate();
  return false;
}

bool NodeLink::DispatchRelayedMessage(std::span<const uint8_t> data,
                                      std::vector<DriverObject> objects) {
  if (data.size() < sizeof(NodeMessageHeader)) return false;
  const uint8_t id = data[offsetof(NodeMessageHeader, id)];
  if (id != msg::ShareBlockBuffer::kId && id != msg::DeliverParcelDriverObjects::kId) return true;

  // If the relayed message is malformed, this link ends, and not the link to the broker. The node
  // at the other end of this link has sent the message, and the broker has only passed it on.
  NodeMessage message;
  if (!message.ParseFromRelay(data, std::move(objects)) || !DispatchMessage(message)) Deactivate();
  return true;
}

bool NodeLink::MeetsRequirementsOf(const NodeMessage& message) const {
  uint8_t met = remote_node_type() == NodeType::kBroker ? kFromBroker : kFromNonBroker;
  if (node_->type() == NodeType::kBroker) met |= kToBroker;
  if (link_side() == LinkSide::kA) met |= kToSideA;
  if (!is_untrusted_peer()) met |= kNotFromUntrustedPeer;
  return (DescribeMessage(message.id())->link_requirements & ~met) == 0;
}

bool NodeLink::HandleMessage(NodeMessage& message) {
  switch (message.id()) {
    case msg::DeliverParcel::kId:
      return OnDeliverParcel(message);
    case msg::DeliverParcelDriverObjects::kId:
      return OnDeliverParcelDriverObjects(message);
    case msg::RouteClosed::kId:
      return HandleRouteMessage<msg::RouteClosed>(message);
    case msg::RouteDisconnected::kId:
      return HandleRouteMessage<msg::RouteDisconnected>(message);

    case msg::BypassPeer::kId:
      return MayBypassTo(message.params<msg::BypassPeer>().bypass_target_node) &&
             HandleRouteMessage<msg::BypassPeer>(message);
    case msg::OfferBypassLink::kId:
      return OnOfferBypassLink(message);
    case msg::BypassWithLink::kId:
      return OnBypassWithLink(message);
    case msg::StopProxying::kId:
      return HandleRouteMessage<msg::StopProxying>(message);
    case msg::ProxyStopping::kId:
      return HandleRouteMessage<msg::ProxyStopping>(message);
    case msg::StopProxyingToLocalPeer::kId:
      return HandleRouteMessage<msg::StopProxyingToLocalPeer>(message);
    case msg::FlushRouter::kId:
      return HandleRouteMessage<msg::FlushRouter>(message);

    case msg::ReferNewNode::kId:
      return OnReferNewNode(message);
    case msg::ReferralAccepted::kId:
      return OnReferralAccepted(message);
    case msg::ReferralRejected::kId:
      return OnReferralRejected(message);

    case msg::IntroductionRequest::kId:
      node_->HandleIntroductionRequest(*this,
                                       message.params<msg::IntroductionRequest>().target_name);
      return true;
    case msg::IndirectIntroductionRequest::kId: {
      const auto params = message.params<msg::IndirectIntroductionRequest>();
      node_->HandleIndirectIntroductionRequest(params.source_name, params.target_name);
      return true;
    }
    case msg::Introduction::kId:
      return OnIntroduction(message);
    case msg::IntroductionRejected::kId:
      node_->NotifyIntroductionFailed(*this,
                                      message.params<msg::IntroductionRejected>().target_name);
      return true;

    case msg::ShareBlockBuffer::kId:
      return OnShareBlockBuffer(message);
    case msg::RequestMemory::kId:
      return OnRequestMemory(message);
    case msg::GrantMemory::kId:
      return OnGrantMemory(message);

    case msg::RelayRequest::kId:
      // If a newer link has taken over the remote node's name, this link isn't listed any more. The
      // receiver would think that the message belongs to the newer link, so the message is dropped.
      if (IsListed()) node_->RelayMessage(remote_node_name(), message);
      return true;
    case msg::RelayedMessage::kId:
      return node_->AcceptRelayedMessage(message);

    default:
      // Only handshake messages are left, and the handshake is over.
      return false;
  }
}

template <typename Params>
bool NodeLink::HandleRouteMessage(NodeMessage& message) {
  const auto params = message.params<Params>();
  const std::optional<Sublink> sublink = GetSublink(params.sublink);
  return !sublink || TellRouter(*sublink->router, *sublink->router_link, params);
}

bool NodeLink::OnOfferBypassLink(NodeMessage& message) {
  const auto params = message.params<msg::OfferBypassLink>();
  const base::scoped_refptr<NodeLink> link_to_proxy = node_->GetLink(params.current_peer_node);
  const base::scoped_refptr<Router> router =
      link_to_proxy ? link_to_proxy->GetRouter(params.current_peer_sublink) : nullptr;
  return AcceptBypassLink(router.get(), params.new_sublink, params.new_link_state_fragment,
                          params.inbound_sequence_length);
}

bool NodeLink::OnBypassWithLink(NodeMessage& message) {
  const auto params = message.params<msg::BypassWithLink>();
  return AcceptBypassLink(GetRouter(params.sublink).get(), params.new_sublink,
                          params.new_link_state_fragment, params.inbound_sequence_length);
}

bool NodeLink::AcceptBypassLink(Router* router, SublinkId new_sublink,
                                const FragmentDescriptor& state_descriptor,
                                SequenceNumber inbound_sequence_length) {
  // The message contains a reference to the state of the new link. This reference belongs to this
  // node, which has to release it even if there is no router.
  FragmentRef state = memory_->AdoptRouterLinkState(state_descriptor);
  if (router) {
    return !state.is_null() &&
           router->ReceiveBypassLink(*this, new_sublink, std::move(state), inbound_sequence_length);
  }
  // There is no router here, but the remote router may already be using the new link. The remote
  // router must be told, and parcels that arrive over the new link must not be kept. A router
  // without an outward link does both when it is offered the new link: it disconnects that link.
  return base::MakeRefCounted<Router>()->ReceiveBypassLink(*this, new_sublink, {}, 0);
}

bool NodeLink::OnReferNewNode(NodeMessage& message) {
  const auto params = message.params<msg::ReferNewNode>();
  DriverObject transport = message.ExtractDriverObject(params.transport);
  return transport.is_valid() &&
         NodeConnector::AcceptReferral(this, params.referral_id, params.num_initial_portals,
                                       base::MakeRefCounted<DriverTransport>(std::move(transport)));
}

bool NodeLink::OnReferralAccepted(NodeMessage& message) {
  const auto params = message.params<msg::ReferralAccepted>();
  ReferralCallback callback = TakeReferral(params.referral_id);
  if (!callback) return false;
  const base::scoped_refptr<NodeLink> link = CreateInactive(
      node_,
      {.side = LinkSide::kA,
       .local_name = local_node_name(),
       .remote_name = params.referred_name,
       .remote_type = NodeType::kNonBroker,
       .remote_protocol_version = params.protocol_version,
       .remote_capabilities = message.GetFirstArrayWord(params.capabilities)},
      base::MakeRefCounted<DriverTransport>(message.ExtractDriverObject(params.transport)),
      DriverMemory(message.ExtractDriverObject(params.buffer)));
  std::move(callback).Run(link, link ? params.num_initial_portals : 0);
  if (link) link->Activate();
  return true;
}

bool NodeLink::OnReferralRejected(NodeMessage& message) {
  ReferralCallback callback = TakeReferral(message.params<msg::ReferralRejected>().referral_id);
  if (!callback) return false;
  std::move(callback).Run(nullptr, 0);
  return true;
}

NodeLink::ReferralCallback NodeLink::TakeReferral(uint64_t id) {
  base::AutoLock lock(lock_);
  auto referral = holdings_.referrals.extract(id);
  return referral ? std::move(referral.mapped()) : nullptr;
}

bool NodeLink::OnIntroduction(NodeMessage& message) {
  const auto params = message.params<msg::Introduction>();
  base::scoped_refptr<NodeLink> link = CreateInactive(
      node_,
      {.side = params.link_side,
       .local_name = local_node_name(),
       .remote_name = params.remote_name,
       .remote_type = params.remote_node_type,
       .remote_protocol_version = params.remote_protocol_version,
       .remote_capabilities = message.GetFirstArrayWord(params.remote_capabilities)},
      base::MakeRefCounted<DriverTransport>(message.ExtractDriverObject(params.transport)),
      DriverMemory(message.ExtractDriverObject(params.buffer)));
  if (!link) return false;
  node_->AcceptIntroduction(*this, std::move(link));
  return true;
}

bool NodeLink::OnShareBlockBuffer(NodeMessage& message) {
  const auto params = message.params<msg::ShareBlockBuffer>();
  return memory_->AddBlockBuffer(params.buffer_id, params.block_size,
                                 DriverMemory(message.ExtractDriverObject(params.buffer)));
}

bool NodeLink::OnRequestMemory(NodeMessage& message) {
  const uint32_t size = message.params<msg::RequestMemory>().size;
  if (size == 0) return false;
  NodeMessage grant(msg::GrantMemory{});
  grant.SetParams(msg::GrantMemory{
      size,
      grant.AddDriverObject(DriverMemory::Allocate(node_->driver(), size).TakeDriverObject())});
  if (!Transmit(grant)) Send(msg::GrantMemory{size});
  return true;
}

bool NodeLink::OnGrantMemory(NodeMessage& message) {
  const auto params = message.params<msg::GrantMemory>();
  base::OnceCallback<void(DriverMemory)> callback;
  {
    base::AutoLock lock(lock_);
    const auto found = holdings_.memory_requests.find(params.size);
    if (found == holdings_.memory_requests.end()) return false;
    callback = std::move(found->second.front());
    found->second.pop_front();
    if (found->second.empty()) holdings_.memory_requests.erase(found);
  }
  std::move(callback).Run(DriverMemory(message.ExtractDriverObject(params.buffer)));
  return true;
}

}  // namespace ipc_core
