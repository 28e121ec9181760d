/*
 * Serves calls on a parcel's handle by checking arguments and state, then leaving the reading to
 * `Parcel`. A two-phase get starts in `BeginGet`, which exposes the bytes in place and sets
 * `in_two_phase_get_`, and ends in `EndGet`. Until then, `Get` and another `BeginGet` are refused.
 */
#include "ipc_core/objects/parcel_object.h"

#include "ipc_core/driver/driver_transport.h"
#include "ipc_core/node/node_link.h"

namespace ipc_core {

Result ParcelObject::Get(uint32_t flags, void* data, size_t* num_bytes, Handle* handles,
                         size_t* num_handles, Handle* parcel) {
  if (in_two_phase_get_) return Result::kAlreadyExists;
  if (Parcel::LacksBuffer(data, num_bytes) || Parcel::LacksBuffer(handles, num_handles))
    return Result::kInvalidArgument;
  const Result result = parcel_->Read(flags & kGetPartial, data, num_bytes, handles, num_handles);
  if (result == Result::kOk && parcel) *parcel = ReleaseAsHandle(this);
  return result;
}

Result ParcelObject::BeginGet(uint32_t flags, const void** data, size_t* num_bytes, Handle* handles,
                              size_t* num_handles, Transaction* transaction) {
  if ((flags & kBeginGetOverlapped) || Parcel::LacksBuffer(handles, num_handles))
    return Result::kInvalidArgument;
  if (in_two_phase_get_) return Result::kAlreadyExists;
  const Result result =
      parcel_->ReadInPlace(flags & kBeginGetPartial, data, num_bytes, handles, num_handles);
  // A failed call leaves the flag unset, so the caller can try again with a larger handle buffer
  // and needs no `EndGet`.
  if (result != Result::kOk) return result;
  *transaction = parcel_->transaction();
  in_two_phase_get_ = true;
  return Result::kOk;
}

Result ParcelObject::EndGet(Transaction transaction, Handle* parcel) {
  // A wrong transaction leaves the get open, so the right one can still end it.
  if (!in_two_phase_get_ || transaction != parcel_->transaction()) return Result::kInvalidArgument;
  in_two_phase_get_ = false;
  if (parcel) *parcel = ReleaseAsHandle(this);
  return Result::kOk;
}

Result ParcelObject::Reject(uint64_t context) {
  const NodeLink* source = parcel_->remote_source();
  // A parcel made on this node has no link whose transport could be reported.
  if (!source) return Result::kFailedPrecondition;
  const DriverObject& transport = source->transport().driver_object();
  if (!transport.is_valid()) return Result::kFailedPrecondition;
  transport.driver()->ReportBadTransportActivity(transport.handle(), context, 0, nullptr);
  return Result::kOk;
}

}  // namespace ipc_core
