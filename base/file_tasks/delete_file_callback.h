#ifndef BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_
#define BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_

#include "base/files/file_path.h"
#include "base/functional/callback.h"

namespace base {

// A task that calls `DeleteFile`, for any sequence that may block. `reply`, if there is one, gets
// the result on the sequence that calls this.
OnceClosure GetDeleteFileCallback(const FilePath& path, OnceCallback<void(bool)> reply = nullptr);

}  // namespace base

#endif  // BASE_FILE_TASKS_DELETE_FILE_CALLBACK_H_
