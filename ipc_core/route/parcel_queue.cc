/*
 * Splits the sequence at the first missing number: parcels before it wait in `available_`, later
 * ones in `beyond_gap_`. When the missing one comes, its direct successors move to the deque.
 * Popping and skipping raise `base_`, from which the window is measured.
 */
#include "ipc_core/route/parcel_queue.h"

#include <utility>

namespace ipc_core {

ParcelQueue::Outcome ParcelQueue::Push(std::unique_ptr<Parcel>& parcel) {
  const SequenceNumber number = parcel->sequence_number();
  if (number < current_length() || (final_length_ && number >= *final_length_))
    return Outcome::kRefused;
  // `number` is at least `base_` here, so the subtraction can't wrap.
  if (number - base_ > kWindow) return Outcome::kTooFarAhead;

  if (number > current_length()) {
    // If the number is taken, `try_emplace` doesn't move from `parcel`, so the caller keeps it.
    const bool is_new = beyond_gap_.try_emplace(number, std::move(parcel)).second;
    return is_new ? Outcome::kAccepted : Outcome::kRefused;
  }
  Append(std::move(parcel));
  // With 10 and 12 present, adding 11 raises the length to 12, which lets 12 follow.
  while (!beyond_gap_.empty() && beyond_gap_.begin()->first == current_length())
    Append(std::move(beyond_gap_.extract(beyond_gap_.begin()).mapped()));
  return Outcome::kAccepted;
}

void ParcelQueue::Append(std::unique_ptr<Parcel> parcel) {
  available_bytes_ += parcel->data().size();
  available_.push_back(std::move(parcel));
}

std::unique_ptr<Parcel> ParcelQueue::Pop() {
  if (available_.empty()) return nullptr;
  ++base_;
  available_bytes_ -= available_.front()->data().size();
  return available_.pop_front();
}

bool ParcelQueue::TrySkipNext() {
  if (!available_.empty() || !beyond_gap_.empty() || !ExpectsMore()) return false;
  ++base_;
  return true;
}

ParcelQueue::Outcome ParcelQueue::SetFinalLength(SequenceNumber length) {
  if (final_length_ || length < current_length() ||
      (!beyond_gap_.empty() && length <= beyond_gap_.rbegin()->first)) {
    return Outcome::kRefused;
  }
  if (length - base_ > kWindow) return Outcome::kTooFarAhead;
  final_length_ = length;
  return Outcome::kAccepted;
}

std::vector<std::unique_ptr<Parcel>> ParcelQueue::TerminateAtCurrentLength() {
  // This may lower a final length that was set earlier.
  final_length_ = current_length();
  std::vector<std::unique_ptr<Parcel>> removed;
  for (auto& [number, parcel] : beyond_gap_) removed.push_back(std::move(parcel));
  beyond_gap_.clear();
  return removed;
}

}  // namespace ipc_core
