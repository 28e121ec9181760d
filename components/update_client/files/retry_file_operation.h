#ifndef COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_
#define COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_

#include <functional>
#include <string>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"

// Repeats file operations that may fail for a short time, and deletes what earlier runs have left
// behind. All functions block, possibly for seconds.
namespace update_client {

// Runs `operation` until it succeeds, but at most `tries` times, with `pause` between the tries.
// Returns whether it has succeeded.
bool RetryFileOperation(const std::function<bool(const base::FilePath&)>& operation,
                        const base::FilePath& path, int tries = 5,
                        base::TimeDelta pause = base::Seconds(1));

// Deletes `path` and everything in it if it was created more than `max_age` ago. Also deletes it if
// its creation time is more than `max_age` in the future, since the system clock must have been
// wrong then. Errors are ignored.
void DeletePathIfOlderThan(base::TimeDelta max_age, const base::FilePath& path);

// Calls `DeletePathIfOlderThan` for each directory directly in `root` whose name matches the shell
// pattern.
void DeleteDirectoriesOlderThan(const base::FilePath& root, const std::string& pattern,
                                base::TimeDelta max_age);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_
