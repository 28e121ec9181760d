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

// An update server for tests. One publishes to it, lets the code under test talk to it, and asks it
// what it has heard:
//
//   UpdateServer server;
//   server.Publish("com.example.notes", "2.0", MakePackage({{".install", script, 0755}}));
//   server.SpoilNextAnswer(Fault::kWrongProof);
//   ... two checks at server.url(), of which the second leads to the update ...
//   EXPECT_EQ(server.downloads().size(), 1u);
//
// Other ways to an update are spelled out, and need the layout that has pipelines:
//
//   server.AnswerIn(Layout::kProtocol40);
//   server.Publish(id, {.version = "2.0",
//                       .pipelines = {{"small", {server.Host("notes.xz", compressed),
//                                                {.type = "xz"},
//                                                {.type = "znx3", .in = package.sha256()}}}}});
namespace testing {

enum class Fault {
  kNoProof,
  kWrongProof,   // Well-formed, by another key.
  kChangedBody,  // One byte, after the proof was made.
  kServerError,  // Status 500.
  kNotFound,     // Status 404.
  // These are explained with `Delivery`.
  kSilence,
  kHangUp,
  kCutOff,
  kEndless,
  kHeld,
  kHeldMidway,
};

// Everything may be called on any thread. Ids of applications are compared without their case, and
// answers spell them as they were published.
class UpdateServer {
 public:
  explicit UpdateServer(const HttpServerOptions& options = {}, TestKey proof_key = TestKey::Ec());

  // Where checks and pings go. Posts that are neither get an empty answer.
  std::string url() const { return http_.Url("/update"); }
  const TestKey& proof_key() const { return proof_key_; }
  // All requests, the authority, waiting, and the release of answers that are held.
  HttpServer& http() { return http_; }

  // What "test_settings.json" needs, besides its "root", to make a test updater use this server and
  // trust `PublisherKey()`.
  base::Value::Dict SettingsForTestUpdater() const;

  // Publishing. An application that was never published is "error-unknownApplication".

  // Offers `package` as one download. `run` is the installer in it, with its `arguments`.
  void Publish(const std::string& app_id, const std::string& version, const Package& package,
               const std::string& run = "", const std::string& arguments = "");
  // Takes the place of what was published before. With `{}` there is no update.
  void Publish(const std::string& app_id, Release release);

  // Serves a file, also in ranges, and returns the operation that downloads it.
  Operation Host(const std::string& name, std::string content);
  // Hosts the package, and returns the pipeline that downloads and installs it.
  Pipeline FullPipeline(const Package& package, const std::string& run = "",
                        const std::string& arguments = "");

  void AnswerIn(Layout layout);
  // At first 7000. Without one the answers have no "daystart".
  void SetDayNumber(std::optional<int> day);

  // Misbehaving. Each call is for one request, after those that earlier calls are for. Answers are
  // those to posts, whether checks or pings. A replaced one gets a valid proof unless it has one.

  void SpoilNextAnswer(Fault fault);
  void ReplaceNextAnswer(HttpAnswer answer);
  void SpoilNextDownload(Fault fault);
  void ReplaceNextDownload(HttpAnswer answer);

  // What it has heard, in the order in which it came.

  // The "request" objects with an update check, and those without.
  std::vector<base::Value::Dict> checks() const;
  std::vector<base::Value::Dict> pings() const;
  // The names of the files that were asked for.
  std::vector<std::string> downloads() const;

  // For tests that can't block: `observer` gets each request before it is answered, on one of the
  // server's threads.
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
  std::map<std::string, Published> releases_;  // By the ids in lower case.
  std::map<std::string, std::shared_ptr<const std::string>> files_;
  Layout layout_ = Layout::kOfTheRequest;
  std::optional<int> day_number_ = 7000;
  std::deque<Change> answer_changes_;
  std::deque<Change> download_changes_;
  std::function<void(const HttpRequest&)> observer_;

  HttpServer http_;  // The last member: its threads use the others.
};

// The proof that `key` gives for `body` as the answer to a signed request: "SIGNATURE:HASH".
std::string MakeProof(const TestKey& key, const HttpRequest& request, std::string_view body);

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_UPDATE_SERVER_H_
