#ifndef LUMET_UPDATER_ENGINE_TESTS_UPDATE_FIXTURE_H_
#define LUMET_UPDATER_ENGINE_TESTS_UPDATE_FIXTURE_H_

#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/values/json_writer.h"
#include "components/update_client/testing/engine_fixture.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/engine_tests/test_configurator.h"

namespace update_client {

inline constexpr char kNotes[] = "com.example.Notes";
inline constexpr char kMail[] = "com.example.mail";

// The parameter of a `ZnxDataCallback` that receives the descriptions of the applications.
using RecordsCallback = base::OnceCallback<void(const std::vector<std::optional<ZnxComponent>>&)>;

// Installs nothing, but records the parameters of each call.
class RecordingInstaller : public Installer {
 public:
  struct Call {
    std::string version;  // The content of the file "version" in the package.
    std::string verified_contents;
    std::string public_key;
    std::optional<InstallParams> params;
  };

  void Install(const base::FilePath& directory, const std::string& public_key,
               std::optional<InstallParams> params, ProgressCallback progress,
               Callback done) override {
    Call call = {"", "", public_key, std::move(params)};
    base::ReadFileToString(directory.Append("version"), &call.version);
    base::ReadFileToString(directory.Append("_metadata/verified_contents.json"),
                           &call.verified_contents);
    {
      const std::lock_guard lock(mutex_);
      calls_.push_back(std::move(call));
    }
    progress.Run(40);
    progress.Run(150);
    std::move(done).Run(result);
    progress.Run(99);
  }
  std::optional<base::FilePath> GetInstalledFile(const std::string& file) override {
    if (file == "missing") return std::nullopt;
    return base::FilePath("/installed").Append(file);
  }

  std::vector<Call> TakeCalls() {
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
  }

  InstallerResult result;

 private:
  std::mutex mutex_;
  std::vector<Call> calls_;
};

// Returns a package that contains `version`. Packages of different versions have most of their
// content in common, so that patches are small.
inline ::testing::Package PackageOf(const std::string& version,
                                    const ::testing::PackageOptions& options = {}) {
  std::string text;
  for (int line = 0; line < 2000; ++line) text += std::to_string(line * line) + "\n";
  return ::testing::MakePackage({{"version", version}, {"data/text", text + version}}, options);
}

// A fixture with an update client, a test server, and two applications with version 1.0. The server
// doesn't know these applications until the test publishes them.
class UpdateFixture : public EngineFixture {
 protected:
  explicit UpdateFixture(const ::testing::HttpServerOptions& options = {}) : server_(options) {
    for (const char* id : {kNotes, kMail}) {
      ZnxComponent& record = records_[id];
      record.app_id = id;
      record.version = base::Version("1.0");
      record.installer = installer_;
      record.requires_network_encryption = false;
    }
  }
  ~UpdateFixture() override {
    client_ = nullptr;
    base::TaskEnvironment::Flush();
    EXPECT_TRUE(config_->HasOneRef()) << "something of the engine keeps itself alive";
    EXPECT_EQ(List("tmp"), files_of_server_);
  }

  ZnxDataCallback Records() {
    return base::BindOnce([this](const Names& ids, RecordsCallback answer) {
      std::vector<std::optional<ZnxComponent>> found(ids.size());
      for (size_t i = 0; i < ids.size(); ++i) {
        if (records_.contains(ids[i])) found[i] = records_[ids[i]];
      }
      std::move(answer).Run(found);
    });
  }
  ZnxStateChangeCallback Recorder() {
    return base::BindRepeating([this](const ZnxUpdateItem& item) { items_.push_back(item); });
  }

  // Clears `items_`, updates the applications, and waits for the result. By default, the request
  // has version 4.0 of the protocol. The updater itself checks for updates with `kDefaultLegacy`,
  // which is version 3.1.
  UpdateClientError Update(const Names& ids, UpdateServerType type = UpdateServerType::kDefault,
                           bool is_foreground = false) {
    items_.clear();
    base::TestFuture<UpdateClientError> result;
    client_->Update(ids, Records(), Recorder(), is_foreground, type, result.GetCallback());
    return result.Get();
  }
  // Updates only `kNotes`. Returns the error that was reported with the last state, or an empty one
  // after a success.
  CategorizedError UpdateNotes() {
    EXPECT_EQ(Update({kNotes}), UpdateClientError::kNone);
    EXPECT_EQ(List("tmp"), files_of_server_);
    const ZnxUpdateItem last = Last(kNotes);
    EXPECT_EQ(last.state,
              last.error().is_error() ? ComponentStatus::kUpdateError : ComponentStatus::kUpdated);
    return last.error();
  }

  ZnxUpdateItem Last(const std::string& id) const {
    const auto found = std::ranges::find(items_.rbegin(), items_.rend(), id, &ZnxUpdateItem::id);
    EXPECT_NE(found, items_.rend()) << id;
    return found == items_.rend() ? ZnxUpdateItem() : *found;
  }
  // Returns the states of an application in their order, without repetitions.
  std::vector<ComponentStatus> States(const std::string& id) const {
    std::vector<ComponentStatus> states;
    for (const ZnxUpdateItem& item : items_) {
      if (item.id == id && (states.empty() || states.back() != item.state))
        states.push_back(item.state);
    }
    return states;
  }

  // Returns an application from a request in version 3.1 or 4.0 of the protocol.
  static base::Value::Dict AppOf(const base::Value::Dict& request, size_t index = 0) {
    const base::Value::List* apps = request.FindList(request.contains("app") ? "app" : "apps");
    return (*apps)[index].GetDict().Clone();
  }
  static std::string Json(const base::Value* value) {
    return value ? base::WriteJson(*value).value() : "absent";
  }
  // Returns the events of the last ping as strings. For example, "p:14" is an event of type 14 for
  // the pipeline "p", and "p:14!404" reports that it has failed with the error code 404.
  Names Events() const {
    const std::vector<base::Value::Dict> pings = server_.pings();
    if (pings.empty()) return {};
    Names events;
    const base::Value::Dict app = AppOf(pings.back());
    for (const base::Value& value : *app.FindList(app.contains("event") ? "event" : "events")) {
      const base::Value::Dict& event = value.GetDict();
      const std::string* pipeline = event.FindString("pipeline_id");
      events.push_back((pipeline ? *pipeline + ":" : "") + Json(event.Find("eventtype")));
      if (event.FindInt("eventresult") != 1) events.back() += "!" + Json(event.Find("errorcode"));
    }
    return events;
  }

  UpdateClientPersistedDataInterface& data() { return *config_->EnginePersistedData(); }

  ::testing::UpdateServer server_;
  const Names files_of_server_ = List("tmp");
  const base::scoped_refptr<TestConfigurator> config_ =
      base::MakeRefCounted<TestConfigurator>(Path(""), server_);
  base::scoped_refptr<UpdateClient> client_ = CreateUpdateClient(config_);
  const base::scoped_refptr<RecordingInstaller> installer_ =
      base::MakeRefCounted<RecordingInstaller>();
  std::map<std::string, ZnxComponent> records_;
  std::vector<ZnxUpdateItem> items_;
};

}  // namespace update_client

#endif  // LUMET_UPDATER_ENGINE_TESTS_UPDATE_FIXTURE_H_
