#ifndef FERRY_CORE_IPC_CORE_DRIVER_INVITATION_H_
#define FERRY_CORE_IPC_CORE_DRIVER_INVITATION_H_

#include <array>
#include <string_view>

#include "ferry/core/ipc_core_driver/transport.h"

namespace ferry::core {

// An invitation of the C API: the pipes that a new connection begins with. Its slots are joined to
// the connection's initial portals from 1 on. Used by one thread at a time.
class Invitation : public DriverObject<Invitation, DriverObjectType::kInvitation> {
 public:
  // `flags` are those of the C API. Ones that don't suit this process's node end it. Null when the
  // connection fails at once.
  static base::scoped_refptr<Invitation> Accept(PlatformChannelEndpoint endpoint, uint32_t flags);

  FerryResult Attach(std::string_view name, FerryHandle* pipe);
  FerryResult Extract(std::string_view name, FerryHandle* pipe);

  // Empties the slots if it succeeds. `invitation` may be null, which is kInvalidArgument but tells
  // `error_handler` like every other failure.
  static FerryResult Send(Invitation* invitation, PlatformChannelEndpoint endpoint, uint32_t flags,
                          base::Process process, ProcessErrorHandler error_handler,
                          uintptr_t error_context);

 private:
  static constexpr size_t kSlotCount = 7;

  ~Invitation() override;

  ipc_core::Handle& SlotOf(std::string_view name);

  std::array<ipc_core::Handle, kSlotCount> slots_ = {};
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_INVITATION_H_
