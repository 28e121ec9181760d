#ifndef BASE_SHARED_MEMORY_SHARED_MEMORY_H_
#define BASE_SHARED_MEMORY_SHARED_MEMORY_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <span>
#include <utility>

#include "base/containers/expected.h"
#include "base/core/raw_ptr.h"
#include "base/core/scoped_fd.h"
#include "base/system/identifiers.h"

// Memory that several processes share. One process creates a region, maps it, and sends its file
// descriptor to the others. Regions and mappings are not thread-safe.
namespace base {

// Maps regions in a special way, for example at chosen addresses. A mapper must outlive its
// mappings.
class SharedMemoryMapper {
 public:
  // Maps `size` bytes of the file, from `offset` on, which is a multiple of the page size. Returns
  // the address, or null after an error.
  virtual uint8_t* Map(int fd, bool writable, uint64_t offset, size_t size) = 0;
  virtual void Unmap(std::span<uint8_t> pages) = 0;

 protected:
  ~SharedMemoryMapper() = default;
};

// The memory of a region, mapped into this process. The destructor unmaps it. The region may be
// destroyed before its mappings.
class SharedMemoryMapping {
 public:
  // Makes an invalid mapping, which has no memory. A mapping is also invalid after mapping has
  // failed, and after it was moved from.
  SharedMemoryMapping() = default;
  SharedMemoryMapping(SharedMemoryMapping&& other) noexcept
      : pages_(std::exchange(other.pages_, nullptr)),
        length_(std::exchange(other.length_, 0)),
        start_(std::exchange(other.start_, 0)),
        guid_(other.guid_),
        mapper_(other.mapper_) {}
  SharedMemoryMapping& operator=(SharedMemoryMapping&& other) noexcept {
    SharedMemoryMapping taken(std::move(other));
    std::swap(pages_, taken.pages_);
    std::swap(length_, taken.length_);
    std::swap(start_, taken.start_);
    std::swap(guid_, taken.guid_);
    std::swap(mapper_, taken.mapper_);
    return *this;
  }
  ~SharedMemoryMapping();

  bool IsValid() const { return pages_ != nullptr; }

  // Returns the mapped memory. Other processes may change it at any moment, so copy a value before
  // you check and use it. Writing to the memory of a read-only region terminates the process.
  std::span<uint8_t> memory() const { return {pages_.get() + start_, length_ - start_}; }

  // Returns the GUID of the region. The mapping must be valid.
  const UnguessableToken& guid() const { return *guid_; }

 private:
  friend class PlatformSharedMemoryRegion;

  SharedMemoryMapping(std::span<uint8_t> pages, size_t start, const UnguessableToken& guid,
                      SharedMemoryMapper* mapper);

  // The memory is mapped in whole pages. The part that was requested begins `start_` bytes after
  // `pages_`.
  raw_ptr<uint8_t> pages_;
  size_t length_ = 0;
  size_t start_ = 0;
  std::optional<UnguessableToken> guid_;
  raw_ptr<SharedMemoryMapper> mapper_;
};

// Memory that can be mapped in this process and in every process that gets its file descriptor. Its
// size never changes.
class PlatformSharedMemoryRegion {
 public:
  // The numbers are sent to other processes, so they must not change.
  enum class Mode : int32_t {
    kReadOnly = 0,
    // Only one process can write to the memory. This process can convert the region to one of the
    // other modes.
    kWritable = 1,
    // Several processes can write to the memory, so none of them can rely on what it reads.
    kUnsafe = 2,
  };

  static constexpr uint64_t kMaxSize = 0x7FFFFFFF;

  // Makes an invalid region. A region is also invalid after it was moved from.
  PlatformSharedMemoryRegion() = default;

  // Creates a region full of zero bytes. Returns an invalid region if `size` is 0 or above
  // `kMaxSize`, or if the kernel can't provide the memory.
  static PlatformSharedMemoryRegion CreateWritable(uint64_t size) {
    return Create(Mode::kWritable, size);
  }
  static PlatformSharedMemoryRegion CreateUnsafe(uint64_t size) {
    return Create(Mode::kUnsafe, size);
  }

  // Takes a region that came from another process. Returns an invalid region unless the descriptor
  // refers to shared memory that has at least `size` bytes, can't change its size, and gives
  // exactly the access that `mode` names: a read-only region must not be writable.
  static PlatformSharedMemoryRegion Take(ScopedFD fd, Mode mode, uint64_t size,
                                         const UnguessableToken& guid);
  // Like `Take`, but returns an error that tells what is wrong with the descriptor. If there is no
  // descriptor, or if `size` is 0 or above `kMaxSize`, returns an invalid region instead of an
  // error.
  enum class TakeError { kNotReadOnly = 0, kNotWritable = 1, kNoSuchMemory = 2 };
  static Expected<PlatformSharedMemoryRegion, TakeError> TakeOrFail(ScopedFD fd, Mode mode,
                                                                    uint64_t size,
                                                                    const UnguessableToken& guid);

  bool IsValid() const { return fd_.is_valid(); }
  Mode mode() const { return mode_; }
  uint64_t size() const { return size_; }
  // The GUID identifies the memory in all processes that share it. The region must be valid.
  const UnguessableToken& guid() const { return *guid_; }

  // Releases the descriptor, which can then be sent to another process. The region becomes invalid.
  ScopedFD TakeDescriptor() { return std::move(fd_); }

  // Returns another region object for the same memory. Terminates the process if the mode is
  // `kWritable`.
  PlatformSharedMemoryRegion Duplicate() const;

  // `ConvertToReadOnly` and `ConvertToUnsafe` change the mode of a region. They terminate the
  // process if the region's mode isn't `kWritable`, and return false if the region is invalid. If
  // `ConvertToReadOnly` fails for another reason, it makes the region invalid and returns false.
  //
  // After `ConvertToReadOnly`, no process can map the memory for writing any more. Existing
  // mappings stay writable.
  bool ConvertToReadOnly();
  bool ConvertToUnsafe();

  // Maps a part of the region, or all of it. Returns an invalid mapping if the region has no such
  // part, or if all mappings of this process together would reach 32 GiB.
  SharedMemoryMapping MapAt(uint64_t offset, uint64_t size,
                            SharedMemoryMapper* mapper = nullptr) const;
  SharedMemoryMapping Map() const { return MapAt(0, size_); }

 private:
  PlatformSharedMemoryRegion(ScopedFD fd, Mode mode, uint64_t size, const UnguessableToken& guid)
      : fd_(std::move(fd)), mode_(mode), size_(size), guid_(guid) {}

  static PlatformSharedMemoryRegion Create(Mode mode, uint64_t size);

  ScopedFD fd_;
  Mode mode_ = Mode::kReadOnly;
  uint64_t size_ = 0;
  std::optional<UnguessableToken> guid_;
};

}  // namespace base

#endif  // BASE_SHARED_MEMORY_SHARED_MEMORY_H_
