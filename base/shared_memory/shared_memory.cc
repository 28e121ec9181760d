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

// These seals fix the size of the memory. Otherwise another process could shrink it, and the kernel
// would kill every process that then reads beyond the new end.
constexpr int kFixedSize = F_SEAL_SHRINK | F_SEAL_GROW;
constexpr int kReadOnlySeals = F_SEAL_WRITE | F_SEAL_FUTURE_WRITE;

constexpr uint64_t kMaxMappedBytes = uint64_t{32} << 30;
constinit std::atomic<uint64_t> g_mapped_bytes = 0;

size_t RoundUpToPages(size_t size) {
  return (size + GetPageSize() - 1) / GetPageSize() * GetPageSize();
}

using Mode = PlatformSharedMemoryRegion::Mode;
using TakeError = PlatformSharedMemoryRegion::TakeError;

std::optional<TakeError> FindMismatch(Mode mode, const ScopedFD& fd, uint64_t size) {
  // Only files from `memfd_create` can have the seals of `kFixedSize`. Of these, files with huge
  // pages are refused, since `munmap` accepts only multiples of the huge page size for them. They
  // can be recognised because they aren't on a tmpfs.
  const int seals = fcntl(fd.get(), F_GET_SEALS);
  struct statfs system;
  struct stat status;
  if (seals < 0 || (seals & kFixedSize) != kFixedSize || fstatfs(fd.get(), &system) != 0 ||
      system.f_type != TMPFS_MAGIC || fstat(fd.get(), &status) != 0 ||
      static_cast<uint64_t>(status.st_size) < size) {
    return TakeError::kNoSuchMemory;
  }
  const bool writable = !(seals & kReadOnlySeals);
  if (mode == Mode::kReadOnly) {
    if (writable) return TakeError::kNotReadOnly;
  } else if (!writable || (fcntl(fd.get(), F_GETFL) & O_ACCMODE) != O_RDWR) {
    return TakeError::kNotWritable;
  }
  return std::nullopt;
}

class DefaultMapper final : public SharedMemoryMapper {
 public:
  uint8_t* Map(int fd, bool writable, uint64_t offset, size_t size) override {
    const int protection = writable ? PROT_READ | PROT_WRITE : PROT_READ;
    void* const pages = mmap(nullptr, size, protection, MAP_SHARED, fd, static_cast<off_t>(offset));
    return pages == MAP_FAILED ? nullptr : static_cast<uint8_t*>(pages);
  }
  void Unmap(std::span<uint8_t> pages) override { PCHECK(munmap(pages.data(), pages.size()) == 0); }
};

constinit DefaultMapper g_default_mapper;

}  // namespace

SharedMemoryMapping::SharedMemoryMapping(std::span<uint8_t> pages, size_t start,
                                         const UnguessableToken& guid, SharedMemoryMapper* mapper)
    : pages_(pages.data()), length_(pages.size()), start_(start), guid_(guid), mapper_(mapper) {
  CHECK(!partition_arena::IsOutsideAllocation(pages_, length_));
  SharedMemoryTracker::GetInstance()->Add(*this);
}

SharedMemoryMapping::~SharedMemoryMapping() {
  if (!IsValid()) return;
  SharedMemoryTracker::GetInstance()->Remove(*this);
  CHECK(!partition_arena::IsOutsideAllocation(pages_, length_));
  mapper_->Unmap({pages_.get(), length_});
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
  auto region = TakeOrFail(std::move(fd), mode, size, guid);
  return region.has_value() ? std::move(region.value()) : PlatformSharedMemoryRegion();
}

Expected<PlatformSharedMemoryRegion, TakeError> PlatformSharedMemoryRegion::TakeOrFail(
    ScopedFD fd, Mode mode, uint64_t size, const UnguessableToken& guid) {
  if (!fd.is_valid() || size == 0 || size > kMaxSize) return PlatformSharedMemoryRegion();
  if (const std::optional<TakeError> error = FindMismatch(mode, fd, size)) return *error;
  return PlatformSharedMemoryRegion(std::move(fd), mode, size, guid);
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

SharedMemoryMapping PlatformSharedMemoryRegion::MapAt(uint64_t offset, uint64_t size,
                                                      SharedMemoryMapper* mapper) const {
  if (!IsValid() || size == 0 || offset > size_ || size > size_ - offset) return {};
  const size_t start = offset % GetPageSize();
  const size_t length = start + size;
  if (!mapper) mapper = &g_default_mapper;
  const size_t reserved = RoundUpToPages(length);
  if (g_mapped_bytes.fetch_add(reserved) + reserved < kMaxMappedBytes) {
    if (uint8_t* const pages =
            mapper->Map(fd_.get(), mode_ != Mode::kReadOnly, offset - start, length))
      return SharedMemoryMapping({pages, length}, start, guid(), mapper);
  }
  g_mapped_bytes -= reserved;
  return {};
}

}  // namespace base
