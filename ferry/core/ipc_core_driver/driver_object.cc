/*
 * Moves a reference to a driver object into a new box, and finds the object in a box again.
 */
#include "ferry/core/ipc_core_driver/driver_object.h"

#include "ferry/core/ipc_core_driver/node.h"

namespace ferry::core {

DriverObjectBase* DriverObjectBase::FromBox(ipc_core::Handle box) {
  ipc_core::BoxContents contents;
  // Peeking leaves the driver handle in the box, which keeps owning the reference; the caller only
  // borrows the pointer.
  if (GetIpcCoreApi().Unbox(box, ipc_core::kUnboxPeek, nullptr, &contents) !=
          ipc_core::Result::kOk ||
      contents.type != ipc_core::BoxType::kDriverObject) {
    return nullptr;
  }
  return FromHandle(contents.object);
}

ipc_core::Handle Box(base::scoped_refptr<DriverObjectBase> object) {
  if (!object) return ipc_core::kInvalidHandle;
  const ipc_core::BoxContents contents = {.object = ToDriverHandle(std::move(object))};
  ipc_core::Handle box;
  CHECK(GetIpcCoreApi().Box(GetIpcCoreNode(), &contents, 0, nullptr, &box) ==
        ipc_core::Result::kOk);
  return box;
}

}  // namespace ferry::core
