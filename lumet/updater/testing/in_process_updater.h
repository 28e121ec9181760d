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

// What a caller of the update service hears.
class Call {
 public:
  UpdateService::StateChangeCallback OnState();
  UpdateService::Callback OnResult();

  // Runs the main sequence until there is a result.
  UpdateService_Result Wait();

  // kUnknown if there was none.
  UpdateState last_state() const { return states.empty() ? UpdateState() : states.back(); }

  std::vector<UpdateState> states;
  std::function<void(const UpdateState&)> react;  // To each state, if set.

 private:
  std::optional<UpdateService_Result> result_;
  base::RepeatingClosure quit_;
};

// The whole update service in this process, on a machine and with an update server of its own:
//
//   Start();
//   Register("com.example.notes", "1.0");
//   Publish("com.example.notes", "2.0");
//   EXPECT_EQ(Update("com.example.notes").last_state().state, UpdateState_State::kUpdated);
class InProcessUpdater : public TestMachine {
 public:
  InProcessUpdater();
  ~InProcessUpdater() { Stop(); }

  // Opens the prefs and makes the service, in place of one that runs. `constants` count as they are
  // then, with this JSON text as their policies.
  void Start(std::string_view policies = "{}");
  // Lets go of all that, with the prefs on the disk.
  void Stop();

  base::scoped_refptr<Configurator> MakeConfigurator(base::scoped_refptr<UpdaterPrefs> prefs,
                                                     UpdaterScope scope) const;
  // Finds `legacy_tickets`.
  LegacyMigration Migration() const;
  PersistedData& data() const { return *config->UpdaterPersistedData(); }
  // The registered one, or "invalid".
  std::string VersionOf(const std::string& app_id) const;

  // Offers a package whose installer is this shell script.
  testing::Package Publish(const std::string& app_id, const std::string& version,
                           const std::string& script = "exit 0");

  // These wait for the answer.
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
