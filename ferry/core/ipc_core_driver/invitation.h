#ifndef FERRY_CORE_IPC_CORE_DRIVER_INVITATION_H_
#define FERRY_CORE_IPC_CORE_DRIVER_INVITATION_H_

#include <array>
#include <string_view>

#include "ferry/core/ipc_core_driver/transport.h"

namespace ferry::core {

// An invitation of the C API, which contains the message pipes that a new connection begins with.
// The pipe in slot 0 uses portal 1 of the connection, the pipe in slot 1 uses portal 2, and so on.
// May only be used by one thread at a time.
class Invitation : public DriverObject<Invitation, DriverObjectType::kInvitation> {
 public:
  // `flags` are the invitation flags of ferry/api/types.h. Ends the process if they don't fit this
  // process: a broker must set kInvitationIsolated, and all others must not. Returns null if the
  // connection fails at once.
  static base::scoped_refptr<Invitation> Accept(PlatformChannelEndpoint endpoint, uint32_t flags);

  FerryResult Attach(std::string_view name, FerryHandle* pipe);
  FerryResult Extract(std::string_view name, FerryHandle* pipe);

  // Sends the invitation, and empties its slots. Returns kInvalidArgument if `invitation` is null
  // or `endpoint` is invalid. `error_handler` is called when the connection has ended. It is also
  // called if this function fails, unless `endpoint` is invalid.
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
