#ifndef IPC_CORE_ROUTE_LINK_EDGE_H_
#define IPC_CORE_ROUTE_LINK_EDGE_H_

#include <optional>

#include "base/memory/ref_counted.h"
#include "ipc_core/route/router_link.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// The connection of a router to one neighbour. It has a current link. While the route is being
// shortened, it also has a retiring link, which the current one replaces. The retiring link is
// dropped when the agreed numbers of parcels have crossed it in both directions.
//
// A router uses its edges under its lock, and must not destroy a link there. So an edge never
// releases a link, but returns it to the router. The link is then marked as finished
// (`RouterLink::is_finished`). Not thread-safe.
class LinkEdge {
 public:
  RouterLink* current_link() const { return current_link_.get(); }
  RouterLink* retiring_link() const { return retiring_ ? retiring_->link.get() : nullptr; }
  bool is_retiring() const { return retiring_.has_value(); }

  // These functions return true if a link is retiring, and it isn't known yet how many parcels have
  // to cross it toward the neighbour (`to`) or from the neighbour (`from`).
  bool awaits_length_to() const { return retiring_ && !retiring_->length_to; }
  bool awaits_length_from() const { return retiring_ && !retiring_->length_from; }
  bool awaits_both_lengths() const { return awaits_length_to() && awaits_length_from(); }
  void set_length_to(SequenceNumber length) { retiring_->length_to = length; }
  void set_length_from(SequenceNumber length) { retiring_->length_from = length; }

  // Notes that the retiring link is broken, and that no further parcel comes over it.
  void set_retiring_link_lost() { retiring_->is_lost = true; }
  bool is_retiring_link_lost() const { return retiring_ && retiring_->is_lost; }

  // Returns true if there is a current link, and none is retiring.
  bool is_settled() const { return current_link_ && !retiring_; }

  // Sets the current link. There must be none. If `BeginRetiring` was called while the edge had no
  // link, `link` becomes the retiring link instead.
  void SetCurrentLink(base::scoped_refptr<RouterLink> link);

  [[nodiscard]] base::scoped_refptr<RouterLink> TakeCurrentLink();
  // Returns the retiring link, or null. After that, nothing is retiring.
  [[nodiscard]] base::scoped_refptr<RouterLink> TakeRetiringLink();

  // Makes the current link the retiring one. No other link may be retiring. Lengths that aren't
  // known yet can be set later.
  void BeginRetiring(std::optional<SequenceNumber> length_to = std::nullopt,
                     std::optional<SequenceNumber> length_from = std::nullopt);

  // Returns the link over which the parcel with this number has to be sent, or null if the parcel
  // must wait.
  RouterLink* LinkFor(SequenceNumber number) const;

  // Returns the retiring link if all its parcels have crossed it, and ends the retiring. Otherwise
  // returns null.
  [[nodiscard]] base::scoped_refptr<RouterLink> TryFinishRetiring(SequenceNumber length_sent,
                                                                  SequenceNumber length_received);

  // These functions return the router at the other end of the current or the retiring link. They
  // return null if there is no such link, or if that router is on another node.
  [[nodiscard]] base::scoped_refptr<Router> LocalPeerOfCurrent() const;
  [[nodiscard]] base::scoped_refptr<Router> LocalPeerOfRetiring() const;

 private:
  struct RetiringLink {
    // Null if `BeginRetiring` was called while the edge had no link.
    base::scoped_refptr<RouterLink> link;
    // Parcels with numbers below this are sent over the retiring link. If there is no value yet,
    // all parcels are.
    std::optional<SequenceNumber> length_to;
    // Parcels with numbers below this arrive over the retiring link.
    std::optional<SequenceNumber> length_from;
    bool is_lost = false;
  };

  base::scoped_refptr<RouterLink> current_link_;
  std::optional<RetiringLink> retiring_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_LINK_EDGE_H_
