#include "components/update_client/protocol/legacy_response.h"

#include <algorithm>

#include "base/strings/string_number_conversions.h"
#include "base/values/json_reader.h"
#include "components/update_client/protocol/response_fields.h"

namespace update_client {
namespace {

using Dict = base::Value::Dict;

constexpr std::string_view kErrorStatuses[] = {
    "restricted",
    "error-unknownApplication",
    "error-osnotsupported",
    "error-hwnotsupported",
    "error-invalidAppId",
    "error-hash",
    "error-unsupportedprotocol",
    "error-internal",
};

struct LegacyPackage {
  std::string name;
  std::string hash_sha256;
  int64_t size = 0;
};

// An update as protocol version 3.1 describes it.
struct LegacyOffer {
  std::vector<GURL> codebase_urls;
  base::Version version;
  std::string run;
  std::string arguments;
  std::vector<LegacyPackage> packages;
};

std::vector<GURL> ReadCodebaseUrls(const Dict& update_check) {
  std::vector<GURL> urls;
  for (const base::Value& entry : ListAt(DictAt(update_check, "urls"), "url")) {
    if (!entry.GetIfDict()) continue;
    GURL url(StringAt(entry.GetDict(), "codebase"));
    if (url.is_valid()) urls.push_back(std::move(url));
  }
  return urls;
}

std::optional<LegacyPackage> ReadPackage(const base::Value& value) {
  const Dict* const package = value.GetIfDict();
  if (!package || !package->FindString("name")) return std::nullopt;
  double size = 0;
  if (!base::StringToDouble(StringAt(*package, "size"), &size)) size = 0;
  return LegacyPackage{StringAt(*package, "name"), StringAt(*package, "hash_sha256"),
                       ToByteCount(size)};
}

std::optional<LegacyOffer> ReadOffer(const Dict& update_check) {
  const Dict& manifest = DictAt(update_check, "manifest");
  LegacyOffer offer = {.codebase_urls = ReadCodebaseUrls(update_check),
                       .version = base::Version(StringAt(manifest, "version")),
                       .run = StringAt(manifest, "run"),
                       .arguments = StringAt(manifest, "arguments")};
  const base::Value::List* const packages = DictAt(manifest, "packages").FindList("package");
  if (offer.codebase_urls.empty() || !offer.version.IsValid() || !packages) return std::nullopt;
  for (const base::Value& value : *packages) {
    std::optional<LegacyPackage> package = ReadPackage(value);
    if (!package) return std::nullopt;
    offer.packages.push_back(std::move(*package));
  }
  return offer;
}

std::optional<PipelineResult> ToPipeline(const LegacyOffer& offer) {
  if (offer.packages.size() != 1 || offer.codebase_urls.size() != 1) return std::nullopt;
  const auto& [name, hash, size] = offer.packages.front();
  const GURL url(offer.codebase_urls.front().spec() + name);
  if (name.empty() || hash.empty() || size <= 0 || !url.is_valid()) return std::nullopt;
  PipelineResult pipeline;
  pipeline.operations.push_back(
      {.type = "download", .sha256_out = hash, .size = size, .urls = {url}});
  pipeline.operations.push_back(
      {.type = "znx3", .sha256_in = hash, .path = offer.run, .arguments = offer.arguments});
  return pipeline;
}

bool ReadUpdateCheck(const Dict& update_check, AppResult& result) {
  ReadCustomAttributes(update_check, result);
  result.status = StringAt(update_check, "status");
  if (result.status != "ok") return result.status == "noupdate";

  const std::optional<LegacyOffer> offer = ReadOffer(update_check);
  if (!offer) return false;
  if (std::optional<PipelineResult> pipeline = ToPipeline(*offer)) {
    result.nextversion = offer->version;
    result.pipelines.push_back(std::move(*pipeline));
  } else {
    result.status = "error-inexpressible";
  }
  return true;
}

bool ReadApp(const Dict& app, AppResult& result) {
  ReadCohorts(app, result);
  result.app_id = StringAt(app, "appid");
  result.status = StringAt(app, "status");
  if (result.app_id.empty()) return false;
  if (!result.status.empty() && result.status != "ok")
    return std::ranges::count(kErrorStatuses, result.status) > 0;
  ReadDataItems(app, result);
  return ReadUpdateCheck(DictAt(app, "updatecheck"), result);
}

}  // namespace

bool ParseLegacyResponseAsPipelines(std::string_view text, ParseResults* results) {
  if (!text.starts_with(kSecureJsonPrefix)) return false;
  const std::optional<Dict> document =
      base::JSONReader::ReadDict(text.substr(kSecureJsonPrefix.size()), base::kJsonParseExtensions);
  if (!document) return false;
  const Dict& response = DictAt(*document, "response");
  if (StringAt(response, "protocol") != "3.1") return false;

  *results = {.daystart_elapsed_days = ReadDayNumber(response)};
  for (const base::Value& app : ListAt(response, "app")) {
    AppResult result;
    if (app.GetIfDict() && ReadApp(app.GetDict(), result))
      results->apps.push_back(std::move(result));
  }
  return true;
}

}  // namespace update_client
