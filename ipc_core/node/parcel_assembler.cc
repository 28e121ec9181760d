/*
 * Puts parcels back together that arrive in pieces, in any order and possibly on several threads.
 * Pieces wait in a map under their sublink and sequence number until the last one comes; the call
 * that adds it takes the entry out and returns the whole parcel. Other calls return an empty
 * outcome, or an invalid one if a piece contradicts those already known.
 */
#include "ipc_core/node/parcel_assembler.h"

#include <algorithm>
#include <vector>

#include "ipc_core/objects/box.h"
#include "ipc_core/objects/parcel.h"

namespace ipc_core {
namespace {

// Moves the objects of `boxes` into the gaps of `main` in order: a gap, a portal and a gap, with
// the objects x and y, become x, portal, y. The numbers are compared first, so on failure nothing
// has been moved.
bool FillEmptyAttachments(Parcel& main, Parcel& boxes) {
  const auto is_empty = [](const auto& object) { return !object; };
  if (std::ranges::count_if(main.objects(), is_empty) != std::ssize(boxes.objects())) return false;
  auto next = boxes.objects().begin();
  for (auto& object : main.objects()) {
    if (is_empty(object)) object = std::move(*next++);
  }
  return true;
}

std::vector<ParcelObject*> PlaceholdersOf(Parcel& parcel) {
  std::vector<ParcelObject*> placeholders;
  for (const auto& object : parcel.objects()) {
    Box* const box = ObjectAs<Box>(object.get());
    if (box && box->subparcel()) placeholders.push_back(box->subparcel());
  }
  return placeholders;
}

}  // namespace

ParcelAssembler::ParcelAssembler() = default;
ParcelAssembler::~ParcelAssembler() = default;

ParcelAssembler::Outcome ParcelAssembler::AddHalf(SublinkId sublink, Half half,
                                                  std::unique_ptr<Parcel> parcel) {
  Pieces pieces;
  {
    base::AutoLock lock(lock_);
    if (is_shut_down_) return {};
    const auto entry = halves_.try_emplace({sublink, parcel->sequence_number()}).first;
    // A second copy of the same half is invalid and does not replace the first.
    if (!entry->second.try_emplace(static_cast<size_t>(half), std::move(parcel)).second) {
      return {.is_valid = false};
    }
    if (entry->second.size() < 2) return {};
    // Once extracted, the pieces belong to this call alone, so the rest needs no lock.
    pieces = std::move(halves_.extract(entry).mapped());
  }
  std::unique_ptr<Parcel>& main = pieces[static_cast<size_t>(Half::kMain)];
  if (!FillEmptyAttachments(*main, *pieces[static_cast<size_t>(Half::kDriverObjects)])) {
    return {.is_valid = false};
  }
  return {.whole = std::move(main)};
}

ParcelAssembler::Outcome ParcelAssembler::AddSubparcel(SublinkId sublink,
                                                       std::unique_ptr<Parcel> parcel) {
  const size_t count = parcel->num_subparcels();
  const size_t index = parcel->subparcel_index();
  Pieces pieces;
  {
    base::AutoLock lock(lock_);
    if (is_shut_down_) return {};
    const auto entry = subparcels_.try_emplace({sublink, parcel->sequence_number()}).first;
    Pieces& known = entry->second;
    // All pieces must agree on their number, and no index may come twice.
    if ((!known.empty() && known.begin()->second->num_subparcels() != count) ||
        !known.try_emplace(index, std::move(parcel)).second) {
      return {.is_valid = false};
    }
    if (known.size() < count) return {};
    pieces = std::move(subparcels_.extract(entry).mapped());
  }
  const std::vector<ParcelObject*> placeholders = PlaceholdersOf(*pieces[0]);
  CHECK(placeholders.size() == count - 1);
  // Piece 0 is the main parcel, so pieces 1 and 2 fill placeholders 0 and 1.
  for (size_t i = 1; i < count; ++i) placeholders[i - 1]->SetParcel(std::move(pieces[i]));
  return {.whole = std::move(pieces[0])};
}

void ParcelAssembler::DropSubparcels(SublinkId sublink) {
  // Declared before the lock, so the parcels are destroyed only after it has been released.
  std::map<Key, Pieces> dropped;
  base::AutoLock lock(lock_);
  auto entry = subparcels_.lower_bound({sublink, 0});
  while (entry != subparcels_.end() && entry->first.first == sublink) {
    // The iterator moves on before its entry leaves the map, which would invalidate it.
    dropped.insert(subparcels_.extract(entry++));
  }
}

void ParcelAssembler::ShutDown() {
  std::map<Key, Pieces> halves;
  std::map<Key, Pieces> subparcels;
  base::AutoLock lock(lock_);
  // Set under the same lock as the swaps, so no piece can be stored afterwards.
  is_shut_down_ = true;
  halves.swap(halves_);
  subparcels.swap(subparcels_);
}

}  // namespace ipc_core
