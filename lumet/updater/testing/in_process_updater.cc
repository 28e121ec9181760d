/*
 * Runs the update service inside the test process against a local test server, and turns its
 * asynchronous calls into blocking ones. The constructor fills `constants`, `Start` builds the
 * configurator and then the service from them, and `Stop` takes both down again. A `Call` supplies
 * the callbacks for one request, collects the states, and runs a loop until the result is there.
 */
#include "lumet/updater/testing/in_process_updater.h"

#include <utility>

#include "base/values/json_reader.h"
#include "components/services/testing/in_process.h"

namespace updater {

UpdateService::StateChangeCallback Call::OnState() {
  // The callback points to this `Call`, which must stay in place until the result. A state that
  // comes after the result, or on another sequence than the one that called `OnState`, ends the
  // test process.
  return base::BindRepeating(
      [this, sequence = base::SequencedTaskRunner::GetCurrentDefault()](const UpdateState& state) {
        CHECK(!result_ && sequence->RunsTasksInCurrentSequence());
        states.push_back(state);
        // The state is stored first, so `react` already finds it in `last_state()`.
        if (react) react(state);
      });
}

UpdateService::Callback Call::OnResult() {
  return base::BindOnce([this](UpdateService_Result result) {
    result_ = result;
    // `quit_` is still empty if the result comes before `Wait`.
    if (quit_) quit_.Run();
  });
}

UpdateService_Result Call::Wait() {
  base::RunLoop loop;
  quit_ = loop.QuitClosure();
  // If the result is already there, nothing would quit the loop, so it must not run.
  if (!result_) loop.Run();
  return *result_;
}

InProcessUpdater::InProcessUpdater() {
  // Set here rather than in `Start`, so that a test can still change the constants in between.
  constants.update_server_urls = {GURL(server.url())};
  constants.proof_keys = {{1, server.proof_key().public_der()}};
  constants.publisher_key_hashes = {testing::PublisherKey().hash()};
  constants.startup_delay = constants.pause_after_uninstall = base::TimeDelta();
}

void InProcessUpdater::Start(std::string_view policies) {
  // The old prefs must be written and closed first, since they hold the lock that the new ones
  // need.
  Stop();
  // Text that isn't a valid JSON dictionary has no value, so the test fails here.
  constants.policies = base::JSONReader::ReadDict(policies, base::kJsonParseStrict).value();
  config = MakeConfigurator(CreateGlobalPrefsInternal(scope()), scope());
  service = MakeUpdateService(config, Migration());
}

void InProcessUpdater::Stop() {
  // Without a configurator nothing is open, so `Stop` can be called repeatedly, as the destructor
  // does after an explicit call.
  if (config) PrefsCommitPendingWrites(config->PrefStore());
  service.reset();
  config.reset();
  // Lets the tasks left by the service and the prefs finish before anything is opened again.
  base::TaskEnvironment::Flush();
}

base::scoped_refptr<Configurator> InProcessUpdater::MakeConfigurator(
    base::scoped_refptr<UpdaterPrefs> prefs, UpdaterScope scope) const {
  // Prefs that couldn't be opened are null; this stops the test at once.
  CHECK(prefs);
  return base::MakeRefCounted<Configurator>(std::move(prefs), constants, scope,
                                            update_client::testing::MakeInProcessUnzipperFactory(),
                                            update_client::testing::MakeInProcessPatcherFactory());
}

LegacyMigration InProcessUpdater::Migration() const {
  return base::BindRepeating(
      [this](UpdaterScope, base::RepeatingCallback<void(const RegistrationRequest&)> register_app) {
        for (const RegistrationRequest& ticket : legacy_tickets) register_app.Run(ticket);
        return true;
      });
}

std::string InProcessUpdater::VersionOf(const std::string& app_id) const {
  return data().GetProductVersion(app_id).GetString();
}

testing::Package InProcessUpdater::Publish(const std::string& app_id, const std::string& version,
                                           const std::string& script) {
  // The installer needs the executable mode, and "about" makes the packages of different
  // applications and versions differ.
  const testing::Package package = testing::MakePackage(
      {{".install", "#!/bin/sh\n" + script + "\n", 0755}, {"about", app_id + " " + version}});
  server.Publish(app_id, version, package);
  return package;
}

int InProcessUpdater::Register(const RegistrationRequest& request) {
  return AwaitValue<int>([&](auto done) { service->RegisterApp(request, std::move(done)); });
}

int InProcessUpdater::Register(const std::string& app_id, const std::string& version,
                               const base::FilePath& existence_checker) {
  RegistrationRequest request;
  request.app_id = app_id;
  request.version = version;
  request.existence_checker_path = existence_checker;
  return Register(request);
}

Call InProcessUpdater::Update(const std::string& app_id, UpdateService_Priority priority) {
  Call call;
  service->Update(app_id, "", priority, UpdateService_PolicySameVersionUpdate::kNotAllowed, "",
                  call.OnState(), call.OnResult());
  // The callbacks point to `call`, so it may be returned only after the result has come.
  call.Wait();
  return call;
}

Call InProcessUpdater::UpdateAll() {
  Call call;
  service->UpdateAll(call.OnState(), call.OnResult());
  call.Wait();
  return call;
}

void InProcessUpdater::RunPeriodicTasks() {
  Await([&](auto done) { service->RunPeriodicTasks(std::move(done)); });
}

}  // namespace updater
