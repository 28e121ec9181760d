#ifndef COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_
#define COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_

#include <string>

namespace exe_delta::testing {

// Collects what is logged for as long as it lives; one at a time.
class LogCapture {
 public:
  LogCapture();
  ~LogCapture();
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;

  // The records since the last call, a line each, without their prefixes.
  std::string Take();
};

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_
