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

// Memory that processes share. One of them creates a region, maps it and sends its descriptor to
// others. Regions and mappings are used by one thread at a time.
namespace base {

// Maps regions in another way than the usual one, for example at chosen addresses. It lives longer
// than its mappings.
class SharedMemoryMapper {
 public:
  // `offset` is a multiple of the page size. Returns the address of `size` bytes, or null.
  virtual uint8_t* Map(int fd, bool writable, uint64_t offset, size_t size) = 0;
  virtual void Unmap(std::span<uint8_t> pages) = 0;

 protected:
  ~SharedMemoryMapper() = default;
};

// A region's bytes in this process, unmapped when the object goes. Needs no region any more.
class SharedMemoryMapping {
 public:
  // No memory, as after a failure and after being moved from.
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

  // Other processes may change it at any moment: read what matters only once. Writing to memory of
  // a read-only region ends the process.
  std::span<uint8_t> memory() const { return {pages_.get() + start_, length_ - start_}; }

  // That of its region. For valid mappings only.
  const UnguessableToken& guid() const { return *guid_; }

 private:
  friend class PlatformSharedMemoryRegion;

  SharedMemoryMapping(std::span<uint8_t> pages, size_t start, const UnguessableToken& guid,
                      SharedMemoryMapper* mapper);

  // From the beginning of the first page on.
  raw_ptr<uint8_t> pages_;
  size_t length_ = 0;
  size_t start_ = 0;
  std::optional<UnguessableToken> guid_;
  raw_ptr<SharedMemoryMapper> mapper_;
};

// Memory that can be mapped, here and in every process that gets its descriptor. Its size never
// changes.
class PlatformSharedMemoryRegion {
 public:
  // The numbers appear in messages.
  enum class Mode : int32_t {
    kReadOnly = 0,
    // Written by a single process so far, which can still choose one of the others.
    kWritable = 1,
    // Written by several processes, none of which can rely on what it reads.
    kUnsafe = 2,
  };

  static constexpr uint64_t kMaxSize = 0x7FFFFFFF;

  // Invalid, as after being moved from.
  PlatformSharedMemoryRegion() = default;

  // A new region full of zeroes. Invalid when it would be empty or larger than `kMaxSize`, or when
  // the system has no room for it.
  static PlatformSharedMemoryRegion CreateWritable(uint64_t size) {
    return Create(Mode::kWritable, size);
  }
  static PlatformSharedMemoryRegion CreateUnsafe(uint64_t size) {
    return Create(Mode::kUnsafe, size);
  }

  // A region that came from another process. Invalid unless the descriptor stands for memory that
  // has at least this size, will always have it, and can be used as `mode` says and not otherwise.
  static PlatformSharedMemoryRegion Take(ScopedFD fd, Mode mode, uint64_t size,
                                         const UnguessableToken& guid);
  // The same, but says what is wrong with the descriptor. Without one, and for a size that no
  // region has, the answer is an invalid region.
  enum class TakeError { kNotReadOnly = 0, kNotWritable = 1, kNoSuchMemory = 2 };
  static Expected<PlatformSharedMemoryRegion, TakeError> TakeOrFail(ScopedFD fd, Mode mode,
                                                                    uint64_t size,
                                                                    const UnguessableToken& guid);

  bool IsValid() const { return fd_.is_valid(); }
  Mode mode() const { return mode_; }
  uint64_t size() const { return size_; }
  // Names the memory in all processes that share it. For valid regions only.
  const UnguessableToken& guid() const { return *guid_; }

  // For sending the region to another process.
  ScopedFD TakeDescriptor() { return std::move(fd_); }

  // The same memory again. A writable region can't be duplicated: that ends the process.
  PlatformSharedMemoryRegion Duplicate() const;

  // These take writable regions only; any other ends the process, but for an invalid one, which
  // gives false. After the first one nobody can map the memory for writing, while the mappings that
  // exist stay writable. The region is invalid when that failed.
  bool ConvertToReadOnly();
  bool ConvertToUnsafe();

  // Maps a part of the region, or all of it. The result is invalid when there is no such part, and
  // when this process would have 32 GiB of mappings.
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
