#ifndef IPC_CORE_OBJECTS_PARCEL_OBJECT_H_
#define IPC_CORE_OBJECTS_PARCEL_OBJECT_H_

#include <stddef.h>
#include <stdint.h>

#include <memory>
#include <utility>

#include "ipc_core/objects/api_object.h"
#include "ipc_core/objects/parcel.h"

namespace ipc_core {

// A parcel that has a handle: it was taken from a portal, or is in a box. May be used by only one
// thread at a time.
class ParcelObject final : public APIObject {
 public:
  static constexpr ObjectKind kKind = ObjectKind::kParcel;

  // `parcel` is null only while a node link sends the parcel or assembles it from its parts. The
  // application has no handle to the object during that time.
  explicit ParcelObject(std::unique_ptr<Parcel> parcel = nullptr)
      : APIObject(kKind), parcel_(std::move(parcel)) {}

  Parcel* parcel() const { return parcel_.get(); }
  void SetParcel(std::unique_ptr<Parcel> parcel) { parcel_ = std::move(parcel); }
  std::unique_ptr<Parcel> TakeParcel() { return std::move(parcel_); }

  // The functions of `IpcCoreApi` for a parcel's handle. The bytes can be read several times, but
  // each attached handle can be taken only once.
  Result Get(uint32_t flags, void* data, size_t* num_bytes, Handle* handles, size_t* num_handles,
             Handle* parcel);
  Result BeginGet(uint32_t flags, const void** data, size_t* num_bytes, Handle* handles,
                  size_t* num_handles, Transaction* transaction);
  Result EndGet(Transaction transaction, Handle* parcel);
  Result Reject(uint64_t context);

  Result Close() override { return Result::kOk; }

 private:
  ~ParcelObject() override = default;

  std::unique_ptr<Parcel> parcel_;
  bool in_two_phase_get_ = false;
};

}  // namespace ipc_core

#endif  // IPC_CORE_OBJECTS_PARCEL_OBJECT_H_
