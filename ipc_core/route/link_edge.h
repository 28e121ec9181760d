#ifndef IPC_CORE_ROUTE_LINK_EDGE_H_
#define IPC_CORE_ROUTE_LINK_EDGE_H_

#include <optional>

#include "base/memory/ref_counted.h"
#include "ipc_core/route/router_link.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// A router's links in one direction of the route, for example outward (see `route/router.h`).
// Usually there is only the current link. While a neighbour is being bypassed, the old link to this
// neighbour is the retiring link, and the current link replaces it. Each parcel belongs to one of
// the two links, depending on its number. When all parcels of the retiring link have crossed it in
// both directions, that link is dropped.
//
// A router uses its edges while it holds its lock, and must not destroy a link during that time. So
// an edge never destroys a link, but marks it as finished (`RouterLink::is_finished`) and returns
// it to the router. Not thread-safe.
class LinkEdge {
 public:
  RouterLink* current_link() const { return current_link_.get(); }
  RouterLink* retiring_link() const { return retiring_ ? retiring_->link.get() : nullptr; }
  bool is_retiring() const { return retiring_.has_value(); }

  // The retiring link still carries the parcels whose sequence numbers are below a limit, which is
  // called its length. There is one length for parcels to the neighbour (`to`), and one for parcels
  // from the neighbour (`from`). The `awaits` functions return true if a link is retiring and the
  // length isn't known yet.
  bool awaits_length_to() const { return retiring_ && !retiring_->length_to; }
  bool awaits_length_from() const { return retiring_ && !retiring_->length_from; }
  bool awaits_both_lengths() const { return awaits_length_to() && awaits_length_from(); }
  void set_length_to(SequenceNumber length) { retiring_->length_to = length; }
  void set_length_from(SequenceNumber length) { retiring_->length_from = length; }

  // Records that the retiring link is broken, and that no further parcel will come over it.
  void set_retiring_link_lost() { retiring_->is_lost = true; }
  bool is_retiring_link_lost() const { return retiring_ && retiring_->is_lost; }

  // Returns true if there is a current link, and none is retiring.
  bool is_settled() const { return current_link_ && !retiring_; }

  // Sets the current link. The edge must not have a current link yet. If `BeginRetiring` was called
  // while the edge had no link, `link` becomes the retiring link instead.
  void SetCurrentLink(base::scoped_refptr<RouterLink> link);

  [[nodiscard]] base::scoped_refptr<RouterLink> TakeCurrentLink();
  // Returns the retiring link, or null. Afterwards, the edge has no retiring link.
  [[nodiscard]] base::scoped_refptr<RouterLink> TakeRetiringLink();

  // Turns the current link into the retiring link. The edge must not have a retiring link yet.
  // `length_to` and `length_from` can also be set later.
  void BeginRetiring(std::optional<SequenceNumber> length_to = std::nullopt,
                     std::optional<SequenceNumber> length_from = std::nullopt);

  // Returns the link over which the parcel with this number has to be sent, or null if the parcel
  // must wait.
  RouterLink* LinkFor(SequenceNumber number) const;

  // If all parcels of the retiring link have crossed it, returns this link and removes it from the
  // edge. Otherwise returns null.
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
    // Parcels with numbers below this are sent over the retiring link. While there is no value, all
    // parcels are sent over the retiring link.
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
