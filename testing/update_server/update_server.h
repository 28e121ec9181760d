#ifndef TESTING_UPDATE_SERVER_UPDATE_SERVER_H_
#define TESTING_UPDATE_SERVER_UPDATE_SERVER_H_

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/files/scoped_temp_dir.h"
#include "base/values/values.h"
#include "testing/package_maker/package_maker.h"
#include "testing/update_server/http_server.h"
#include "testing/update_server/release.h"

// An update server for tests. A test publishes releases, runs the code that contacts the server,
// and then checks which requests the server has received:
//
//   UpdateServer server;
//   server.Publish("com.example.notes", "2.0", MakePackage({{".install", script, 0755}}));
//   server.SpoilNextAnswer(Fault::kWrongProof);
//   ... two checks at server.url(): the first one fails, the second one leads to the update ...
//   EXPECT_EQ(server.downloads().size(), 1u);
//
// An update with other steps, such as a patch, lists its operations in a pipeline. Only protocol
// 4.0 has pipelines, so the test has to choose its layout:
//
//   server.AnswerIn(Layout::kProtocol40);
//   server.Publish(id, {.version = "2.0",
//                       .pipelines = {{"small", {server.Host("notes.xz", compressed),
//                                                {.type = "xz"},
//                                                {.type = "znx3", .in = package.sha256()}}}}});
namespace testing {

enum class Fault {
  kNoProof,
  kWrongProof,   // The proof is well-formed, but made with another key.
  kChangedBody,  // One byte is changed after the proof was made.
  kServerError,  // Status 500.
  kNotFound,     // Status 404.
  // See `Delivery` for the meaning of these.
  kSilence,
  kHangUp,
  kCutOff,
  kEndless,
  kHeld,
  kHeldMidway,
};

// All functions are thread-safe. Application ids match regardless of their case, and answers
// contain them as they were published.
class UpdateServer {
 public:
  explicit UpdateServer(const HttpServerOptions& options = {}, TestKey proof_key = TestKey::Ec());

  // The URL for update checks and pings. Any other POST request gets an empty answer.
  std::string url() const { return http_.Url("/update"); }
  const TestKey& proof_key() const { return proof_key_; }
  // The web server that receives the requests. Tests use it to wait for requests, to release
  // answers that are held back, and to get the authority's certificate.
  HttpServer& http() { return http_; }

  // Returns the settings for the file "test_settings.json" of a test updater, except for "root".
  // They make the updater use this server and trust `PublisherKey()`.
  base::Value::Dict SettingsForTestUpdater() const;

  // These functions publish updates and files. For an application that was never published, the
  // server answers "error-unknownApplication".

  // Offers `package` as a single download. `run` is the path of the installer in the package.
  void Publish(const std::string& app_id, const std::string& version, const Package& package,
               const std::string& run = "", const std::string& arguments = "");
  // Replaces what was published for this application before. `{}` means that there is no update.
  void Publish(const std::string& app_id, Release release);

  // Serves a file, and returns the operation that downloads it. The server supports range requests.
  Operation Host(const std::string& name, std::string content);
  // Serves the package, and returns the pipeline that downloads and installs it.
  Pipeline FullPipeline(const Package& package, const std::string& run = "",
                        const std::string& arguments = "");

  void AnswerIn(Layout layout);
  // Sets the day number that answers contain in "daystart". At first it is 7000. With std::nullopt,
  // answers have no "daystart".
  void SetDayNumber(std::optional<int> day);

  // These functions make the server misbehave. Each call changes one response. For example, two
  // calls of `SpoilNextAnswer` change the next two answers.
  //
  // An "answer" is the response to a POST request, such as an update check or a ping.
  // `ReplaceNextAnswer` adds a valid proof (see `MakeProof`) unless `answer` already has one.

  void SpoilNextAnswer(Fault fault);
  void ReplaceNextAnswer(HttpAnswer answer);
  void SpoilNextDownload(Fault fault);
  void ReplaceNextDownload(HttpAnswer answer);

  // These functions return what the server has received, in the order of arrival.

  // `checks` returns the "request" objects that contain an update check, and `pings` returns all
  // others.
  std::vector<base::Value::Dict> checks() const;
  std::vector<base::Value::Dict> pings() const;
  // The names of the files that clients have requested. Requests that use this server as a proxy
  // don't count.
  std::vector<std::string> downloads() const;

  // Calls `observer` with each request before the request is answered, on one of the server's
  // threads. For example, `observer` can end the run loop of a test when a download begins.
  void Observe(std::function<void(const HttpRequest&)> observer);

 private:
  using Change = std::function<void(const HttpRequest&, HttpAnswer&)>;

  HttpAnswer Answer(const HttpRequest& request);
  HttpAnswer AnswerPost(const HttpRequest& request) const;
  HttpAnswer AnswerDownload(const HttpRequest& request) const;
  std::vector<base::Value::Dict> Posts(bool with_update_check) const;

  const TestKey proof_key_;
  base::ScopedTempDir authority_directory_;

  std::mutex mutex_;
  struct Published {
    std::string app_id = {};
    Release release;
  };
  std::map<std::string, Published> releases_;  // The keys are application ids in lower case.
  std::map<std::string, std::shared_ptr<const std::string>> files_;
  Layout layout_ = Layout::kOfTheRequest;
  std::optional<int> day_number_ = 7000;
  std::deque<Change> answer_changes_;
  std::deque<Change> download_changes_;
  std::function<void(const HttpRequest&)> observer_;

  HttpServer http_;  // The last member, since its threads use the others.
};

// Returns the proof that a server with this key sends with the answer `body` to `request`. The
// proof has the form "SIGNATURE:HASH". SIGNATURE covers the request and the answer, and HASH is the
// SHA-256 of the request's body.
std::string MakeProof(const TestKey& key, const HttpRequest& request, std::string_view body);

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_UPDATE_SERVER_H_
