#ifndef COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_
#define COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_

#include <functional>
#include <string>

#include "base/core/time_delta.h"
#include "base/files/file_path.h"

// File operations that may fail for a while, and the deletion of what earlier runs left behind. All
// of them block, for seconds if need be.
namespace update_client {

// Runs `operation` until it succeeds, at most `tries` times, with `pause` between two tries.
// Returns whether it has succeeded.
bool RetryFileOperation(const std::function<bool(const base::FilePath&)>& operation,
                        const base::FilePath& path, int tries = 5,
                        base::TimeDelta pause = base::Seconds(1));

// Deletes `path` with all that is in it if it was made more than `max_age` ago, or seems to be made
// as long from now, since the clock was ahead then. What can't be deleted stays, and nobody hears
// of it.
void DeletePathIfOlderThan(base::TimeDelta max_age, const base::FilePath& path);

// The same for each directory directly inside `root` whose name matches the shell pattern.
void DeleteDirectoriesOlderThan(const base::FilePath& root, const std::string& pattern,
                                base::TimeDelta max_age);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_FILES_RETRY_FILE_OPERATION_H_
