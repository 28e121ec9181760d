/*
 * Turns the entries of the function table into the functions of the C API. `Thunk` takes a pointer
 * to a member of `SystemThunks` and compares the entry's offset with the size that the table
 * states. An entry within that size is called directly; otherwise the slow path finds out whether
 * the table is missing or just too short. Calls read the table without a lock, so it must be in
 * place before other threads start.
 */
#ifndef FERRY_PUBLIC_C_SYSTEM_THUNKS_H_
#define FERRY_PUBLIC_C_SYSTEM_THUNKS_H_

#include <stdint.h>

#include "ferry/api/system_thunks.h"

// The functions of the Ferry C API: `FerryClose`, `FerryWriteMessage` and so on. `SystemThunks` in
// ferry/api/system_thunks.h explains their arguments and results.
//
// Each function calls the one with the same name in the table `g_system_thunks`: `FerryClose` calls
// `Close`, for example. A call before `ferry::core::Init` ends the process. A call returns
// kUnimplemented if the table is too short to contain the function.
namespace ferry {

// Sets the table of functions. Must be called once, before other threads use the API.
void SetSystemThunks(const SystemThunks& thunks);

// Ends the process unless `SetSystemThunks` has been called.
void CheckSystemThunksInitialized();

// The table of functions. Only `SetSystemThunks` writes to it.
extern constinit SystemThunks g_system_thunks;

// Declared but not defined, so a pointer to a member that isn't a function entry, such as
// `&SystemThunks::size`, doesn't compile.
template <auto entry>
struct Thunk;

// Deduces `Args` from the type of the entry. For `Close` that is just `FerryHandle`, so
// `FerryClose` gets the same signature and no second parameter list has to be kept in step.
template <typename... Args, FerryResult (*SystemThunks::*entry)(Args...)>
struct Thunk<entry> {
  static FerryResult Call(Args... args) {
    // Only a reference, because the next step needs the address of the entry inside the table. The
    // function pointer itself is read after the size check.
    const auto& function = g_system_thunks.*entry;
    const uintptr_t offset =
        reinterpret_cast<uintptr_t>(&function) - reinterpret_cast<uintptr_t>(&g_system_thunks);
    // One comparison covers both failures. With size 0 no offset passes, and with size 0x80 the
    // entry at offset 0x80 is the first that fails. A size that ended inside an entry would let
    // that entry pass, so it must end on a boundary between entries. There is no null check: an
    // entry below the size must be set before it's called.
    if (static_cast<uint32_t>(g_system_thunks.size) > offset) [[likely]]
      return function(args...);
    // Doesn't return if the size is 0. If it does return, the table exists but ends before this
    // entry.
    CheckSystemThunksInitialized();
    return FerryResult::kUnimplemented;
  }
};

// These names are references to static functions, so they are called like functions and add no
// pointer that could be changed. Each name must be paired with its own entry: a mix-up between two
// entries of the same type would still compile.
inline constexpr auto& FerryClose = Thunk<&SystemThunks::Close>::Call;
inline constexpr auto& FerryQueryHandleSignalsState =
    Thunk<&SystemThunks::QueryHandleSignalsState>::Call;
inline constexpr auto& FerryCreateMessagePipe = Thunk<&SystemThunks::CreateMessagePipe>::Call;
inline constexpr auto& FerryWriteMessage = Thunk<&SystemThunks::WriteMessage>::Call;
inline constexpr auto& FerryReadMessage = Thunk<&SystemThunks::ReadMessage>::Call;
inline constexpr auto& FerryFuseMessagePipes = Thunk<&SystemThunks::FuseMessagePipes>::Call;
inline constexpr auto& FerryCreateMessage = Thunk<&SystemThunks::CreateMessage>::Call;
inline constexpr auto& FerryDestroyMessage = Thunk<&SystemThunks::DestroyMessage>::Call;
inline constexpr auto& FerrySerializeMessage = Thunk<&SystemThunks::SerializeMessage>::Call;
inline constexpr auto& FerryAppendMessageData = Thunk<&SystemThunks::AppendMessageData>::Call;
inline constexpr auto& FerryGetMessageData = Thunk<&SystemThunks::GetMessageData>::Call;
inline constexpr auto& FerrySetMessageContext = Thunk<&SystemThunks::SetMessageContext>::Call;
inline constexpr auto& FerryGetMessageContext = Thunk<&SystemThunks::GetMessageContext>::Call;
inline constexpr auto& FerryNotifyBadMessage = Thunk<&SystemThunks::NotifyBadMessage>::Call;
inline constexpr auto& FerryCreateDataPipe = Thunk<&SystemThunks::CreateDataPipe>::Call;
inline constexpr auto& FerryWriteData = Thunk<&SystemThunks::WriteData>::Call;
inline constexpr auto& FerryBeginWriteData = Thunk<&SystemThunks::BeginWriteData>::Call;
inline constexpr auto& FerryEndWriteData = Thunk<&SystemThunks::EndWriteData>::Call;
inline constexpr auto& FerryReadData = Thunk<&SystemThunks::ReadData>::Call;
inline constexpr auto& FerryBeginReadData = Thunk<&SystemThunks::BeginReadData>::Call;
inline constexpr auto& FerryEndReadData = Thunk<&SystemThunks::EndReadData>::Call;
inline constexpr auto& FerryCreateSharedBuffer = Thunk<&SystemThunks::CreateSharedBuffer>::Call;
inline constexpr auto& FerryDuplicateBufferHandle =
    Thunk<&SystemThunks::DuplicateBufferHandle>::Call;
inline constexpr auto& FerryMapBuffer = Thunk<&SystemThunks::MapBuffer>::Call;
inline constexpr auto& FerryUnmapBuffer = Thunk<&SystemThunks::UnmapBuffer>::Call;
inline constexpr auto& FerryGetBufferInfo = Thunk<&SystemThunks::GetBufferInfo>::Call;
inline constexpr auto& FerryCreateTrap = Thunk<&SystemThunks::CreateTrap>::Call;
inline constexpr auto& FerryAddTrigger = Thunk<&SystemThunks::AddTrigger>::Call;
inline constexpr auto& FerryRemoveTrigger = Thunk<&SystemThunks::RemoveTrigger>::Call;
inline constexpr auto& FerryArmTrap = Thunk<&SystemThunks::ArmTrap>::Call;
inline constexpr auto& FerryWrapPlatformHandle = Thunk<&SystemThunks::WrapPlatformHandle>::Call;
inline constexpr auto& FerryUnwrapPlatformHandle = Thunk<&SystemThunks::UnwrapPlatformHandle>::Call;
inline constexpr auto& FerryWrapSharedMemoryRegion =
    Thunk<&SystemThunks::WrapSharedMemoryRegion>::Call;
inline constexpr auto& FerryUnwrapSharedMemoryRegion =
    Thunk<&SystemThunks::UnwrapSharedMemoryRegion>::Call;
inline constexpr auto& FerryCreateInvitation = Thunk<&SystemThunks::CreateInvitation>::Call;
inline constexpr auto& FerryAttachMessagePipeToInvitation =
    Thunk<&SystemThunks::AttachMessagePipeToInvitation>::Call;
inline constexpr auto& FerryExtractMessagePipeFromInvitation =
    Thunk<&SystemThunks::ExtractMessagePipeFromInvitation>::Call;
inline constexpr auto& FerrySendInvitation = Thunk<&SystemThunks::SendInvitation>::Call;
inline constexpr auto& FerryAcceptInvitation = Thunk<&SystemThunks::AcceptInvitation>::Call;
inline constexpr auto& FerryQueryQuota = Thunk<&SystemThunks::QueryQuota>::Call;
inline constexpr auto& FerrySetDefaultProcessErrorHandler =
    Thunk<&SystemThunks::SetDefaultProcessErrorHandler>::Call;
// The order of these lines has no effect, because an entry's offset comes from its place in
// `SystemThunks`.
inline constexpr auto& FerryReserveMessageCapacity =
    Thunk<&SystemThunks::ReserveMessageCapacity>::Call;

}  // namespace ferry

#endif  // FERRY_PUBLIC_C_SYSTEM_THUNKS_H_
