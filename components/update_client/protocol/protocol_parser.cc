#include "components/update_client/protocol/protocol_parser.h"

#include "base/containers/expected.h"
#include "base/strings/string_util.h"
#include "base/values/json_reader.h"
#include "components/update_client/protocol/legacy_response.h"
#include "components/update_client/protocol/response_fields.h"

namespace update_client {
namespace {

using Dict = base::Value::Dict;

constexpr std::string_view kProtocolVersion = "4.0";

// Reads one application of a response in protocol version 4.0. Each function returns false at the
// first error, and `error` then describes it.
class AppReader {
 public:
  bool ReadApp(const base::Value& value, AppResult& result) {
    const Dict* const app = value.GetIfDict();
    if (!app) return Fail("'app' is not a dictionary.");
    ReadCohorts(*app, result);
    if (!Require(*app, "appid", result.app_id) || !Require(*app, "status", result.status))
      return false;
    if (result.status != "ok") return true;
    ReadDataItems(*app, result);
    const Dict* const update_check = app->FindDict("updatecheck");
    if (!update_check) return Fail("'updatecheck' node is missing or not a dictionary.");
    return ReadUpdateCheck(*update_check, result);
  }

  const std::string& error() const { return error_; }

 private:
  bool ReadUpdateCheck(const Dict& update_check, AppResult& result) {
    ReadCustomAttributes(update_check, result);
    if (!Require(update_check, "status", result.status)) return false;
    if (result.status != "ok") return true;

    std::string version;
    if (!Require(update_check, "nextversion", version)) return false;
    result.nextversion = base::Version(version);
    if (!result.nextversion.IsValid())
      return Fail(base::StrCat({"Invalid version: '", version, "'."}));
    for (const base::Value& pipeline : ListAt(update_check, "pipelines"))
      if (!ReadPipeline(pipeline, result.pipelines.emplace_back())) return false;
    return true;
  }

  bool ReadPipeline(const base::Value& value, PipelineResult& result) {
    const Dict* const pipeline = value.GetIfDict();
    if (!pipeline) return Fail("'pipeline' contains a non-dictionary.");
    result.pipeline_id = StringAt(*pipeline, "pipeline_id");
    for (const base::Value& operation : ListAt(*pipeline, "operations"))
      if (!ReadOperation(operation, result.operations.emplace_back())) return false;
    return true;
  }

  bool ReadOperation(const base::Value& value, OperationResult& result) {
    const Dict* const operation = value.GetIfDict();
    if (!operation) return Fail("'operation' contains a non-dictionary.");
    if (!Require(*operation, "type", result.type)) return false;
    result.sha256_in = StringAt(DictAt(*operation, "in"), "sha256");
    result.sha256_out = StringAt(DictAt(*operation, "out"), "sha256");
    result.sha256_previous = StringAt(DictAt(*operation, "previous"), "sha256");
    result.path = StringAt(*operation, "path");
    result.arguments = StringAt(*operation, "arguments");
    result.size = ToByteCount(operation->FindDouble("size").value_or(0));
    for (const base::Value& url : ListAt(*operation, "urls"))
      if (!ReadUrl(url, result.urls.emplace_back())) return false;
    return true;
  }

  bool ReadUrl(const base::Value& value, GURL& result) {
    if (!value.GetIfDict()) return Fail("url node is not a dict");
    std::string text;
    if (!Require(value.GetDict(), "url", text)) return false;
    result = GURL(text);
    return result.is_valid() || Fail("operation contains a malformed url");
  }

  bool Require(const Dict& dict, std::string_view key, std::string& result) {
    const std::string* const text = dict.FindString(key);
    if (!text) return Fail(base::StrCat({"Missing ", key}));
    result = *text;
    return true;
  }

  bool Fail(std::string message) {
    error_ = std::move(message);
    return false;
  }

  std::string error_;
};

// Returns the dictionary "response" of a response in protocol version 4.0, or a message that says
// why the text is invalid.
base::Expected<Dict, std::string> ReadResponse(std::string_view text) {
  using namespace std::string_literals;
  if (text.empty()) return "Empty JSON."s;
  if (!text.starts_with(kSecureJsonPrefix)) return "Missing secure JSON prefix."s;
  std::optional<Dict> document =
      base::JSONReader::ReadDict(text.substr(kSecureJsonPrefix.size()), base::kJsonParseStrict);
  if (!document) return "JSON read error."s;
  Dict* const response = document->FindDict("response");
  if (!response) return "Missing 'response' element or 'response' is not a dictionary."s;
  const std::string* const protocol = response->FindString("protocol");
  if (!protocol) return "Missing/non-string protocol."s;
  if (*protocol != kProtocolVersion) {
    return base::StrCat(
        {"Incorrect protocol. (expected '", kProtocolVersion, "', found '", *protocol, "')"});
  }
  return std::move(*response);
}

}  // namespace

bool ProtocolParser::Parse(std::string_view response) {
  results_ = {};
  errors_.clear();
  return ParseJson(response, &results_);
}

void ProtocolParser::ParseError(std::string_view message) {
  base::StrAppend(&errors_, {errors_.empty() ? "" : "\r\n", message});
}

bool ProtocolParserJson::ParseJson(std::string_view text, ParseResults* results) {
  if (ParseLegacyResponseAsPipelines(text, results)) return true;

  const base::Expected<Dict, std::string> response = ReadResponse(text);
  if (!response.has_value()) {
    ParseError(response.error());
    return false;
  }
  results->daystart_elapsed_days = ReadDayNumber(response.value());
  for (const base::Value& app : ListAt(response.value(), "apps")) {
    AppReader reader;
    AppResult result;
    if (reader.ReadApp(app, result))
      results->apps.push_back(std::move(result));
    else
      ParseError(reader.error());
  }
  return true;
}

}  // namespace update_client
