/*
 * Wraps another network fetcher and writes the POST requests that pass through it to the history.
 * `PostRequest` writes a start event, forwards the request and puts `WriteEndEvent` in front of
 * the caller's completion callback. The end event carries the ID of the start event, which links
 * the two. Bodies go through `Describe`, which removes sensitive members from JSON, but the caller
 * and the wrapped fetcher get them unchanged. Downloads are forwarded without an event.
 */
#include "lumet/updater/net/history_logging_network_fetcher.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/functional/bind.h"
#include "base/strings/base64.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "components/update_client/protocol/response_fields.h"
#include "lumet/updater/history/events.h"

namespace updater {
namespace {

constexpr std::string_view kAddressKeys[] = {"url", "codebase"};

// Walks through nested lists and dictionaries and changes them in place. Values of other types end
// the recursion.
void HideSecrets(base::Value& value) {
  if (value.type() == base::Value::Type::kList)
    std::ranges::for_each(value.GetList(), &HideSecrets);
  base::Value::Dict* const dict = value.GetIfDict();
  if (!dict) return;
  // Removed before the loop, because removing a member during the iteration would invalidate the
  // iterators.
  dict->Remove("data");
  for (const auto [key, member] : *dict) {
    if (std::ranges::count(kAddressKeys, key) && member.type() == base::Value::Type::kString)
      member = base::Value(SpecForLog(GURL(member.GetString())));
    HideSecrets(member);
  }
}

// Keeps the text in front of the first brace, because a prefix there would make the JSON parser
// fail. For example, `ab{"data":1}` has `start` 2 and becomes `ab{}`. Without a brace, `find`
// returns `npos`, which `min` turns into the body's size, so that `substr` gets a valid position
// and parsing fails on an empty string.
std::string Describe(const std::string& body) {
  const size_t start = std::min(body.find('{'), body.size());
  if (auto message = base::JSONReader::ReadDict(body.substr(start), base::kJsonParseExtensions)) {
    base::Value value(std::move(*message));
    HideSecrets(value);
    return base::StrCat({body.substr(0, start), base::WriteJson(value).value_or("")});
  }
  // A response that can't be parsed may contain install data or secrets anywhere.
  if (body.starts_with(update_client::kSecureJsonPrefix)) return "(damaged)";
  // Bytes that aren't UTF-8 are encoded, so that the event contains only valid text.
  return base::IsStringUTF8(body) ? body : base::Base64Encode(base::AsByteSpan(body));
}

// Returns only the size of a large response. To parse it would take seconds, and many times its
// size in memory. At this point, nobody has checked yet that the response really comes from the
// update server.
std::string DescribeResponse(const std::string& body) {
  // A body of exactly 1,048,576 bytes is still described, while one more byte yields "(not
  // recorded: 1048577 bytes)".
  constexpr size_t kMaxSize = 1 << 20;
  if (body.size() <= kMaxSize) return Describe(body);
  return base::StrCat({"(not recorded: ", base::NumberToString(body.size()), " bytes)"});
}

void WriteEndEvent(std::string event_id,
                   update_client::NetworkFetcher::PostRequestCompleteCallback complete,
                   update_client::PostRequestResult result) {
  PostRequestEndEvent end;
  end.event_id = std::move(event_id);
  // Has to happen before `result` is moved into `complete` below.
  if (result.body) end.response = DescribeResponse(*result.body);
  if (result.net_error != 0) end.errors.push_back({.code = result.net_error});
  WriteAsync(end);
  std::move(complete).Run(std::move(result));
}

}  // namespace

void HistoryLoggingNetworkFetcher::PostRequest(const GURL& url, const std::string& body,
                                               const std::string& content_type,
                                               const update_client::RequestHeaders& extra_headers,
                                               ResponseStartedCallback response_started,
                                               ProgressCallback progress,
                                               PostRequestCompleteCallback complete) {
  PostRequestStartEvent start;
  start.request = Describe(body);
  WriteAsync(start);
  // The end event is written only when the wrapped fetcher runs this callback.
  fetcher_->PostRequest(url, body, content_type, extra_headers, std::move(response_started),
                        std::move(progress),
                        base::BindOnce(&WriteEndEvent, start.event_id, std::move(complete)));
}

base::OnceClosure HistoryLoggingNetworkFetcher::DownloadToFile(
    const GURL& url, const base::FilePath& path, int64_t max_size,
    ResponseStartedCallback response_started, ProgressCallback progress,
    DownloadToFileCompleteCallback complete) {
  return fetcher_->DownloadToFile(url, path, max_size, std::move(response_started),
                                  std::move(progress), std::move(complete));
}

}  // namespace updater
