// The updater for tests and demonstrations. It does what the installed program does, but below a
// directory that stands in for "/", and it trusts other servers and keys. The directory, the
// servers and the keys are named in the file "test_settings.json" beside the program (see
// lumet/updater/testing/test_settings.h). The program also has some roles that only tests need. It
// must never be installed on a real machine.

#include <stdlib.h>

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "base/functional/bind.h"
#include "base/strings/string_number_conversions.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/roles/updater_main.h"
#include "lumet/updater/testing/test_settings.h"

namespace updater {
namespace {

// Ends at once, with the exit code that is the value of the switch "test-exit".
class AppTestExit : public App {
  ~AppTestExit() override = default;
  void FirstTaskRun() override {
    int exit_code = 0;
    base::StringToInt(base::CommandLine::ForCurrentProcess()->GetSwitchValueASCII("test-exit"),
                      &exit_code);
    Shutdown(exit_code);
  }
};

class AppTestCrash : public App {
  ~AppTestCrash() override = default;
  void FirstTaskRun() override {
    const bool works = false;
    CHECK_LOGGED(works) << "as asked for";
  }
};

// Frees a block twice, on a thread of the pool.
class AppTestDoubleFree : public App {
  ~AppTestDoubleFree() override = default;
  void FirstTaskRun() override {
    base::ThreadPool::PostTask(FROM_HERE, {}, base::BindOnce([] {
                                 // No other thread allocates a block of this size. If another
                                 // thread got the block between the two calls of `free`, the heap
                                 // wouldn't notice the double free.
                                 void* volatile const block = malloc(20000);
                                 free(block);
                                 free(block);
                               }));
  }
};

constexpr Role kTestRoles[] = {
    {"test-exit", [] { return base::scoped_refptr<App>(new AppTestExit); }},
    {"test-crash", [] { return base::scoped_refptr<App>(new AppTestCrash); }},
    {"test-double-free", [] { return base::scoped_refptr<App>(new AppTestDoubleFree); }},
};

}  // namespace
}  // namespace updater

int main(int argc, char** argv) {
  updater::ApplyTestSettings();
  return updater::UpdaterMain(argc, argv, updater::kTestRoles);
}
