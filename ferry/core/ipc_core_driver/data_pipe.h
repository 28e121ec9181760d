#ifndef FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_

#include <optional>
#include <span>
#include <utility>

#include "base/core/lock.h"
#include "ferry/core/ipc_core_driver/ring_buffer.h"
#include "ferry/core/ipc_core_driver/shared_buffer.h"

namespace ferry::core {

// One end of a data pipe. Both ends map the same ring, and each keeps its own account of what is
// filled; over a pair of control portals they send each other notices of how many bytes they have
// written or consumed. May be used on any thread. The operations are those of the C API.
class DataPipeEnd : public DriverObject<DataPipeEnd, DriverObjectType::kDataPipe> {
 public:
  // The numbers appear in messages.
  enum class Kind : uint32_t { kProducer = 0, kConsumer = 1 };

  struct Pair {
    base::scoped_refptr<DataPipeEnd> producer, consumer;
  };

  // `capacity` is a multiple of `element_size`. Nothing when the system has no room for it.
  static std::optional<Pair> CreatePair(uint32_t element_size, uint32_t capacity);

  // The new end has no control portal yet.
  static base::scoped_refptr<DataPipeEnd> Deserialize(std::span<const uint8_t> body,
                                                      PlatformHandle handle, uint64_t max_capacity);

  Kind kind() const { return kind_; }

  // The control portal travels beside the end, as a further handle of the message. False, and the
  // caller keeps it, if `portal` is none.
  [[nodiscard]] bool SetControlPortal(ipc_core::Handle portal);
  ipc_core::Handle TakeControlPortal();
  // Stays this end's.
  ipc_core::Handle GetControlPortal() const;

  // The signals that go with a status of the control portal. Notices that wait count, so this needs
  // nothing of the core and runs no trap's handler.
  SignalsState GetSignals(const ipc_core::PortalStatus& status) const;
  FerryResult QuerySignals(SignalsState* state);

  // For producers.
  FerryResult WriteData(const void* bytes, uint32_t* count, uint32_t flags);
  FerryResult BeginWriteData(void** buffer, uint32_t* count);

  // For consumers.
  FerryResult ReadData(void* bytes, uint32_t* count, uint32_t flags);
  FerryResult BeginReadData(const void** buffer, uint32_t* count);

  // Ends what either kind has begun: so many bytes were written or read.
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

  // These run without the lock, since traps may fire.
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
  // How much is lent, between a begin and its end.
  std::optional<size_t> lent_;
  // The peer is closed, and the ring has all its notices.
  bool peer_closed_ = false;
  bool has_new_data_ = false;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DATA_PIPE_H_
