#ifndef IPC_CORE_ROUTE_PARCEL_QUEUE_H_
#define IPC_CORE_ROUTE_PARCEL_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "base/containers/circular_deque.h"
#include "ipc_core/objects/parcel.h"
#include "ipc_core/sequence_number.h"

namespace ipc_core {

// Puts the parcels of one sequence in order: they may be added in any order, and are taken out in
// the order of their numbers. The queue needs memory only for the parcels that it contains, however
// high their numbers are.
//
// The router uses the queue while it holds its lock, and must not destroy a parcel during that
// time. So the queue destroys parcels only in its own destructor. Not thread-safe.
class ParcelQueue {
 public:
  // A parcel's number and the final length may be at most this much higher than `base`. Anything
  // higher is refused with `kTooFarAhead`.
  static constexpr uint64_t kWindow = 1'000'000;

  enum class Outcome {
    kAccepted,
    // The parcel or length contradicts what is already in the queue. For example, the number is
    // already taken.
    kRefused,
    kTooFarAhead,
  };

  explicit ParcelQueue(SequenceNumber base = 0) : base_(base) {}

  // Returns the number of the parcel that `Pop` returns next.
  SequenceNumber base() const { return base_; }

  // Returns how many parcels `Pop` can return before it comes to a missing one.
  size_t available_count() const { return available_.size(); }
  // Returns the number of bytes in the parcels that `available_count` counts.
  uint64_t available_bytes() const { return available_bytes_; }

  // Returns the length of the sequence up to the first missing parcel.
  SequenceNumber current_length() const { return base_ + available_.size(); }
  const std::optional<SequenceNumber>& final_length() const { return final_length_; }
  bool ExpectsMore() const { return final_length_ != current_length(); }
  bool IsFullyConsumed() const { return final_length_ == base_; }

  // Adds `parcel` at the place that its sequence number determines. If the parcel isn't accepted,
  // it stays with the caller.
  [[nodiscard]] Outcome Push(std::unique_ptr<Parcel>& parcel);

  // Returns the next parcel, or null if it hasn't arrived. The size of its data must not change
  // while it is in the queue.
  Parcel* head() const { return available_.empty() ? nullptr : available_.front().get(); }
  std::unique_ptr<Parcel> Pop();

  // Skips the number of the next parcel, as if the parcel had been added and taken out. Returns
  // false and does nothing if the queue contains a parcel or the sequence has ended.
  [[nodiscard]] bool TrySkipNext();

  // Sets the length at which the sequence ends. This is accepted only once, and only if all parcels
  // in the queue have lower numbers.
  [[nodiscard]] Outcome SetFinalLength(SequenceNumber length);

  // Ends the sequence at the first missing parcel. Removes and returns the parcels after it.
  [[nodiscard]] std::vector<std::unique_ptr<Parcel>> TerminateAtCurrentLength();

 private:
  void Append(std::unique_ptr<Parcel> parcel);

  SequenceNumber base_;
  std::optional<SequenceNumber> final_length_;
  base::CircularDeque<std::unique_ptr<Parcel>> available_;
  uint64_t available_bytes_ = 0;
  std::map<SequenceNumber, std::unique_ptr<Parcel>> beyond_gap_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_PARCEL_QUEUE_H_
