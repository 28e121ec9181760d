/*
 * Answers update requests and downloads from what a test has published, and falsifies single
 * responses on demand. `Answer` runs on the web server's threads: it passes POST requests to
 * `AnswerPost`, which builds and signs the JSON answer, and all others to `AnswerDownload`. Then
 * it applies the oldest queued change for that kind of response. `mutex_` guards the releases,
 * files, settings and queues, and `Answer` holds it while the two functions read them. `checks`,
 * `pings` and `downloads` are derived from the requests that `http_` records.
 */
#include "testing/update_server/update_server.h"

#include <stdio.h>

#include <algorithm>
#include <filesystem>

#include "base/core/check.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"

namespace testing {
namespace {

using Dict = base::Value::Dict;
using List = base::Value::List;

constexpr char kProofHeader[] = "X-Cup-Server-Proof";
constexpr std::string_view kFilesPath = "/files/";
constexpr char kAuthorityFile[] = "authority.pem";

// Returns the first value with this name, or an empty text if there is none. The value isn't
// percent-decoded.
std::string QueryValue(const HttpRequest& request, std::string_view name) {
  base::StringPairs pairs;
  base::SplitStringIntoKeyValuePairs(request.query(), '=', '&', &pairs);
  for (const auto& [key, value] : pairs)
    if (key == name) return value;
  return "";
}

void AddProof(const TestKey& key, const HttpRequest& request, HttpAnswer& answer) {
  // Only requests with "cup2key" get a proof. An existing proof is kept, so an answer from a test
  // can bring its own.
  if (QueryValue(request, "cup2key").empty() || answer.headers.contains(kProofHeader)) return;
  answer.headers.emplace(kProofHeader, MakeProof(key, request, answer.body));
}

// Runs after the proof was added, so a fault such as `kChangedBody` leaves a proof that no longer
// fits the body.
void Spoil(Fault fault, const HttpRequest& request, HttpAnswer& answer) {
  const auto deliver = [&answer](Delivery delivery) { answer.delivery = delivery; };
  switch (fault) {
    case Fault::kNoProof:
      answer.headers.erase(kProofHeader);
      return;
    case Fault::kWrongProof:
      // Without this, `AddProof` would find the old proof and keep it.
      answer.headers.erase(kProofHeader);
      return AddProof(TestKey::Ec(), request, answer);
    case Fault::kChangedBody:
      // `shared_body` is constant and also used for other downloads, so the change is made in a
      // copy. Resetting the pointer makes the server send `body`.
      if (answer.shared_body) answer.body = *std::exchange(answer.shared_body, nullptr);
      // Flips the lowest bit of the middle byte, such as the one at index 5 of 10. The length
      // stays the same, so only a check of the content can notice it. An empty body stays as it
      // is.
      if (!answer.body.empty()) answer.body[answer.body.size() / 2] ^= 1;
      return;
    case Fault::kServerError:
      // Replaces the whole answer, including its headers and thus the proof.
      answer = {.status = 500};
      return;
    case Fault::kNotFound:
      answer = {.status = 404};
      return;
    case Fault::kSilence:
      return deliver(Delivery::kSilence);
    case Fault::kHangUp:
      return deliver(Delivery::kHangUp);
    case Fault::kCutOff:
      return deliver(Delivery::kCutOff);
    case Fault::kEndless:
      return deliver(Delivery::kEndless);
    case Fault::kHeld:
      return deliver(Delivery::kHeld);
    case Fault::kHeldMidway:
      return deliver(Delivery::kHeldMidway);
  }
}

// Returns std::nullopt if the POST request is neither an update check nor a ping.
std::optional<Dict> ReadUpdateRequest(const HttpRequest& request) {
  std::optional<Dict> document = base::JSONReader::ReadDict(request.body, base::kJsonParseStrict);
  if (!document || !document->FindDict("request")) return std::nullopt;
  return std::move(*document->FindDict("request"));
}

bool IsProtocol31(const Dict& request) {
  return request.FindString("protocol") && *request.FindString("protocol") == "3.1";
}

// The pointers refer to parts of `request`, which must outlive them. Entries without a text as
// "appid" are skipped, so callers can use that member without a check.
std::vector<const Dict*> AppsOf(const Dict& request) {
  std::vector<const Dict*> apps;
  if (const List* list = request.FindList(IsProtocol31(request) ? "app" : "apps"))
    for (const base::Value& app : *list)
      if (app.GetIfDict() && app.GetDict().FindString("appid")) apps.push_back(&app.GetDict());
  return apps;
}

// Supports ranges of the forms "bytes=5-" and "bytes=5-9".
HttpAnswer AnswerRange(const std::string& range, const std::string& content) {
  // For "bytes=5-", sscanf sets only `first`, and `last` keeps its maximum until it is limited to
  // the end. With 10 bytes of content, this gives "bytes 5-9/10" and a body of 5 bytes.
  size_t first = 0, last = SIZE_MAX;
  // Empty content always ends here, since `first` can't be below 0. So the subtraction of 1 from
  // the size below can't wrap around.
  if (sscanf(range.c_str(), "bytes=%zu-%zu", &first, &last) < 1 || first >= content.size() ||
      last < first)
    return {.status = 416};
  last = std::min(last, content.size() - 1);
  return {.status = 206,
          .headers = {{"Content-Range",
                       base::StringPrintf("bytes %zu-%zu/%zu", first, last, content.size())}},
          .body = content.substr(first, last - first + 1)};
}

}  // namespace

std::string MakeProof(const TestKey& key, const HttpRequest& request, std::string_view body) {
  // The client has to join the two hashes and the "cup2key" value in the same order. Because that
  // value is included, the proof doesn't fit a request with another one.
  const std::string digest =
      Sha256(Sha256(request.body) + Sha256(body) + QueryValue(request, "cup2key"));
  return base::HexEncodeLower(base::AsByteSpan(key.Sign(digest))) + ":" + Sha256Hex(request.body);
}

UpdateServer::UpdateServer(const HttpServerOptions& options, TestKey proof_key)
    : proof_key_(std::move(proof_key)),
      http_([this](const HttpRequest& request) { return Answer(request); }, options) {
  // Without "https" the directory is never created, which is how `SettingsForTestUpdater` knows
  // that there is no authority.
  if (!options.https) return;
  // Updaters need the file with the authority's certificate, and may run as other users. These
  // users can't enter root's own temporary folder, so create the file in the folder that all users
  // share.
  CHECK(authority_directory_.CreateUniqueTempDirUnderPath(
      base::FilePath(std::filesystem::temp_directory_path().string())));
  const base::FilePath file = authority_directory_.GetPath().Append(kAuthorityFile);
  // Other users need both permissions: 0755 to enter the directory, and 0644 to read the file.
  CHECK(base::WriteFile(file, http_.authority_pem()) && base::SetPosixFilePermissions(file, 0644) &&
        base::SetPosixFilePermissions(file.DirName(), 0755));
}

Dict UpdateServer::SettingsForTestUpdater() const {
  Dict settings = Dict()
                      .Set("update_server", url())
                      .Set("proof_key", base::HexEncodeLower(proof_key_.public_der()))
                      .Set("publisher_key_hash", base::HexEncodeLower(PublisherKey().hash()));
  if (authority_directory_.IsValid())
    settings.Set("tls_authority", authority_directory_.GetPath().Append(kAuthorityFile).value());
  return settings;
}

void UpdateServer::Publish(const std::string& app_id, const std::string& version,
                           const Package& package, const std::string& run,
                           const std::string& arguments) {
  // `FullPipeline` locks `mutex_` through `Host`, so it has to finish before the other overload
  // takes the same lock.
  Publish(app_id, {.version = version, .pipelines = {FullPipeline(package, run, arguments)}});
}

void UpdateServer::Publish(const std::string& app_id, Release release) {
  const std::lock_guard lock(mutex_);
  // The lower-case key makes lookups ignore case, while the original spelling is kept for the
  // answers.
  releases_[base::ToLowerASCII(app_id)] = {app_id, std::move(release)};
}

Operation UpdateServer::Host(const std::string& name, std::string content) {
  // The hash and the size must be taken before `content` is moved away below.
  Operation download = {.type = "download",
                        .out = Sha256Hex(content),
                        .size = static_cast<int64_t>(content.size()),
                        .urls = {http_.Url(base::StrCat({kFilesPath, name}))}};
  const std::lock_guard lock(mutex_);
  // Replaces a file of the same name. Downloads that have already begun keep the old content alive
  // through their own pointer.
  files_[name] = std::make_shared<const std::string>(std::move(content));
  return download;
}

Pipeline UpdateServer::FullPipeline(const Package& package, const std::string& run,
                                    const std::string& arguments) {
  // The name comes from the hash, so different packages get different URLs and don't replace each
  // other. The same hash links the steps: it is the output of the download and the input of
  // "znx3".
  const std::string hash = package.sha256();
  return {"full",
          {Host(hash.substr(0, 16) + ".znx3", package.bytes),
           {.type = "znx3", .in = hash, .path = run, .arguments = arguments}}};
}

void UpdateServer::AnswerIn(Layout layout) {
  const std::lock_guard lock(mutex_);
  layout_ = layout;
}

void UpdateServer::SetDayNumber(std::optional<int> day) {
  const std::lock_guard lock(mutex_);
  day_number_ = day;
}

void UpdateServer::SpoilNextAnswer(Fault fault) {
  const std::lock_guard lock(mutex_);
  // Binds only the fault. The request and the answer are passed when `Answer` runs the change.
  answer_changes_.push_back(std::bind_front(Spoil, fault));
}

void UpdateServer::ReplaceNextAnswer(HttpAnswer answer) {
  const std::lock_guard lock(mutex_);
  // The proof depends on the request, so it can't be made before one arrives. This runs while
  // `Answer` holds `mutex_`, so it must not lock it again.
  answer_changes_.push_back([this, answer](const HttpRequest& request, HttpAnswer& replaced) {
    replaced = answer;
    AddProof(proof_key_, request, replaced);
  });
}

void UpdateServer::SpoilNextDownload(Fault fault) {
  const std::lock_guard lock(mutex_);
  download_changes_.push_back(std::bind_front(Spoil, fault));
}

void UpdateServer::ReplaceNextDownload(HttpAnswer answer) {
  const std::lock_guard lock(mutex_);
  download_changes_.push_back(
      [answer](const HttpRequest&, HttpAnswer& replaced) { replaced = answer; });
}

std::vector<Dict> UpdateServer::checks() const { return Posts(/*with_update_check=*/true); }

std::vector<Dict> UpdateServer::pings() const { return Posts(/*with_update_check=*/false); }

// Contains a name once for each request, so a download that is resumed with a range appears twice.
// Names of files that don't exist are included too.
std::vector<std::string> UpdateServer::downloads() const {
  std::vector<std::string> names;
  for (const HttpRequest& request : http_.requests())
    if (request.path().starts_with(kFilesPath))
      names.push_back(request.path().substr(kFilesPath.size()));
  return names;
}

void UpdateServer::Observe(std::function<void(const HttpRequest&)> observer) {
  const std::lock_guard lock(mutex_);
  observer_ = std::move(observer);
}

HttpAnswer UpdateServer::Answer(const HttpRequest& request) {
  // The lock covers building the answer and taking the change, so simultaneous requests never
  // share one change.
  std::unique_lock lock(mutex_);
  const bool is_post = request.method == "POST";
  HttpAnswer answer = is_post ? AnswerPost(request) : AnswerDownload(request);
  if (std::deque<Change>& changes = is_post ? answer_changes_ : download_changes_;
      !changes.empty()) {
    changes.front()(request, answer);
    changes.pop_front();
  }
  // The observer is copied and then called without the lock, so it can itself call functions such
  // as `Publish` without a deadlock.
  const auto observer = observer_;
  lock.unlock();
  if (observer) observer(request);
  return answer;
}

HttpAnswer UpdateServer::AnswerPost(const HttpRequest& post) const {
  const std::optional<Dict> request = ReadUpdateRequest(post);
  // This answer has the status 200, but no body and no proof.
  if (!request) return {};
  const bool is_31 =
      layout_ == Layout::kOfTheRequest ? IsProtocol31(*request) : layout_ == Layout::kProtocol31;

  // Its `app_id` is empty, so the answer for an unknown application keeps the id that the client
  // sent.
  const Published unknown = {.release = {.status = "error-unknownApplication"}};
  List apps;
  for (const Dict* app : AppsOf(*request)) {
    const auto found = releases_.find(base::ToLowerASCII(*app->FindString("appid")));
    // Both alternatives are constant objects, so this binds a reference and copies no release. It
    // stays valid because `Answer` holds the lock.
    const auto& [app_id, release] = found == releases_.end() ? unknown : found->second;
    Dict answer = AnswerForApp(*app, release, is_31 ? Layout::kProtocol31 : Layout::kProtocol40);
    if (!app_id.empty()) answer.Set("appid", app_id);
    apps.Append(std::move(answer));
  }
  Dict response =
      Dict().Set("protocol", is_31 ? "3.1" : "4.0").Set(is_31 ? "app" : "apps", std::move(apps));
  if (day_number_) response.Set("daystart", Dict().Set("elapsed_days", *day_number_));

  // With this first line the body isn't valid JSON, so clients have to remove the line before
  // parsing. They must keep it for the proof, which covers the whole body.
  HttpAnswer answer = {
      .body = ")]}'\n" + base::WriteJson(Dict().Set("response", std::move(response))).value()};
  AddProof(proof_key_, post, answer);
  return answer;
}

HttpAnswer UpdateServer::AnswerDownload(const HttpRequest& request) const {
  std::string path = request.path();
  // A client that uses this server as a proxy sends the whole URL.
  if (const std::string origin = http_.Url(""); path.starts_with(origin))
    path.erase(0, origin.size());
  // For "/files/a.xz", the key is "a.xz". Any other path leads to the same 404 as an unknown file.
  const auto file =
      path.starts_with(kFilesPath) ? files_.find(path.substr(kFilesPath.size())) : files_.end();
  if (file == files_.end()) return {.status = 404};
  if (request.headers.contains("range")) return AnswerRange(request.header("range"), *file->second);
  return {.shared_body = file->second};
}

std::vector<Dict> UpdateServer::Posts(bool with_update_check) const {
  std::vector<Dict> posts;
  for (const HttpRequest& post : http_.requests()) {
    std::optional<Dict> request = ReadUpdateRequest(post);
    const auto is_checked = [](const Dict* app) { return app->contains("updatecheck"); };
    // One application with an update check is enough to make the whole request a check. A request
    // without applications counts as a ping.
    if (request && std::ranges::any_of(AppsOf(*request), is_checked) == with_update_check)
      posts.push_back(std::move(*request));
  }
  return posts;
}

}  // namespace testing
