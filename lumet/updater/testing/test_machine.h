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

// An empty machine for the test process: a temporary directory, which this process uses in place of
// "/". Also provides a main sequence, a thread pool and the event history. There can only be one
// such object at a time.
class TestMachine {
 public:
  TestMachine();

  // Returns the scope whose updater this process can run: the System scope for root, and the User
  // scope for other users.
  static UpdaterScope scope();
  static bool IsRoot() { return scope() == UpdaterScope::kSystem; }

  // These functions return a path in the machine's root directory, and a path in the updater's
  // install directory.
  base::FilePath Path(std::string_view relative) const { return root_.GetPath().Append(relative); }
  static base::FilePath InstallPath(std::string_view relative);

  // Writes a file, and creates the missing directories above it. Returns `path`.
  static base::FilePath Put(const base::FilePath& path, std::string_view content, int mode = 0644);
  // Returns the content of a file, or an empty string if it doesn't exist.
  static std::string Read(const base::FilePath& path);
  // Returns the text of a property list that contains one string.
  static std::string PropertyList(const std::string& key, const std::string& value);

  // Returns all events with this `type` and `bound` (see history.h) that the event history contains
  // so far, in no particular order.
  static std::vector<base::Value::Dict> History(std::string_view type, std::string_view bound);

  // Calls `start` with a callback, and runs tasks on the main sequence until the callback has run.
  template <typename Start>
  static void Await(Start start) {
    base::TestFuture<> future;
    start(future.GetCallback());
    future.Wait();
  }
  // Calls `start` with a callback that has one parameter. Runs tasks on the main sequence until the
  // callback has run, and returns the value of its parameter.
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
