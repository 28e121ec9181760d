#include "base/metrics/global_histogram_allocator.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <utility>

#include "base/core/histogram_functions.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/scoped_fd.h"
#include "base/files/file_util.h"
#include "base/files/memory_mapped_file.h"
#include "base/metrics/statistics_recorder.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

constinit std::atomic<GlobalHistogramAllocator*> g_allocator = nullptr;
constinit thread_local bool t_importing = false;

// While a process holds this lock, no other process moves, creates or initialises the files in the
// directory.
class DirectoryLock {
 public:
  explicit DirectoryLock(const FilePath& directory)
      : fd_(open(directory.value().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
    if (is_held() && TEMP_FAILURE_RETRY(flock(fd_.get(), LOCK_EX)) != 0) fd_.reset();
  }
  // Closing the descriptor doesn't release the lock if a child process has inherited a copy of it.
  // So this releases the lock explicitly.
  ~DirectoryLock() {
    if (is_held()) flock(fd_.get(), LOCK_UN);
  }

  bool is_held() const { return fd_.is_valid(); }

 private:
  ScopedFD fd_;
};

bool SetFileWhileLocked(const FilePath& path, size_t size, uint64_t id, std::string_view name) {
  File file(path,
            File::FLAG_OPEN_ALWAYS | File::FLAG_READ | File::FLAG_WRITE | File::FLAG_NO_FOLLOW);
  if (!file.IsValid()) return false;
  const bool is_new = file.created();
  auto mapping = std::make_unique<MemoryMappedFile>();
  const bool is_mapped =
      is_new ? mapping->Initialize(std::move(file), {0, size}, MemoryMappedFile::READ_WRITE_EXTEND)
             : mapping->Initialize(std::move(file), MemoryMappedFile::READ_WRITE);
  if (!is_mapped ||
      !FilePersistentMemoryAllocator::IsFileAcceptable(*mapping, /*read_only=*/false)) {
    if (is_new) DeleteFile(path);
    return false;
  }
  GlobalHistogramAllocator::Set(
      std::make_unique<FilePersistentMemoryAllocator>(
          std::move(mapping), 0, id, name, PersistentMemoryAllocator::AccessMode::kReadWrite),
      path);
  return true;
}

}  // namespace

GlobalHistogramAllocator* GlobalHistogramAllocator::Get() { return g_allocator; }

void GlobalHistogramAllocator::Set(std::unique_ptr<PersistentMemoryAllocator> memory,
                                   const FilePath& location) {
  if (!location.empty()) memory->set_file_name(location.BaseName().value());
  const std::string_view name = memory->Name();
  CHECK(!g_allocator.exchange(new GlobalHistogramAllocator(std::move(memory), location)));

  // Histograms that were created before this call stay on the heap. Records how many there are.
  const size_t early_histograms = StatisticsRecorder::GetHistogramCount();
  if (early_histograms == 0 || name.empty()) return;
  UmaHistogramCounts100(StrCat({"UMA.PersistentAllocator.EarlyHistograms.", name}),
                        static_cast<int32_t>(early_histograms));
}

bool GlobalHistogramAllocator::CreateWithFile(const FilePath& path, size_t size, uint64_t id,
                                              std::string_view name) {
  const DirectoryLock lock(path.DirName());
  return lock.is_held() && SetFileWhileLocked(path, size, id, name);
}

bool GlobalHistogramAllocator::CreateWithActiveFile(const FilePath& base, const FilePath& active,
                                                    const FilePath& spare, size_t size, uint64_t id,
                                                    std::string_view name) {
  const DirectoryLock lock(active.DirName());
  if (!lock.is_held()) return false;
  // `ReplaceFile` fails if the last run has left no file at `active`, or if its file can't be
  // moved. Then a file at `base` must come from an earlier run. It is deleted, since readers would
  // take it for the file of the last run.
  if (!ReplaceFile(active, base, nullptr)) DeleteFile(base);
  if (PathExists(active)) return false;
  if (!spare.empty() && !IsLink(spare)) ReplaceFile(spare, active, nullptr);
  return SetFileWhileLocked(active, size, id, name);
}

bool GlobalHistogramAllocator::CreateWithActiveFileInDir(const FilePath& directory, size_t size,
                                                         uint64_t id, std::string_view name) {
  return CreateWithActiveFile(BaseFilePath(directory, name), ActiveFilePath(directory, name),
                              SpareFilePath(directory, name), size, id, name);
}

FilePath GlobalHistogramAllocator::BaseFilePath(const FilePath& directory, std::string_view name) {
  return directory.AppendASCII(name).AddExtension(".pma");
}

FilePath GlobalHistogramAllocator::ActiveFilePath(const FilePath& directory,
                                                  std::string_view name) {
  return BaseFilePath(directory, StrCat({name, "-active"}));
}

FilePath GlobalHistogramAllocator::SpareFilePath(const FilePath& directory, std::string_view name) {
  return BaseFilePath(directory, StrCat({name, "-spare"}));
}

GlobalHistogramAllocator* GlobalHistogramAllocator::ExchangeForTesting(
    GlobalHistogramAllocator* allocator) {
  return g_allocator.exchange(allocator);
}

void GlobalHistogramAllocator::ImportHistogramsToStatisticsRecorder() {
  // Importing a histogram can record a sample. The recorder then looks for the histogram of this
  // sample, and calls this function again. Without this check, the inner call would import the next
  // histogram, and so on, in an ever deeper recursion.
  if (std::exchange(t_importing, true)) return;
  const RecordRef registered_already = last_created();
  while (const RecordRef ref = import_iterator_.GetNextOfType(PersistentHistogramData::kTypeId)) {
    if (ref == registered_already) continue;
    std::unique_ptr<HistogramBase> histogram = GetHistogram(ref);
    if (!histogram) break;
    StatisticsRecorder::RegisterOrDeleteDuplicate(std::move(histogram));
  }
  t_importing = false;
}

GlobalHistogramAllocator::GlobalHistogramAllocator(
    std::unique_ptr<PersistentMemoryAllocator> memory, const FilePath& location)
    : PersistentHistogramAllocator(std::move(memory)),
      import_iterator_(&memory_allocator()),
      location_(location) {}

GlobalHistogramAllocator::~GlobalHistogramAllocator() { NOTREACHED(); }

}  // namespace base
