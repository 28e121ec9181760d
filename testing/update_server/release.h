#ifndef TESTING_UPDATE_SERVER_RELEASE_H_
#define TESTING_UPDATE_SERVER_RELEASE_H_

#include <stdint.h>

#include <map>
#include <string>
#include <vector>

#include "base/values/values.h"

namespace testing {

// One step of a pipeline. Members that are empty or 0 aren't sent.
struct Operation {
  std::string type;  // "download", "xz", "zucc", "puff", "znx3" or "run".
  // SHA-256 hashes as hexadecimal digits.
  std::string in;
  std::string out;
  std::string previous;
  std::string path;
  std::string arguments;
  int64_t size = 0;
  std::vector<std::string> urls;
};

struct Pipeline {
  std::string id;
  std::vector<Operation> operations;
};

enum class Layout { kOfTheRequest, kProtocol31, kProtocol40 };

// What the update server offers for an application.
struct Release {
  // The version that is offered to clients with a lower one. Clients with the same version get it
  // only if they ask for that, and clients with a higher one only if they allow a rollback. It
  // isn't offered to clients that have disabled updates, or that want a version with another
  // prefix. If empty, there is no update.
  std::string version;
  // Answers in the layout of protocol 3.1 contain only the last pipeline's first "download" and
  // first "znx3".
  std::vector<Pipeline> pipelines;
  bool offered_to_all = false;  // Offers the version to every client, whatever its request says.

  std::string status = "ok";  // "ok", or an error such as "restricted".
  // The keys are "cohort", "cohortname" and "cohorthint".
  std::map<std::string, std::string> cohorts;
  // The keys are the indexes by which clients ask for the data.
  std::map<std::string, std::string> install_data;
  std::map<std::string, std::string> custom_attributes;  // The names begin with "_".
};

// Returns the server's answer for `app`, which is an application in a client's request. `layout`
// must not be kOfTheRequest.
base::Value::Dict AnswerForApp(const base::Value::Dict& app, const Release& release, Layout layout);

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_RELEASE_H_
