/*
 * Turns a `Release` and the part of a request that describes one application into the JSON object
 * that answers it. `AnswerForApp` is the entry point: it writes the id, the status and the
 * cohorts, and goes on to the update check and the installer's texts only if the status is "ok".
 * `IsOffered` decides whether the client gets the version, and the layout then selects the
 * manifest of protocol 3.1 or the pipelines of 4.0. Nothing is stored between calls.
 */
#include "testing/update_server/release.h"

#include <algorithm>

#include "base/values/version.h"

namespace testing {
namespace {

using Dict = base::Value::Dict;
using List = base::Value::List;

// A missing member gives the same result as an empty text, so callers can't tell the two apart.
std::string TextAt(const Dict& dict, std::string_view key) {
  return dict.FindString(key) ? *dict.FindString(key) : "";
}

// The 3.1 layout expects lists of URLs and packages, even if there is only one of each.
List ListOf(Dict item) {
  List list;
  list.Append(std::move(item));
  return list;
}

// The prefixes "1.2" and "1.2." match version 1.2 and all versions that begin with "1.2.". The
// prefix "1.2$" matches only version 1.2.
bool HasPrefix(const std::string& version, std::string prefix) {
  // For the prefix "1.2$", version 1.2 becomes "1.2$" and is equal, but 1.2.3 becomes "1.2.3$" and
  // isn't.
  if (prefix.ends_with('$')) return version + "$" == prefix;
  if (!prefix.empty() && !prefix.ends_with('.')) prefix += '.';
  // The dot at the end of both texts keeps "1.2" from matching 1.20, because "1.20." doesn't begin
  // with "1.2.". An empty prefix stays empty and matches every version, so a client that sends no
  // prefix isn't restricted.
  return (version + ".").starts_with(prefix);
}

bool IsOffered(const Release& release, const Dict& app, const Dict& check) {
  if (release.version.empty()) return false;
  // This skips the client's own conditions below, but an empty version is still never offered.
  if (release.offered_to_all) return true;
  if (check.FindBool("updatedisabled") == true) return false;
  if (!HasPrefix(release.version, TextAt(check, "targetversionprefix"))) return false;
  const int order = base::Version(release.version).CompareTo(base::Version(TextAt(app, "version")));
  // If the release is 2.0, a client with 1.0 gets it without a further condition, one with 2.0
  // needs "sameversionupdate", and one with 3.0 needs "rollback_allowed".
  return order > 0 || check.FindBool(order == 0 ? "sameversionupdate" : "rollback_allowed") == true;
}

Dict WriteOperation(const Operation& operation) {
  Dict dict = Dict().Set("type", operation.type);
  // Each hash is wrapped in an object of its own, so `in` = "ab" is written as "in": {"sha256":
  // "ab"}.
  for (const auto& [key, hash] : std::map<std::string, std::string>{
           {"in", operation.in}, {"out", operation.out}, {"previous", operation.previous}})
    if (!hash.empty()) dict.Set(key, Dict().Set("sha256", hash));
  if (!operation.path.empty()) dict.Set("path", operation.path);
  if (!operation.arguments.empty()) dict.Set("arguments", operation.arguments);
  // An int can't hold sizes from 2 GB on. A double represents whole numbers exactly up to 2^53.
  if (operation.size != 0) dict.Set("size", static_cast<double>(operation.size));
  List urls;
  for (const std::string& url : operation.urls) urls.Append(Dict().Set("url", url));
  if (!urls.empty()) dict.Set("urls", std::move(urls));
  return dict;
}

Dict OfferPipelines(const Release& release) {
  List pipelines;
  for (const Pipeline& pipeline : release.pipelines) {
    List operations;
    for (const Operation& operation : pipeline.operations)
      operations.Append(WriteOperation(operation));
    pipelines.Append(
        Dict().Set("pipeline_id", pipeline.id).Set("operations", std::move(operations)));
  }
  return Dict()
      .Set("status", "ok")
      .Set("nextversion", release.version)
      .Set("pipelines", std::move(pipelines));
}

// Returns the first match. Without one, the result is an empty operation, so `OfferManifest`
// writes empty texts and the size "0" instead of failing.
Operation FindInLastPipeline(const Release& release, const std::string& type) {
  if (release.pipelines.empty()) return {};
  const std::vector<Operation>& operations = release.pipelines.back().operations;
  const auto found = std::ranges::find(operations, type, &Operation::type);
  return found == operations.end() ? Operation() : *found;
}

Dict OfferManifest(const Release& release) {
  const Operation download = FindInLastPipeline(release, "download");
  const Operation install = FindInLastPipeline(release, "znx3");
  const std::string url = download.urls.empty() ? "" : download.urls.front();
  const size_t name_start = url.rfind('/') + 1;
  Dict package = Dict()
                     .Set("name", url.substr(name_start))
                     .Set("hash_sha256", download.out)
                     .Set("size", std::to_string(download.size));
  Dict manifest = Dict()
                      .Set("version", release.version)
                      .Set("run", install.path)
                      .Set("arguments", install.arguments)
                      .Set("packages", Dict().Set("package", ListOf(std::move(package))));
  return Dict()
      .Set("status", "ok")
      .Set("urls", Dict().Set("url", ListOf(Dict().Set("codebase", url.substr(0, name_start)))))
      .Set("manifest", std::move(manifest));
}

Dict AnswerUpdateCheck(const Dict& app, const Dict& check, const Release& release, Layout layout) {
  Dict answer = Dict().Set("status", "noupdate");
  if (IsOffered(release, app, check))
    answer = layout == Layout::kProtocol31 ? OfferManifest(release) : OfferPipelines(release);
  // These are added whether or not there is an update. They come last, so an attribute with the
  // name of an existing member replaces it.
  for (const auto& [name, value] : release.custom_attributes) answer.Set(name, value);
  return answer;
}

List AnswerData(const List& wanted, const Release& release) {
  List data;
  for (const base::Value& item : wanted) {
    const auto found = release.install_data.find(TextAt(item.GetDict(), "index"));
    // An index without a text is left out of the answer, and the other items are still answered.
    if (found == release.install_data.end()) continue;
    data.Append(
        Dict().Set("name", "install").Set("index", found->first).Set("#text", found->second));
  }
  return data;
}

}  // namespace

Dict AnswerForApp(const Dict& app, const Release& release, Layout layout) {
  // This is the id as the client wrote it. `UpdateServer::AnswerPost` replaces it with the
  // published spelling.
  Dict answer = Dict().Set("appid", TextAt(app, "appid")).Set("status", release.status);
  for (const auto& [name, value] : release.cohorts) answer.Set(name, value);
  // With an error status, the client still gets its cohorts, but neither an update check nor data.
  if (release.status != "ok") return answer;
  if (const Dict* check = app.FindDict("updatecheck"))
    answer.Set("updatecheck", AnswerUpdateCheck(app, *check, release, layout));
  if (const List* wanted = app.FindList("data")) answer.Set("data", AnswerData(*wanted, release));
  return answer;
}

}  // namespace testing
