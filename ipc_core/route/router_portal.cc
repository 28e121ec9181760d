// The functions of `IpcCoreApi` that the application calls on a portal.

#include <algorithm>
#include <vector>

#include "ipc_core/objects/parcel_object.h"
#include "ipc_core/route/router.h"

namespace ipc_core {
namespace {

// Sorts a copy, so that equal handles become neighbours: {7, 3, 7} turns into {3, 7, 7}. The
// caller's span keeps its order, in which `CollectAttachments` then fills the parcel's objects.
bool HasDuplicates(std::span<const Handle> handles) {
  if (handles.size() < 2) return false;
  std::vector<Handle> sorted(handles.begin(), handles.end());
  std::ranges::sort(sorted);
  return std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end();
}

// If `handle` isn't null, sets it to a new handle to `parcel`. Otherwise destroys the parcel.
void HandOver(std::unique_ptr<Parcel> parcel, Handle* handle) {
  if (handle)
    *handle = APIObject::ReleaseAsHandle(base::MakeRefCounted<ParcelObject>(std::move(parcel)));
}

}  // namespace

Result Router::Close() {
  CloseRoute();
  return Result::kOk;
}

bool Router::CanSendFrom(Router& sender) {
  // A portal can't travel over its own route, so neither the sender itself nor the router at the
  // other end of its local link may be attached.
  if (&sender == this || OutwardPeer() == &sender) return false;
  base::AutoLock hold(lock_);
  // An unfinished get has lent out parcel memory, and `EndGet` looks for its transaction in this
  // router. So the portal has to stay until all its gets have ended.
  return !get_in_place_ && pending_gets_.empty();
}

PortalStatus Router::QueryStatus() {
  base::AutoLock hold(lock_);
  return StatusLocked();
}

Result Router::Put(std::span<const uint8_t> data, std::span<const Handle> handles) {
  Parcel::Objects objects;
  // Runs before the allocation, so bad handles give `kInvalidArgument` even if the peer is closed.
  if (!CollectAttachments(handles, objects)) return Result::kInvalidArgument;
  std::unique_ptr<Parcel> parcel = AllocateOutboundParcel(data.size(), /*allow_partial=*/false);
  if (!parcel) return Result::kNotFound;
  std::ranges::copy(data, parcel->data().begin());
  parcel->CommitData(data.size());
  return SendWithAttachments(std::move(parcel), std::move(objects), handles);
}

// `num_bytes` is both input and output. With `kBeginPutAllowPartial` the parcel may have less room
// than requested, so the caller must go by the value written back. `data` points into the parcel,
// which stays at the same address when its `unique_ptr` moves into `pending_puts_`.
Result Router::BeginPut(uint32_t flags, void** data, size_t* num_bytes, Transaction* transaction) {
  std::unique_ptr<Parcel> parcel =
      AllocateOutboundParcel(num_bytes ? *num_bytes : 0, flags & kBeginPutAllowPartial);
  if (!parcel) return Result::kNotFound;
  if (data) *data = parcel->data().data();
  if (num_bytes) *num_bytes = parcel->data().size();
  *transaction = parcel->transaction();

  base::AutoLock hold(lock_);
  pending_puts_.emplace(*transaction, std::move(parcel));
  return Result::kOk;
}

Result Router::EndPut(Transaction transaction, size_t num_bytes_produced,
                      std::span<const Handle> handles, uint32_t flags) {
  const bool abort = flags & kEndPutAbort;
  Parcel::Objects objects;
  // Done before `lock_` is taken, because `CanSendFrom` locks the attached router. An abort
  // ignores `handles`.
  if (!abort && !CollectAttachments(handles, objects)) return Result::kInvalidArgument;

  std::unique_ptr<Parcel> parcel;
  {
    base::AutoLock hold(lock_);
    const auto pending = pending_puts_.find(transaction);
    if (pending == pending_puts_.end()) return Result::kInvalidArgument;
    // The size is still the full room that `BeginPut` reported: with 64 bytes, 64 is accepted and
    // 65 is refused. After a refusal the transaction stays pending, so the caller can end it again
    // with correct arguments.
    if (!abort && num_bytes_produced > pending->second->data().size())
      return Result::kInvalidArgument;
    // Removing the entry under the lock lets only one of two racing `EndPut` calls have the
    // parcel. From here on the transaction is over, even if sending fails.
    parcel = std::move(pending_puts_.extract(pending).mapped());
  }
  if (abort) return Result::kOk;
  parcel->CommitData(num_bytes_produced);
  return SendWithAttachments(std::move(parcel), std::move(objects), handles);
}

bool Router::CollectAttachments(std::span<const Handle> handles, Parcel::Objects& objects) {
  // A repeated handle would attach one object twice, and `SendWithAttachments` would later take
  // the same handle twice.
  if (HasDuplicates(handles)) return false;
  objects.reserve(handles.size());
  for (const Handle handle : handles) {
    APIObject* object = FromHandle(handle);
    // On failure `objects` may be partly filled. The callers drop it, and the handles still belong
    // to the application.
    if (!object || !object->CanSendFrom(*this)) return false;
    objects.emplace_back(object);
  }
  return true;
}

// Returns a new parcel with room for `num_bytes`, or null if the peer is closed.
std::unique_ptr<Parcel> Router::AllocateOutboundParcel(size_t num_bytes, bool allow_partial) {
  LinkRef link;
  {
    base::AutoLock hold(lock_);
    if (status_flags_ & kPortalStatusPeerClosed) return nullptr;
    // The reference keeps the link alive after the lock is released. The peer may close in the
    // meantime, so sending can still fail after this check.
    link = outward_edge_.current_link();
  }
  auto parcel = std::make_unique<Parcel>();
  if (link) {
    link->AllocateParcelStorage(num_bytes, allow_partial, *parcel);
  } else {
    parcel->AllocateData(num_bytes, allow_partial, nullptr);
  }
  return parcel;
}

// Attaches `objects` to the parcel and sends it. `objects` are the objects that `handles` identify.
// Consumes the handles only if the parcel is sent.
Result Router::SendWithAttachments(std::unique_ptr<Parcel> parcel, Parcel::Objects objects,
                                   std::span<const Handle> handles) {
  parcel->SetObjects(std::move(objects));
  // On failure `parcel` must still be set, because the objects are taken out of it below.
  if (!SubmitOutboundParcel(parcel)) {
    // The caller keeps its handles, so the objects mustn't be closed together with the parcel.
    parcel->SetObjects({});
    return Result::kNotFound;
  }
  for (const Handle handle : handles) TakeFromHandle(handle);
  return Result::kOk;
}

Result Router::Get(uint32_t flags, void* data, size_t* num_bytes, Handle* handles,
                   size_t* num_handles, Handle* parcel) {
  // Declared before the lock, and so destroyed after its release. Events that `PopForGetLocked`
  // collects are thus not handled under `lock_`.
  PendingTrapEvents events;
  std::unique_ptr<Parcel> taken;
  {
    base::AutoLock hold(lock_);
    Parcel* head = inbound_parcels_.head();
    // An empty queue means `kNotFound` if no parcel can follow, and `kUnavailable` if one still
    // may.
    if (!head) return inbound_parcels_.IsFullyConsumed() ? Result::kNotFound : Result::kUnavailable;
    if (Parcel::LacksBuffer(data, num_bytes) || Parcel::LacksBuffer(handles, num_handles))
      return Result::kInvalidArgument;
    // The head is lent out by `BeginGet`, and popping it would pull the memory away from its
    // reader. Overlapped gets don't matter here, because their parcels have already left the
    // queue.
    if (get_in_place_) return Result::kAlreadyExists;
    const Result result = head->Read(flags & kGetPartial, data, num_bytes, handles, num_handles);
    // The parcel stays at the head, so the caller can retry, for example with larger buffers.
    if (result != Result::kOk) return result;
    taken = PopForGetLocked(events);
  }
  // Outside the lock, because without a `parcel` pointer this destroys the parcel and what is
  // still attached to it.
  HandOver(std::move(taken), parcel);
  return Result::kOk;
}

Result Router::BeginGet(uint32_t flags, const void** data, size_t* num_bytes, Handle* handles,
                        size_t* num_handles, Transaction* transaction) {
  const bool overlapped = flags & kBeginGetOverlapped;
  PendingTrapEvents events;
  base::AutoLock hold(lock_);
  if (!IsPortalLocked() || Parcel::LacksBuffer(handles, num_handles))
    return Result::kInvalidArgument;
  // Overlapped gets may run side by side, but a plain get tolerates no other: a plain one after an
  // overlapped one fails, and so does either kind after a plain one.
  if (get_in_place_ || (!overlapped && !pending_gets_.empty())) return Result::kAlreadyExists;
  Parcel* head = inbound_parcels_.head();
  if (!head) return Result::kUnavailable;

  const Result result =
      head->ReadInPlace(flags & kBeginGetPartial, data, num_bytes, handles, num_handles);
  if (result != Result::kOk) return result;
  *transaction = head->transaction();
  // An overlapped get removes the parcel at once and parks it in `pending_gets_`, so the next get
  // sees the following parcel. A plain get leaves it at the head and only sets the flag.
  if (overlapped) {
    pending_gets_.emplace(*transaction, PopForGetLocked(events));
  } else {
    get_in_place_ = true;
  }
  return Result::kOk;
}

Result Router::EndGet(Transaction transaction, uint32_t flags, Handle* parcel) {
  const bool abort = flags & kEndGetAbort;
  PendingTrapEvents events;
  std::unique_ptr<Parcel> taken;
  {
    base::AutoLock hold(lock_);
    if (get_in_place_ && transaction == inbound_parcels_.head()->transaction()) {
      get_in_place_ = false;
      // An aborted plain get leaves the parcel at the head for the next get. An aborted overlapped
      // get can't do so, as its parcel has left the queue: it is destroyed in `HandOver`.
      if (!abort) taken = PopForGetLocked(events);
    } else if (auto pending = pending_gets_.extract(transaction)) {
      taken = std::move(pending.mapped());
    } else {
      return Result::kInvalidArgument;
    }
  }
  HandOver(std::move(taken), abort ? nullptr : parcel);
  return Result::kOk;
}

// The caller must hold `lock_` and have seen a parcel at the head. The status is updated under the
// same lock, so no thread sees the shorter queue with the old status.
std::unique_ptr<Parcel> Router::PopForGetLocked(PendingTrapEvents& events) {
  std::unique_ptr<Parcel> parcel = inbound_parcels_.Pop();
  UpdateStatusLocked(events);
  return parcel;
}

Result Router::AddTrap(const TrapConditions& conditions, TrapEventHandler handler, uint64_t context,
                       uint32_t* satisfied_flags, PortalStatus* status) {
  base::AutoLock hold(lock_);
  // Checking and adding happen under one lock, so the status can't change unnoticed in between.
  // The two outputs are written only if a condition already holds.
  const uint32_t satisfied = traps_.Add(conditions, handler, context, StatusLocked());
  if (!satisfied) return Result::kOk;
  if (satisfied_flags) *satisfied_flags = satisfied;
  if (status) *status = StatusLocked();
  return Result::kFailedPrecondition;
}

Result Router::TakeTrapBack(TrapEventHandler handler, uint64_t context) {
  base::AutoLock hold(lock_);
  return traps_.Remove(handler, context) ? Result::kOk : Result::kNotFound;
}

}  // namespace ipc_core
