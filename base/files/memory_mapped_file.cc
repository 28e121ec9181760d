#include "base/files/memory_mapped_file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "base/core/scoped_blocking_call.h"

namespace base {
namespace {

// Returns how far `position` lies behind the start of its page. Mappings can begin only at the
// start of a page.
size_t OffsetInPage(uint64_t position) { return position % static_cast<uint64_t>(getpagesize()); }

bool Extend(const File& file, int64_t offset, size_t size) {
  int error = 0;
  do {
    error = posix_fallocate(file.GetPlatformFile(), offset, static_cast<off_t>(size));
  } while (error == EINTR);
  return error == 0;
}

}  // namespace

MemoryMappedFile::~MemoryMappedFile() {
  if (!IsValid()) return;
  const size_t before = OffsetInPage(reinterpret_cast<uintptr_t>(data_));
  munmap(data_ - before, before + length_);
}

bool MemoryMappedFile::Initialize(File file, const Region& region, Access access) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  int64_t end = 0;
  if (IsValid() || region.offset < 0 || __builtin_add_overflow(region.offset, region.size, &end))
    return false;
  if (access == READ_WRITE_EXTEND && region.size > 0 && !Extend(file, region.offset, region.size))
    return false;
  const int64_t file_length = file.GetLength();
  const bool is_whole = region.offset == 0 && region.size == 0;
  const size_t length = is_whole ? static_cast<size_t>(file_length) : region.size;
  if (file_length <= 0 || length == 0 || end > file_length) return false;

  const size_t before = OffsetInPage(region.offset);
  const int protection = access == READ_ONLY ? PROT_READ : PROT_READ | PROT_WRITE;
  const int sharing = access == READ_WRITE_COPY ? MAP_PRIVATE : MAP_SHARED;
  void* const start = mmap(nullptr, before + length, protection, sharing, file.GetPlatformFile(),
                           region.offset - static_cast<int64_t>(before));
  if (start == MAP_FAILED) return false;
  file_ = std::move(file);
  data_ = static_cast<uint8_t*>(start) + before;
  length_ = length;
  return true;
}

}  // namespace base
