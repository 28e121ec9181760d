#ifndef BASE_METRICS_GLOBAL_HISTOGRAM_ALLOCATOR_H_
#define BASE_METRICS_GLOBAL_HISTOGRAM_ALLOCATOR_H_

#include <memory>
#include <string_view>

#include "base/files/file_path.h"
#include "base/metrics/persistent_histogram_allocator.h"

namespace base {

// The persistent memory of this process, if it has any (see histogram_base.h for the terms). Once
// the allocator is set, new histograms are created in this memory. The `StatisticsRecorder` also
// registers the histograms that other processes have created there. The allocator can be set only
// once and is never destroyed.
class GlobalHistogramAllocator final : public PersistentHistogramAllocator {
 public:
  // Returns null if the process has no persistent memory.
  static GlobalHistogramAllocator* Get();
  static void Set(std::unique_ptr<PersistentMemoryAllocator> memory,
                  const FilePath& location = FilePath());

  // `CreateWithFile`, `CreateWithActiveFile` and `CreateWithActiveFileInDir` map a file and set it
  // as the persistent memory of the process. They return false after an error, and the process then
  // has no persistent memory. They may block. Several processes may call them at the same time.
  //
  // `CreateWithFile` uses the file at `path`, including the histograms that it already contains. If
  // there is no file, it creates one of `size` bytes with `id` and `name`. It fails if `path` is a
  // symbolic link.
  static bool CreateWithFile(const FilePath& path, size_t size, uint64_t id, std::string_view name);
  // Moves the file of the last run from `active` to `base`. Then moves the file at `spare` to
  // `active` and uses it. If there is no file at `spare`, or only a symbolic link, creates a new
  // file at `active`. `spare` may be empty. All paths must be in the same directory.
  static bool CreateWithActiveFile(const FilePath& base, const FilePath& active,
                                   const FilePath& spare, size_t size, uint64_t id,
                                   std::string_view name);
  // Calls `CreateWithActiveFile` with the three paths that the functions below return. The
  // directory must exist.
  static bool CreateWithActiveFileInDir(const FilePath& directory, size_t size, uint64_t id,
                                        std::string_view name);

  // The paths of "<name>.pma", "<name>-active.pma" and "<name>-spare.pma" in the directory.
  static FilePath BaseFilePath(const FilePath& directory, std::string_view name);
  static FilePath ActiveFilePath(const FilePath& directory, std::string_view name);
  static FilePath SpareFilePath(const FilePath& directory, std::string_view name);

  // Sets another allocator and returns the previous one.
  static GlobalHistogramAllocator* ExchangeForTesting(GlobalHistogramAllocator* allocator);

  // Registers the histograms that were added to the persistent memory since the last call. Stops at
  // a record that isn't a valid histogram. The next call continues after this record.
  void ImportHistogramsToStatisticsRecorder();

  // The file that is used as persistent memory. Empty if the memory isn't a file.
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
