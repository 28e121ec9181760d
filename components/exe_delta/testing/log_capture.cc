#include "components/exe_delta/testing/log_capture.h"

#include <string_view>
#include <utility>

#include "base/core/check.h"
#include "base/diagnostics/logging.h"

namespace exe_delta::testing {
namespace {

std::string* g_captured = nullptr;
base::SystemLogFunction g_previous = nullptr;

void Capture(int, std::string_view text) {
  const size_t prefix_end = text.find("] ");
  g_captured->append(text.substr(prefix_end == std::string_view::npos ? 0 : prefix_end + 2));
}

}  // namespace

LogCapture::LogCapture() {
  CHECK(!g_captured);
  g_captured = new std::string;
  g_previous = std::exchange(base::g_system_log_function, &Capture);
  base::InitLogging({.destination = base::kLogToSystemLog});
}

LogCapture::~LogCapture() {
  base::InitLogging({});
  base::g_system_log_function = g_previous;
  delete std::exchange(g_captured, nullptr);
}

std::string LogCapture::Take() { return std::exchange(*g_captured, {}); }

}  // namespace exe_delta::testing
