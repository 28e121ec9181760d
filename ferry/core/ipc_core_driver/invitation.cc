/*
 * Connects this node to a node in another process and gives both sides message pipes under agreed
 * names. The sender calls `Attach` for each pipe, which leaves one end of a portal pair in a slot,
 * and then `Send`. The receiver calls `Accept`, which fills its slots before it connects, and
 * takes pipes out with `Extract`. Both go through `ConnectAndMerge`, where slot i meets initial
 * portal i + 1, so the slot's number is what ties a name here to the same name there.
 */
#include "ferry/core/ipc_core_driver/invitation.h"

#include <algorithm>
#include <vector>

#include "ferry/core/ipc_core_driver/node.h"

namespace ferry::core {
namespace {

using ipc_core::Result;

// If this node doesn't allocate shared memory itself, the flag makes the node at the other end do
// it.
uint32_t AllocationFlag() {
  return GetNodeConfiguration().allocates_shared_memory
             ? 0
             : ipc_core::kConnectNodeToAllocationDelegate;
}

EndpointType BrokerIf(bool condition) {
  return condition ? EndpointType::kBroker : EndpointType::kNonBroker;
}

// Returns the flags for `ConnectNode`, or std::nullopt if `flags` contradict each other.
std::optional<uint32_t> ConnectFlagsForSending(uint32_t flags) {
  const bool is_broker = GetNodeConfiguration().is_broker;
  const bool isolated = flags & kInvitationIsolated;
  const uint32_t untrusted_peer =
      flags & kInvitationUntrustedPeer ? ipc_core::kConnectNodeToUntrustedPeer : 0;
  CHECK(!(flags & kInvitationElevated));
  if (flags & kInvitationShareBroker) {
    // An isolated peer is a broker itself, and a broker has no other broker to share, so neither
    // goes with this flag.
    if (isolated || is_broker) return std::nullopt;
    return ipc_core::kConnectNodeShareBroker | AllocationFlag() | untrusted_peer;
  }
  // An isolated invitation connects two brokers, as the CHECK in `Accept` demands. Without flags,
  // a broker gets 0.
  if (is_broker) return (isolated ? ipc_core::kConnectNodeToBroker : 0) | untrusted_peer;
  CHECK(!isolated);
  return ipc_core::kConnectNodeToBroker | AllocationFlag() | untrusted_peer;
}

// Connects this node to the node at the other end of `transport`. Then merges each of `portals`
// with a portal of the new connection, so that the peers of `portals` are connected to the other
// node. Consumes `portals` if it succeeds.
Result ConnectAndMerge(base::scoped_refptr<Transport> transport, uint32_t flags,
                       std::span<ipc_core::Handle> portals) {
  // There is one portal more than `portals` needs, because the first is closed unused. For 2
  // portals, 3 are requested, and numbers 1 and 2 are merged.
  std::vector<ipc_core::Handle> initial(portals.size() + 1);
  const ipc_core::ConnectNodeOptions options = {.untrusted_peer_budget =
                                                    transport->untrusted_peer_budget()};
  const Result result =
      GetIpcCoreApi().ConnectNode(GetIpcCoreNode(), ToDriverHandle(std::move(transport)),
                                  initial.size(), flags, &options, initial.data());
  // `portals` is untouched here, so the handles still belong to the caller: `Send` leaves them in
  // the slots, and `Accept` closes them.
  if (result != Result::kOk) return result;
  CloseHandle(initial.front());
  for (size_t i = 0; i < portals.size(); ++i) {
    const ipc_core::Handle portal = std::exchange(portals[i], ipc_core::kInvalidHandle);
    if (GetIpcCoreApi().MergePortals(portal, initial[i + 1], 0, nullptr) == Result::kOk) continue;
    // A failed merge costs only this pipe. Both handles are still open, and closing them lets the
    // holder of the pipe's other end see that its peer is gone.
    CloseHandle(portal);
    CloseHandle(initial[i + 1]);
  }
  return Result::kOk;
}

}  // namespace

// Closes the ends that were attached but not sent, or accepted but not extracted.
Invitation::~Invitation() { std::ranges::for_each(slots_, &CloseHandle); }

ipc_core::Handle& Invitation::SlotOf(std::string_view name) {
  uint32_t number = 0;
  // The first 4 bytes of the name are the slot's number, in the machine's byte order. Names of
  // other lengths, and numbers from `kSlotCount` up, fall into slot 0, so a name of 5 bytes
  // collides with the number 0.
  if (name.size() == 4 || name.size() == 8) memcpy(&number, name.data(), sizeof(number));
  return slots_[number < kSlotCount ? number : 0];
}

FerryResult Invitation::Attach(std::string_view name, FerryHandle* pipe) {
  ipc_core::Handle& slot = SlotOf(name);
  if (slot) return FerryResult::kAlreadyExists;
  const PortalPair portals;
  slot = portals.first;
  *pipe = portals.second;
  return FerryResult::kOk;
}

FerryResult Invitation::Extract(std::string_view name, FerryHandle* pipe) {
  ipc_core::Handle& slot = SlotOf(name);
  if (!slot) return FerryResult::kNotFound;
  *pipe = std::exchange(slot, ipc_core::kInvalidHandle);
  return FerryResult::kOk;
}

FerryResult Invitation::Send(Invitation* invitation, PlatformChannelEndpoint endpoint,
                             uint32_t flags, base::Process process,
                             ProcessErrorHandler error_handler, uintptr_t error_context) {
  if (!endpoint.is_valid()) return FerryResult::kInvalidArgument;
  const bool is_broker = GetNodeConfiguration().is_broker;
  auto transport = base::MakeRefCounted<Transport>(
      std::move(endpoint),
      Transport::Settings{
          .source = BrokerIf(is_broker),
          .destination = BrokerIf(is_broker && (flags & kInvitationIsolated)),
          .remote_process = std::move(process),
          .error_handler = error_handler,
          .error_context = error_context,
          .trusted_by_peer = true,
          .untrusted_peer = flags & kInvitationUntrustedPeer
                                ? base::MakeRefCounted<ipc_core::UntrustedPeerBudget>()
                                : nullptr});
  const std::optional<uint32_t> connect_flags = ConnectFlagsForSending(flags);
  if (!invitation || !connect_flags) return FerryResult::kInvalidArgument;

  const std::span slots(invitation->slots_);
  // The filled slots must be the first ones, without a gap. If slots 0 and 2 are filled, `count`
  // is 2, but the first two slots include the empty slot 1, so the call fails.
  const size_t count = slots.size() - std::ranges::count(slots, ipc_core::kInvalidHandle);
  const std::span attached = slots.first(count);
  if (count == 0 || std::ranges::count(attached, ipc_core::kInvalidHandle) > 0)
    return FerryResult::kFailedPrecondition;
  return ToFerryResult(ConnectAndMerge(std::move(transport), *connect_flags, attached));
}

base::scoped_refptr<Invitation> Invitation::Accept(PlatformChannelEndpoint endpoint,
                                                   uint32_t flags) {
  const bool isolated = flags & kInvitationIsolated;
  const bool inherits_broker = flags & kInvitationShareBroker;
  // A broker accepts only isolated invitations, and any other node only invitations that aren't
  // isolated.
  CHECK(isolated == GetNodeConfiguration().is_broker && !(isolated && inherits_broker));
  if (!endpoint.is_valid()) return nullptr;
  auto transport = base::MakeRefCounted<Transport>(
      std::move(endpoint),
      Transport::Settings{.source = BrokerIf(isolated),
                          .destination = EndpointType::kBroker,
                          .peer_trusted = true,
                          .trusted_by_peer = (flags & kInvitationElevated) != 0,
                          .leak_on_shutdown = (flags & kInvitationLeakEndpoint) != 0});

  auto invitation = base::MakeRefCounted<Invitation>();
  std::array<ipc_core::Handle, kSlotCount> far_ends;
  // Nothing here tells which slots the sender filled, so each slot gets a pipe, and `Extract` also
  // succeeds for a number to which nothing was attached.
  for (size_t i = 0; i < kSlotCount; ++i) {
    const PortalPair portals;
    invitation->slots_[i] = portals.first;
    far_ends[i] = portals.second;
  }
  const uint32_t connect_flags =
      inherits_broker ? ipc_core::kConnectNodeInheritBroker : ipc_core::kConnectNodeToBroker;
  if (ConnectAndMerge(std::move(transport), connect_flags | AllocationFlag(), far_ends) ==
      Result::kOk) {
    return invitation;
  }
  // `ConnectAndMerge` has failed without consuming the far ends. The near ends are closed by the
  // destructor of `invitation`.
  std::ranges::for_each(far_ends, &CloseHandle);
  return nullptr;
}

}  // namespace ferry::core
