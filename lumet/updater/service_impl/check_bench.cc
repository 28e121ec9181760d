// Compares one update check of 1,000 applications to ten checks of 100 applications. Each
// application has its own policy. The ratio shows whether the time grows faster than the number of
// applications.

#include <string>

#include "base/values/json_writer.h"
#include "lumet/updater/testing/in_process_updater.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "testing/bench.h"

namespace updater {
namespace {

// Creates an updater with `app_count` registered applications. It has its own prefs, in the
// directory of `version`.
base::scoped_refptr<UpdateService> MakeUpdater(InProcessUpdater& machine, int app_count,
                                               const std::string& version) {
  SetUpdaterVersionForTests(version);
  std::vector<std::string> ids = {kUpdaterAppId};
  for (int i = 1; i < app_count; ++i) ids.push_back("com.example.app" + std::to_string(i));
  base::Value::Dict policies;
  for (const std::string& id : ids)
    policies.Set(id, base::Value::Dict().Set("update", 1).Set("target_channel", "beta"));
  machine.constants.policies = base::Value::Dict().Set("application_settings", std::move(policies));

  const UpdaterScope scope = machine.scope();
  machine.service = MakeUpdateService(machine.MakeConfigurator(CreateLocalPrefs(scope), scope),
                                      machine.Migration());
  for (const std::string& id : ids) {
    machine.Register(id, "1.0");
    machine.server.Publish(id, {});
  }
  base::TaskEnvironment::Flush();
  return machine.service;
}

void CheckAll(InProcessUpdater& machine, base::scoped_refptr<UpdateService> service, int times) {
  machine.service = std::move(service);
  for (int i = 0; i < times; ++i) {
    Call call = machine.UpdateAll();
    CHECK(call.Wait() == UpdateService_Result::kSuccess &&
          call.last_state().state == UpdateState_State::kNoUpdate);
  }
  // Wait until the thread pool has written the prefs and the history, since this is part of the
  // work.
  base::TaskEnvironment::Flush();
}

}  // namespace
}  // namespace updater

int main() {
  updater::InProcessUpdater machine;
  const auto large = updater::MakeUpdater(machine, 1000, "10.1");
  const auto small = updater::MakeUpdater(machine, 100, "10.2");
  testing::CompareWith(
      "ten checks of 100", [&] { updater::CheckAll(machine, large, 1); },
      [&] { updater::CheckAll(machine, small, 10); });
}
