#ifndef BASE_DIAGNOSTICS_LOGGING_H_
#define BASE_DIAGNOSTICS_LOGGING_H_

#include <errno.h>
#include <stdint.h>

#include <ostream>
#include <streambuf>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/core/check.h"

// Log records. Each is one line, which begins with the time, the severity and the source line.
// Records go to a log file, to standard error, to the system log, or to several of these.
//
//   LOG(WARNING) << "No reply from " << host;
//   PLOG(ERROR) << "Cannot open " << path;   // ends with ": No such file or directory (2)"
//   VLOG(1) << "Parsed " << count << " records";
//
// Records may contain text from untrusted users. Control characters are escaped, so that the text
// can't forge another record. A record is cut off after 16 KiB, so that it can't fill the disk.
//
// The text after `<<` is evaluated only if the record is written. errno stays unchanged. Any thread
// may write records, also before `InitLogging`, but signal handlers must not. A FATAL record ends
// the process.
namespace base {

// A record of `VLOG(n)` has the severity -n.
using LogSeverity = int32_t;
namespace log_severity {
inline constexpr LogSeverity INFO = 0;
inline constexpr LogSeverity WARNING = 1;
inline constexpr LogSeverity ERROR = 2;
inline constexpr LogSeverity FATAL = 3;
}  // namespace log_severity

// Where records are written. The values can be combined. The default is the system log and standard
// error.
enum LoggingDestination : uint32_t {
  kLogToNone = 0,
  kLogToFile = 1,
  kLogToSystemLog = 2,
  // If only the file or nothing is chosen, ERROR and FATAL records go to standard error as well.
  kLogToStderr = 4,
};

enum class OldLogFile { kDelete, kAppend };

struct LoggingSettings {
  uint32_t destination = kLogToSystemLog | kLogToStderr;
  // The path must not be empty if `destination` contains `kLogToFile`. If the file can't be opened,
  // for example because its directory doesn't exist yet, the process tries again for each record.
  std::string log_file_path;
  OldLogFile old_file = OldLogFile::kAppend;
};

// Applies the settings. May be called again. Returns false if the log file can't be opened.
//
// If the first call chooses a log file, up to 64 KiB of warnings and errors from before this call
// are written to the file, too.
//
// Also reads two switches from the command line of this process, but only once: "v" is the verbose
// level for all source files, and "vmodule" lists exceptions, such as "*/net/*=2,reader=1" (see
// `MatchVlogPattern`).
//
// Also calls `SurviveBrokenPipes`, and opens /dev/null for each standard descriptor (0 to 2) that
// is closed. Otherwise the next file that the process opens would get the number of standard error,
// and log records would be written into it.
bool InitLogging(const LoggingSettings& settings);

// Selects what the beginning of a record contains besides severity, file and line. The default is
// only the timestamp.
void SetLogItems(bool process_id, bool thread_id, bool timestamp, bool tick_count);

// Returns whether a record of this severity would be written. Always returns true for FATAL.
bool ShouldCreateLogMessage(LogSeverity severity);

// Returns the highest verbose level that is written for the source file `file`, a value of
// `__FILE__`.
int GetVlogLevel(std::string_view file);

// Returns whether the pattern matches the whole text. "*" stands for any characters, "?" for
// exactly one, and "/" and "\" match each other.
//
// The switch "vmodule" compares a pattern that contains "/" or "\" with the path of the source
// file, such as "../../net/reader-inl.h". It compares any other pattern with the plain name,
// "reader".
bool MatchVlogPattern(std::string_view text, std::string_view pattern);

// From now on, writing to a pipe or socket that has no reader fails with EPIPE, instead of ending
// the process by SIGPIPE. Child processes aren't affected.
void SurviveBrokenPipes();

// Return the system's description of an errno value. The second function cuts the text to `size`
// bytes, including the terminating zero. The third function adds the number: "Is a directory (21)".
std::string SafeStrerror(int error);
void SafeStrerror(int error, char* buffer, size_t size);
std::string SystemErrorCodeToString(int error);

// Writes all bytes to standard error, or as many as it accepts.
void WriteToStderr(std::string_view bytes);

// Writes the message to standard error, as a line without time, severity or file. This function is
// for code in which ordinary logging can't run: it allocates no memory and takes no lock. FATAL
// ends the process.
void RawLog(LogSeverity severity, const char* message);

// Makes the abseil library report its fatal errors as FATAL records. Only the first call has an
// effect.
void InstallRawLogAbortHook();

// Writes a record to the system log. `priority` is a priority of syslog(3), such as LOG_ERR, and
// `text` ends with a line break. The function can be replaced before other threads run.
using SystemLogFunction = void (*)(int priority, std::string_view text);
extern SystemLogFunction g_system_log_function;

// Collects the text of one record. Allocates memory only for long texts.
class LogText final : public std::streambuf {
 public:
  LogText() { setp(start_, start_ + sizeof(start_)); }

  std::string_view view() const { return {pbase(), static_cast<size_t>(pptr() - pbase())}; }

 private:
  int_type overflow(int_type c) override;

  char start_[1000];
  std::string long_text_;
};

// One record. The destructor writes it. Use the macros below to create one.
class LogMessage {
 public:
  static constexpr int kNoError = -1;

  // If `error` is an errno value, its description is added at the end of the record.
  LogMessage(const char* file, int line, LogSeverity severity, int error = kNoError);
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;
  ~LogMessage();

  std::ostream& stream() { return stream_; }

 protected:
  static constexpr size_t kSummarySize = 1024;

  // Writes "file.cc:12: message" to the buffer, for a crash report. Cuts off what doesn't fit.
  std::string_view Summarize(char (&buffer)[kSummarySize]) const;

  // Writes the record. If it is FATAL, ends the process.
  void Flush();

 private:
  void SendToDestinations(std::string_view text);

  const int saved_errno_;
  const LogSeverity severity_;
  const char* const file_;
  const int line_;
  const int error_;
  LogText text_;
  std::ostream stream_{&text_};
  size_t message_start_ = 0;
};

class LogMessageFatal : public LogMessage {
 public:
  LogMessageFatal(const char* file, int line, LogSeverity = log_severity::FATAL,
                  int error = kNoError)
      : LogMessage(file, line, log_severity::FATAL, error) {}
  [[noreturn]] ~LogMessageFatal() {
    Flush();
    IMMEDIATE_CRASH();
  }
};

template <LogSeverity severity>
using LogMessageOf =
    std::conditional_t<severity == log_severity::FATAL, LogMessageFatal, LogMessage>;

// Gives an expression with `<<` the type void, which `BASE_LOG_WHEN` needs.
struct LogStreamSink {
  void operator&(std::ostream&) {}
};

}  // namespace base

#define LOG_IS_ON(severity)                                         \
  (::base::log_severity::severity == ::base::log_severity::FATAL || \
   ::base::ShouldCreateLogMessage(::base::log_severity::severity))
#define VLOG_IS_ON(level) (::base::GetVlogLevel(__FILE__) >= (level))

#define BASE_LOG_WHEN(condition, message) \
  !(condition) ? (void)0 : ::base::LogStreamSink() & (message).stream()
#define BASE_LOG_MESSAGE(severity, ...)                 \
  ::base::LogMessageOf<::base::log_severity::severity>( \
      __FILE__, __LINE__, ::base::log_severity::severity __VA_OPT__(, ) __VA_ARGS__)

#define LOG(severity) BASE_LOG_WHEN(LOG_IS_ON(severity), BASE_LOG_MESSAGE(severity))
#define LOG_IF(severity, condition) \
  BASE_LOG_WHEN((condition) && LOG_IS_ON(severity), BASE_LOG_MESSAGE(severity))
#define PLOG(severity) BASE_LOG_WHEN(LOG_IS_ON(severity), BASE_LOG_MESSAGE(severity, errno))
#define PLOG_IF(severity, condition) \
  BASE_LOG_WHEN((condition) && LOG_IS_ON(severity), BASE_LOG_MESSAGE(severity, errno))
#define VLOG(level) \
  BASE_LOG_WHEN(VLOG_IS_ON(level), ::base::LogMessage(__FILE__, __LINE__, -(level)))
#define VPLOG(level) \
  BASE_LOG_WHEN(VLOG_IS_ON(level), ::base::LogMessage(__FILE__, __LINE__, -(level), errno))

#endif  // BASE_DIAGNOSTICS_LOGGING_H_
