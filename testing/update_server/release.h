#ifndef TESTING_UPDATE_SERVER_RELEASE_H_
#define TESTING_UPDATE_SERVER_RELEASE_H_

#include <stdint.h>

#include <map>
#include <string>
#include <vector>

#include "base/values/values.h"

namespace testing {

// One step of a pipeline. What is empty or 0 isn't sent.
struct Operation {
  std::string type;  // "download", "xz", "zucc", "puff", "znx3" or "run".
  // SHA-256 hashes, in hexadecimal digits.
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

// What the update server has to say about an application.
struct Release {
  // Offered to those who have a lower one, and to those who ask for the same or allow a rollback.
  // Not to those who have disabled updates or want another prefix. Empty: there is no update.
  std::string version;
  // The layout of "3.1" shows only the first "download" and the first "znx3" of the last one.
  std::vector<Pipeline> pipelines;
  bool offered_to_all = false;  // Whatever the request says.

  std::string status = "ok";                   // Or, for example, "restricted".
  std::map<std::string, std::string> cohorts;  // Under "cohort", "cohortname" and "cohorthint".
  std::map<std::string, std::string> install_data;       // By index, for those who ask.
  std::map<std::string, std::string> custom_attributes;  // Their names begin with "_".
};

// The server's answer for `app`, an application of a request, in a layout that is named.
base::Value::Dict AnswerForApp(const base::Value::Dict& app, const Release& release, Layout layout);

}  // namespace testing

#endif  // TESTING_UPDATE_SERVER_RELEASE_H_
