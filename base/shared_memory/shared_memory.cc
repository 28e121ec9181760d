#include "base/shared_memory/shared_memory.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/diagnostics/check_error.h"
#include "base/shared_memory/shared_memory_tracker.h"
#include "base/system/sys_info.h"

namespace base {
namespace {

// Without these, another process could cut the memory off and so end everyone who uses it.
constexpr int kFixedSize = F_SEAL_SHRINK | F_SEAL_GROW;
constexpr int kReadOnlySeals = F_SEAL_WRITE | F_SEAL_FUTURE_WRITE;

constexpr uint64_t kMaxMappedBytes = uint64_t{32} << 30;
constinit std::atomic<uint64_t> g_mapped_bytes = 0;

size_t RoundUpToPages(size_t size) {
  return (size + GetPageSize() - 1) / GetPageSize() * GetPageSize();
}

bool Fits(PlatformSharedMemoryRegion::Mode mode, const ScopedFD& fd, uint64_t size) {
  // Only memory has seals, and memory of huge pages can't be unmapped like any other.
  const int seals = fcntl(fd.get(), F_GET_SEALS);
  struct statfs system;
  struct stat status;
  if (seals < 0 || (seals & kFixedSize) != kFixedSize || fstatfs(fd.get(), &system) != 0 ||
      system.f_type != TMPFS_MAGIC || fstat(fd.get(), &status) != 0 ||
      static_cast<uint64_t>(status.st_size) < size) {
    return false;
  }
  const bool writable = !(seals & kReadOnlySeals);
  if (mode == PlatformSharedMemoryRegion::Mode::kReadOnly) return !writable;
  return writable && (fcntl(fd.get(), F_GETFL) & O_ACCMODE) == O_RDWR;
}

}  // namespace

SharedMemoryMapping::SharedMemoryMapping(std::span<uint8_t> pages, size_t start,
                                         const UnguessableToken& guid)
    : pages_(pages.data()), length_(pages.size()), start_(start), guid_(guid) {
  CHECK(!partition_arena::IsOutsideAllocation(pages_, length_));
  SharedMemoryTracker::GetInstance()->Add(*this);
}

SharedMemoryMapping::~SharedMemoryMapping() {
  if (!IsValid()) return;
  SharedMemoryTracker::GetInstance()->Remove(*this);
  CHECK(!partition_arena::IsOutsideAllocation(pages_, length_));
  PCHECK(munmap(pages_, length_) == 0);
  g_mapped_bytes -= RoundUpToPages(length_);
}

PlatformSharedMemoryRegion PlatformSharedMemoryRegion::Create(Mode mode, uint64_t size) {
  if (size == 0 || size > kMaxSize) return {};
  ScopedFD fd(memfd_create("shared memory", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  if (!fd.is_valid() || ftruncate(fd.get(), static_cast<off_t>(size)) != 0 ||
      fcntl(fd.get(), F_ADD_SEALS, kFixedSize) != 0) {
    return {};
  }
  return {std::move(fd), mode, size, UnguessableToken::Create()};
}

PlatformSharedMemoryRegion PlatformSharedMemoryRegion::Take(ScopedFD fd, Mode mode, uint64_t size,
                                                            const UnguessableToken& guid) {
  if (size == 0 || size > kMaxSize || !Fits(mode, fd, size)) return {};
  return {std::move(fd), mode, size, guid};
}

PlatformSharedMemoryRegion PlatformSharedMemoryRegion::Duplicate() const {
  if (!IsValid()) return {};
  CHECK_LOGGED(mode_ != Mode::kWritable);
  return {ScopedFD(fcntl(fd_.get(), F_DUPFD_CLOEXEC, 0)), mode_, size_, guid()};
}

bool PlatformSharedMemoryRegion::ConvertToReadOnly() {
  if (!IsValid()) return false;
  CHECK_LOGGED(mode_ == Mode::kWritable);
  mode_ = Mode::kReadOnly;
  if (fcntl(fd_.get(), F_ADD_SEALS, F_SEAL_FUTURE_WRITE) != 0) fd_.reset();
  return IsValid();
}

bool PlatformSharedMemoryRegion::ConvertToUnsafe() {
  if (!IsValid()) return false;
  CHECK_LOGGED(mode_ == Mode::kWritable);
  mode_ = Mode::kUnsafe;
  return true;
}

SharedMemoryMapping PlatformSharedMemoryRegion::MapAt(uint64_t offset, uint64_t size) const {
  if (!IsValid() || size == 0 || offset > size_ || size > size_ - offset) return {};
  const size_t start = offset % GetPageSize();
  const size_t length = start + size;
  const int protection = mode_ == Mode::kReadOnly ? PROT_READ : PROT_READ | PROT_WRITE;
  const size_t reserved = RoundUpToPages(length);
  if (g_mapped_bytes.fetch_add(reserved) + reserved < kMaxMappedBytes) {
    void* const pages = mmap(nullptr, length, protection, MAP_SHARED, fd_.get(),
                             static_cast<off_t>(offset - start));
    if (pages != MAP_FAILED)
      return SharedMemoryMapping({static_cast<uint8_t*>(pages), length}, start, guid());
  }
  g_mapped_bytes -= reserved;
  return {};
}

}  // namespace base
