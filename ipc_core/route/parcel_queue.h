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

// Takes the parcels of one sequence in any order and hands them out in theirs. It holds memory only
// for the parcels that it has, whatever their numbers, and destroys none before it is itself
// destroyed, since its user holds a lock. Not thread-safe.
class ParcelQueue {
 public:
  // How far beyond `base` a parcel's number or the final length may lie.
  static constexpr uint64_t kWindow = 1'000'000;

  enum class Outcome {
    kAccepted,
    // It contradicts what the queue has already been told.
    kRefused,
    kTooFarAhead,
  };

  explicit ParcelQueue(SequenceNumber base = 0) : base_(base) {}

  // The number of the next parcel to hand out.
  SequenceNumber base() const { return base_; }

  // The parcels that can be popped now, one after the other.
  size_t available_count() const { return available_.size(); }
  uint64_t available_bytes() const { return available_bytes_; }

  // The length of the sequence as far as it has come without a gap.
  SequenceNumber current_length() const { return base_ + available_.size(); }
  const std::optional<SequenceNumber>& final_length() const { return final_length_; }
  bool ExpectsMore() const { return final_length_ != current_length(); }
  bool IsFullyConsumed() const { return final_length_ == base_; }

  // Takes `parcel` in under its sequence number. Unless it is accepted the caller keeps it.
  [[nodiscard]] Outcome Push(std::unique_ptr<Parcel>& parcel);

  // Null if none is available. The size of a parcel's data must not change while it is here.
  Parcel* head() const { return available_.empty() ? nullptr : available_.front().get(); }
  std::unique_ptr<Parcel> Pop();

  // Counts the next parcel as pushed and popped. False if the queue holds any, or expects none.
  [[nodiscard]] bool TrySkipNext();

  // Accepted once, and only if no parcel lies beyond it.
  [[nodiscard]] Outcome SetFinalLength(SequenceNumber length);

  // Ends the sequence at its first gap, and returns the parcels beyond.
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
