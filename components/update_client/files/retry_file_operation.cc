#include "components/update_client/files/retry_file_operation.h"

#include "base/core/scoped_blocking_call.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/threading/platform_thread.h"

namespace update_client {

bool RetryFileOperation(const std::function<bool(const base::FilePath&)>& operation,
                        const base::FilePath& path, int tries, base::TimeDelta pause) {
  const base::ScopedBlockingCall blocking(FROM_HERE, base::BlockingType::kWillBlock);
  while (!operation(path)) {
    if (--tries <= 0) return false;
    base::PlatformThread::Sleep(pause);
  }
  return true;
}

void DeletePathIfOlderThan(base::TimeDelta max_age, const base::FilePath& path) {
  base::File::Info info;
  if (base::GetFileInfo(path, &info) &&
      (base::Time::Now() - info.creation_time).Magnitude() > max_age) {
    RetryFileOperation(&base::DeletePathRecursively, path);
  }
}

void DeleteDirectoriesOlderThan(const base::FilePath& root, const std::string& pattern,
                                base::TimeDelta max_age) {
  base::FileEnumerator(root, /*recursive=*/false, base::FileEnumerator::DIRECTORIES, pattern)
      .ForEach([max_age](const base::FilePath& path) { DeletePathIfOlderThan(max_age, path); });
}

}  // namespace update_client
