/*
 * Packs a deletion and its reply into one closure that can run on another sequence.
 */
#include "base/file_tasks/delete_file_callback.h"

#include <utility>

#include "base/files/file_util.h"
#include "base/task/bind_post_task.h"

namespace base {

OnceClosure GetDeleteFileCallback(const FilePath& path, OnceCallback<void(bool)> reply) {
  // Must happen before `run` does, because the current default runner may be a different one
  // there.
  if (reply) reply = BindPostTaskToCurrentDefault(std::move(reply));
  const auto run = [](const FilePath& path, OnceCallback<void(bool)> reply) {
    const bool is_gone = DeleteFile(path);
    if (reply) std::move(reply).Run(is_gone);
  };
  return BindOnce(run, path, std::move(reply));
}

}  // namespace base
