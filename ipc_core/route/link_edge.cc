/*
 * Decides which of two links carries a parcel while one replaces the other. `BeginRetiring` moves
 * the current link aside, `SetCurrentLink` adds its successor, `LinkFor` divides the parcels by
 * number, and `TryFinishRetiring` hands the old link back once both lengths are reached. Links
 * that leave the edge pass through `Finish`, which marks them.
 */
#include "ipc_core/route/link_edge.h"

#include <utility>

#include "base/core/check.h"
#include "ipc_core/route/router.h"

namespace ipc_core {
namespace {

base::scoped_refptr<RouterLink> Finish(base::scoped_refptr<RouterLink> link) {
  if (link) link->set_finished();
  return link;
}

}  // namespace

void LinkEdge::SetCurrentLink(base::scoped_refptr<RouterLink> link) {
  // After `BeginRetiring` on an empty edge, the first link fills the retiring slot, and the next
  // one becomes current.
  CHECK(!current_link_);
  (retiring_ && !retiring_->link ? retiring_->link : current_link_) = std::move(link);
}

base::scoped_refptr<RouterLink> LinkEdge::TakeCurrentLink() {
  return Finish(std::move(current_link_));
}

base::scoped_refptr<RouterLink> LinkEdge::TakeRetiringLink() {
  if (!retiring_) return nullptr;
  base::scoped_refptr<RouterLink> link = std::move(retiring_->link);
  retiring_.reset();
  return Finish(std::move(link));
}

void LinkEdge::BeginRetiring(std::optional<SequenceNumber> length_to,
                             std::optional<SequenceNumber> length_from) {
  CHECK(!retiring_);
  retiring_ = RetiringLink{std::move(current_link_), length_to, length_from};
}

RouterLink* LinkEdge::LinkFor(SequenceNumber number) const {
  // With a length of 5, parcel 4 takes the retiring link and parcel 5 the current one.
  const bool use_retiring = retiring_ && (!retiring_->length_to || number < *retiring_->length_to);
  return use_retiring ? retiring_link() : current_link();
}

base::scoped_refptr<RouterLink> LinkEdge::TryFinishRetiring(SequenceNumber length_sent,
                                                            SequenceNumber length_received) {
  // With lengths of 5 to the neighbour and 3 from it, the link stays at 5 sent and 2 received, and
  // is returned at 5 and 3.
  if (!retiring_link() || awaits_length_to() || awaits_length_from() ||
      length_sent < *retiring_->length_to || length_received < *retiring_->length_from) {
    return nullptr;
  }
  return TakeRetiringLink();
}

base::scoped_refptr<Router> LinkEdge::LocalPeerOfCurrent() const {
  return current_link_ ? current_link_->GetLocalPeerRouter() : nullptr;
}

base::scoped_refptr<Router> LinkEdge::LocalPeerOfRetiring() const {
  return retiring_link() ? retiring_link()->GetLocalPeerRouter() : nullptr;
}

}  // namespace ipc_core
