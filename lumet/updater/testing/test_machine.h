#ifndef LUMET_UPDATER_TESTING_TEST_MACHINE_H_
#define LUMET_UPDATER_TESTING_TEST_MACHINE_H_

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/files/scoped_temp_dir.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/values/values.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// An empty machine for this process, with a main sequence, a thread pool and a history. One at a
// time.
class TestMachine {
 public:
  TestMachine();

  // The one that this process's user may serve.
  static UpdaterScope scope();
  static bool IsRoot() { return scope() == UpdaterScope::kSystem; }

  // Below the machine's root, and below the scope's install directory.
  base::FilePath Path(std::string_view relative) const { return root_.GetPath().Append(relative); }
  static base::FilePath InstallPath(std::string_view relative);

  // Makes the directories above the file as well. Returns `path`.
  static base::FilePath Put(const base::FilePath& path, std::string_view content, int mode = 0644);
  // Empty if there is no such file.
  static std::string Read(const base::FilePath& path);
  // The text of a property list with one string.
  static std::string PropertyList(const std::string& key, const std::string& value);

  // The records of this type and bound that were written so far, in no particular order.
  static std::vector<base::Value::Dict> History(std::string_view type, std::string_view bound);

  // Hands `start` a callback, and runs the main sequence until that has run.
  template <typename Start>
  static void Await(Start start) {
    base::TestFuture<> future;
    start(future.GetCallback());
    future.Wait();
  }
  // The same for a callback that takes an `Argument`, which is returned.
  template <typename Argument, typename Start>
  static std::decay_t<Argument> AwaitValue(Start start) {
    base::TestFuture<Argument> future;
    start(future.GetCallback());
    return future.Get();
  }

 private:
  base::ScopedTempDir root_;
  base::TaskEnvironment tasks_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_TEST_MACHINE_H_
