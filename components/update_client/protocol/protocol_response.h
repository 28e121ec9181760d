#ifndef COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_
#define COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_

#include <stdint.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/values/version.h"
#include "url/gurl.h"

// What the update server answers to an update check, in whichever layout it came. Plain values,
// with lists in the server's order. What the server has left out is empty.
namespace update_client {

// One step towards an installed update. Only the engine knows which types there are.
struct OperationResult {
  std::string type;
  // Hexadecimal digits, unchecked.
  std::string sha256_in;
  std::string sha256_out;
  std::string sha256_previous;
  std::string path;
  std::string arguments;
  int64_t size = 0;        // Below 2^53; 0 when there is no usable one.
  std::vector<GURL> urls;  // All valid.
};

// One of the ways to get an update.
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
  // "ok" if an update is offered, "noupdate", or why the server says neither: for example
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
  int32_t daystart_elapsed_days = -1;  // The server's number of this day, or -1.
  std::vector<AppResult> apps;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PROTOCOL_PROTOCOL_RESPONSE_H_
