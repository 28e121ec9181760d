#ifndef TESTING_UPDATE_SERVER_RELEASE_H_
#define TESTING_UPDATE_SERVER_RELEASE_H_

#include <stdint.h>

#include <map>
#include <string>
#include <vector>

#include "base/values/values.h"

namespace testing {

// One step of a `Pipeline`, such as a download. In protocol 4.0, members that are empty or 0 aren't
// sent.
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
  // The version that the server offers, or empty if there is no update. The server offers it to
  // clients that have
  //
  // - a lower version
  // - the same version, if they ask to install it again
  // - a higher version, if they allow a rollback
  //
  // Clients that have disabled updates, or that only accept versions with another prefix, get no
  // offer.
  std::string version;
  // Protocol 3.1 has no pipelines. Its answers contain only the first "download" and the first
  // "znx3" operation of the last pipeline.
  std::vector<Pipeline> pipelines;
  bool offered_to_all = false;  // Offers the version to every client, whatever its request says.

  std::string status = "ok";  // "ok", or an error such as "restricted".
  // The keys are "cohort", "cohortname" and "cohorthint".
  std::map<std::string, std::string> cohorts;
  // Texts for the application's installer. A client asks for a text by its index, which is the key
  // in this map.
  std::map<std::string, std::string> install_data;
  std::map<std::string, std::string> custom_attributes;  // The names begin with "_".
};

// Returns the server's answer for one application. `app` is the part of a client's request that
// describes the application. `layout` must not be kOfTheRequest.
base::Value::Dict AnswerForApp(const base::Value::Dict& app, const Release& release, Layout layout);

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_RELEASE_H_
