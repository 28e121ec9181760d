#ifndef BASE_METRICS_GLOBAL_HISTOGRAM_ALLOCATOR_H_
#define BASE_METRICS_GLOBAL_HISTOGRAM_ALLOCATOR_H_

#include <memory>
#include <string_view>

#include "base/files/file_path.h"
#include "base/metrics/persistent_histogram_allocator.h"

namespace base {

// The process's persistent segment, if it has one. Histograms are made in it from the moment that
// it is set, and the `StatisticsRecorder` takes over those that others have left there. It is set
// at most once and never destroyed.
class GlobalHistogramAllocator final : public PersistentHistogramAllocator {
 public:
  // Null if there is none.
  static GlobalHistogramAllocator* Get();
  static void Set(std::unique_ptr<PersistentMemoryAllocator> memory,
                  const FilePath& location = FilePath());

  // These set the allocator and return true, or change nothing in the process. They may block.
  // Any number of processes may call them at once.
  //
  // Works on in the file, or makes one of `size` bytes, with `id` and `name`, if there is none.
  // Fails for a symbolic link.
  static bool CreateWithFile(const FilePath& path, size_t size, uint64_t id, std::string_view name);
  // Keeps what the last run left in `active` as `base`, and begins anew in `active`, which is the
  // file `spare` if there is one that is no link. `spare` may be empty. All three lie in one
  // directory.
  static bool CreateWithActiveFile(const FilePath& base, const FilePath& active,
                                   const FilePath& spare, size_t size, uint64_t id,
                                   std::string_view name);
  // The same with the three paths below. The directory must exist.
  static bool CreateWithActiveFileInDir(const FilePath& directory, size_t size, uint64_t id,
                                        std::string_view name);

  // "<name>.pma", "<name>-active.pma" and "<name>-spare.pma".
  static FilePath BaseFilePath(const FilePath& directory, std::string_view name);
  static FilePath ActiveFilePath(const FilePath& directory, std::string_view name);
  static FilePath SpareFilePath(const FilePath& directory, std::string_view name);

  // Returns the allocator that was set before.
  static GlobalHistogramAllocator* ExchangeForTesting(GlobalHistogramAllocator* allocator);

  // Registers the segment's histograms that are new since the last call. Stops at one that isn't
  // sound, behind which the next call goes on.
  void ImportHistogramsToStatisticsRecorder();

  // The segment's file; empty if it is none.
  const FilePath& GetPersistentLocation() const { return location_; }
  bool HasPersistentLocation() const { return !location_.empty(); }

 private:
  GlobalHistogramAllocator(std::unique_ptr<PersistentMemoryAllocator> memory,
                           const FilePath& location);
  ~GlobalHistogramAllocator() override;

  PersistentMemoryAllocator::RecordIterator import_iterator_;
  const FilePath location_;
};

}  // namespace base

#endif  // BASE_METRICS_GLOBAL_HISTOGRAM_ALLOCATOR_H_
