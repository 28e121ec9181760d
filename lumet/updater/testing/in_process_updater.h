#ifndef LUMET_UPDATER_TESTING_IN_PROCESS_UPDATER_H_
#define LUMET_UPDATER_TESTING_IN_PROCESS_UPDATER_H_

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lumet/updater/service_impl/services.h"
#include "lumet/updater/testing/test_machine.h"
#include "testing/update_server/update_server.h"

namespace updater {

// Receives the states and the result of one call of the update service.
class Call {
 public:
  UpdateService::StateChangeCallback OnState();
  UpdateService::Callback OnResult();

  // Runs tasks on the main sequence until the result arrives, and returns it.
  UpdateService_Result Wait();

  // Returns the last state, or an empty one with `kUnknown` if there was none.
  UpdateState last_state() const { return states.empty() ? UpdateState() : states.back(); }

  std::vector<UpdateState> states;
  std::function<void(const UpdateState&)> react;  // If set, it is called with each state.

 private:
  std::optional<UpdateService_Result> result_;
  base::RepeatingClosure quit_;
};

// Runs the whole update service in the test process, on a `TestMachine` and with a test server:
//
//   Start();
//   Register("com.example.notes", "1.0");
//   Publish("com.example.notes", "2.0");
//   EXPECT_EQ(Update("com.example.notes").last_state().state, UpdateState_State::kUpdated);
class InProcessUpdater : public TestMachine {
 public:
  InProcessUpdater();
  ~InProcessUpdater() { Stop(); }

  // Opens the prefs and creates the service. If there is one already, stops it first. Set
  // `constants` before this call. `policies` is the policy dictionary as JSON text.
  void Start(std::string_view policies = "{}");
  // Writes the prefs to the disk, closes them, and destroys the service.
  void Stop();

  base::scoped_refptr<Configurator> MakeConfigurator(base::scoped_refptr<UpdaterPrefs> prefs,
                                                     UpdaterScope scope) const;
  // Returns a function that imports the registrations in `legacy_tickets`.
  LegacyMigration Migration() const;
  PersistedData& data() const { return *config->UpdaterPersistedData(); }
  // Returns the registered version of an application, or "invalid" if it has none.
  std::string VersionOf(const std::string& app_id) const;

  // Publishes a package whose installer is the shell script `script`. Returns the package.
  testing::Package Publish(const std::string& app_id, const std::string& version,
                           const std::string& script = "exit 0");

  // These functions call the service and wait for the result.
  int Register(const RegistrationRequest& request);
  int Register(const std::string& app_id, const std::string& version,
               const base::FilePath& existence_checker = {});
  Call Update(const std::string& app_id,
              UpdateService_Priority priority = UpdateService_Priority::kForeground);
  Call UpdateAll();
  void RunPeriodicTasks();

  testing::UpdateServer server;
  ExternalConstants constants;
  std::vector<RegistrationRequest> legacy_tickets;
  base::scoped_refptr<Configurator> config;
  base::scoped_refptr<UpdateService> service;
};

}  // namespace updater

#endif  // LUMET_UPDATER_TESTING_IN_PROCESS_UPDATER_H_
