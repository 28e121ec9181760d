#ifndef COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_
#define COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_

#include <string>

namespace exe_delta::testing {

// Collects all log messages while it exists. There can only be one at a time.
class LogCapture {
 public:
  LogCapture();
  ~LogCapture();
  LogCapture(const LogCapture&) = delete;
  LogCapture& operator=(const LogCapture&) = delete;

  // Returns the messages since the last call, without their prefixes. Each message ends with a
  // newline.
  std::string Take();
};

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_LOG_CAPTURE_H_
