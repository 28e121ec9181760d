#ifndef FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_

#include <optional>
#include <span>
#include <utility>

#include "base/core/lock.h"
#include "ferry/core/ipc_core_driver/ring_buffer.h"
#include "ferry/core/ipc_core_driver/shared_buffer.h"

namespace ferry::core {

// One end of a data pipe. Both ends map the same ring buffer, but each keeps its own record of
// which bytes contain data. So whenever an end has written or read bytes, it sends their number to
// the other end. These messages are called notices, and the two portals over which they are sent
// are the control portals.
//
// May be used on any thread. `SystemThunks` explains the operations.
class DataPipeEnd : public DriverObject<DataPipeEnd, DriverObjectType::kDataPipe> {
 public:
  // The numbers appear in messages, so they must not change.
  enum class Kind : uint32_t { kProducer = 0, kConsumer = 1 };

  struct Pair {
    base::scoped_refptr<DataPipeEnd> producer, consumer;
  };

  // `capacity` must be a multiple of `element_size`. Returns std::nullopt if the shared memory
  // can't be allocated or mapped.
  static std::optional<Pair> CreatePair(uint32_t element_size, uint32_t capacity);

  // Creates an end from the bytes and the handle that a peer has sent. The end has no control
  // portal yet. Returns null if the arguments are invalid.
  static base::scoped_refptr<DataPipeEnd> Deserialize(std::span<const uint8_t> body,
                                                      PlatformHandle handle, uint64_t max_capacity);

  Kind kind() const { return kind_; }

  // Gives this end its control portal. Returns false if `portal` isn't the handle of a portal. The
  // caller then still owns the handle.
  [[nodiscard]] bool SetControlPortal(ipc_core::Handle portal);
  ipc_core::Handle TakeControlPortal();
  // Returns the control portal, which still belongs to this end.
  ipc_core::Handle GetControlPortal() const;

  // Returns the signals of this end. `status` must be the status of its control portal. If notices
  // are waiting in that portal, this function doesn't read them, but assumes that they bring data
  // or space. Reading them could cause a deadlock: it could run the handler of a trap, which needs
  // a lock that `FerryTrap` holds during this call.
  SignalsState GetSignals(const ipc_core::PortalStatus& status) const;
  FerryResult QuerySignals(SignalsState* state);

  // `WriteData` and `BeginWriteData` are only for producers.
  FerryResult WriteData(const void* bytes, uint32_t* count, uint32_t flags);
  FerryResult BeginWriteData(void** buffer, uint32_t* count);

  // `ReadData` and `BeginReadData` are only for consumers.
  FerryResult ReadData(void* bytes, uint32_t* count, uint32_t flags);
  FerryResult BeginReadData(const void** buffer, uint32_t* count);

  // Ends what `BeginWriteData` or `BeginReadData` has begun. `count` is the number of bytes that
  // the caller has written or read.
  FerryResult EndTwoPhase(uint32_t count);

  void Close() override;
  bool IsSerializable() const override { return buffer_->IsSerializable(); }
  size_t GetSerializedSize() const override;
  PlatformHandle Serialize(std::span<uint8_t> body) override;

 private:
  class ControlPortal;

  DataPipeEnd(Kind kind, uint32_t element_size, base::scoped_refptr<SharedBuffer> buffer,
              base::SharedMemoryMapping mapping, uint32_t ring_offset, uint32_t ring_size);
  ~DataPipeEnd() override;

  static base::scoped_refptr<DataPipeEnd> Create(Kind kind, uint32_t element_size,
                                                 base::scoped_refptr<SharedBuffer> buffer,
                                                 uint32_t ring_offset = 0, uint32_t ring_size = 0);

  // The caller of these functions must not hold `lock_`, because handlers of traps may run during
  // the calls.
  base::scoped_refptr<ControlPortal> control() const;
  void ReadNotices();
  void ApplyNotice(std::span<const uint8_t> notice);
  bool NotifyPeer(uint32_t count);

  FerryResult WriteToRing(const void* bytes, uint32_t* count, uint32_t flags);
  FerryResult ReadFromRing(void* bytes, uint32_t* count, uint32_t flags);

  const Kind kind_;
  const uint32_t element_size_;
  const base::scoped_refptr<SharedBuffer> buffer_;
  const base::SharedMemoryMapping mapping_;

  mutable base::Lock lock_;
  base::scoped_refptr<ControlPortal> control_;
  RingBuffer ring_;
  // The number of bytes that the caller may access directly. Only set between `BeginWriteData` or
  // `BeginReadData` and `EndTwoPhase`.
  std::optional<size_t> lent_;
  // Set when the peer is closed and all its notices have been read, or when a notice was invalid.
  bool peer_closed_ = false;
  bool has_new_data_ = false;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_
