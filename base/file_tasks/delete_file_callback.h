#ifndef BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_
#define BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_

#include "base/files/file_path.h"
#include "base/functional/callback.h"

namespace base {

// Returns a task that calls `DeleteFile(path)`. It can run on any sequence that allows blocking.
// Then `reply`, which may be null, gets the result. `reply` runs on the sequence that has called
// `GetDeleteFileCallback`.
OnceClosure GetDeleteFileCallback(const FilePath& path, OnceCallback<void(bool)> reply = nullptr);

}  // namespace base

#endif  // BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_
