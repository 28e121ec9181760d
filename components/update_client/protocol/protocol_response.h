#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_

#include <stdint.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/values/version.h"
#include "url/gurl.h"

// The update server's response to an update check, in the same form for all protocol versions.
// Lists are in the server's order. Values that the server has left out are empty.
namespace update_client {

// One step of a pipeline. Any type is accepted here; the engine checks whether it knows the type.
struct OperationResult {
  std::string type;
  // The three hashes should be hexadecimal digits, but this isn't checked here.
  std::string sha256_in;
  std::string sha256_out;
  std::string sha256_previous;
  std::string path;
  std::string arguments;
  int64_t size = 0;        // Less than 2^53. 0 if it is missing or invalid.
  std::vector<GURL> urls;  // All valid.
};

// The steps that lead to an installed update. If they fail, the next pipeline is tried.
struct PipelineResult {
  std::string pipeline_id;
  std::vector<OperationResult> operations;
};

struct DataResult {
  std::string index;
  std::string text;
};

struct AppResult {
  std::string app_id;
  // "ok" if there is an update, "noupdate" if there is none, or otherwise an error, for example
  // "error-unknownApplication".
  std::string status;
  std::map<std::string, std::string> custom_attributes;  // Their names begin with "_".
  std::optional<std::string> cohort;
  std::optional<std::string> cohort_name;
  std::optional<std::string> cohort_hint;
  std::vector<DataResult> data;
  base::Version nextversion;  // Valid if the status is "ok".
  std::vector<PipelineResult> pipelines;
};

struct ParseResults {
  int32_t daystart_elapsed_days = -1;  // The server's number of the current day, or -1.
  std::vector<AppResult> apps;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_
