#ifndef IPC_CORE_ROUTE_LINK_EDGE_H_
#define IPC_CORE_ROUTE_LINK_EDGE_H_

#include <optional>

#include "base/memory/ref_counted.h"
#include "ipc_core/route/router_link.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// Where a router is joined to one neighbour: the current link, and for a while the one that it
// replaces. That one retires when agreed numbers of parcels have crossed it both ways.
//
// Its user holds a lock, so it hands every link back instead of releasing it. The router has then
// finished with that link. Not thread-safe.
class LinkEdge {
 public:
  RouterLink* current_link() const { return current_link_.get(); }
  RouterLink* retiring_link() const { return retiring_ ? retiring_->link.get() : nullptr; }
  bool is_retiring() const { return retiring_.has_value(); }

  // Whether it is retiring and hasn't been told that length yet.
  bool awaits_length_to() const { return retiring_ && !retiring_->length_to; }
  bool awaits_length_from() const { return retiring_ && !retiring_->length_from; }
  bool awaits_both_lengths() const { return awaits_length_to() && awaits_length_from(); }
  void set_length_to(SequenceNumber length) { retiring_->length_to = length; }
  void set_length_from(SequenceNumber length) { retiring_->length_from = length; }

  // Nothing more comes over the retiring link.
  void set_retiring_link_lost() { retiring_->is_lost = true; }
  bool is_retiring_link_lost() const { return retiring_ && retiring_->is_lost; }

  // There is a current link and no other.
  bool is_settled() const { return current_link_ && !retiring_; }

  // There must be no current link. If retiring began without one, `link` is the one to retire.
  void SetCurrentLink(base::scoped_refptr<RouterLink> link);

  [[nodiscard]] base::scoped_refptr<RouterLink> TakeCurrentLink();
  // Ends the retiring as well.
  [[nodiscard]] base::scoped_refptr<RouterLink> TakeRetiringLink();

  // The current link begins to retire. No other may be doing so.
  void BeginRetiring(std::optional<SequenceNumber> length_to = std::nullopt,
                     std::optional<SequenceNumber> length_from = std::nullopt);

  // The link for the parcel with this number, or null if that must wait.
  RouterLink* LinkFor(SequenceNumber number) const;

  // Takes the retiring link if it has done its part, else gives null.
  [[nodiscard]] base::scoped_refptr<RouterLink> TryFinishRetiring(SequenceNumber length_sent,
                                                                  SequenceNumber length_received);

  // The router at the other end, if there is such a link and it is on this node.
  [[nodiscard]] base::scoped_refptr<Router> LocalPeerOfCurrent() const;
  [[nodiscard]] base::scoped_refptr<Router> LocalPeerOfRetiring() const;

 private:
  struct RetiringLink {
    // Null if the edge began to retire before it had a link.
    base::scoped_refptr<RouterLink> link;
    // Parcels numbered below this are sent over it; all of them, while it is unknown.
    std::optional<SequenceNumber> length_to;
    // Parcels numbered below this arrive over it.
    std::optional<SequenceNumber> length_from;
    bool is_lost = false;
  };

  base::scoped_refptr<RouterLink> current_link_;
  std::optional<RetiringLink> retiring_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_LINK_EDGE_H_
