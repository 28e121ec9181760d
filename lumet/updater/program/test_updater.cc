// The updater for tests and demonstrations, which is never installed on a real machine. It works
// below a directory that stands in for the machine's root, trusts other servers and keys, and has
// roles of its own. What it can do besides is what the installed program can.
// Where and with whom is said in lumet/updater/testing/test_settings.h.

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/roles/updater_main.h"
#include "lumet/updater/testing/test_settings.h"

namespace updater {
namespace {

// Ends at once with the exit code that its switch gives.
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

constexpr Role kTestRoles[] = {
    {"test-exit", [] { return base::scoped_refptr<App>(new AppTestExit); }},
    {"test-crash", [] { return base::scoped_refptr<App>(new AppTestCrash); }},
};

}  // namespace
}  // namespace updater

int main(int argc, char** argv) {
  updater::ApplyTestSettings();
  return updater::UpdaterMain(argc, argv, updater::kTestRoles);
}
