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

// Log records: one line each, with a prefix that says where it comes from, written to any of a
// log file, standard error and the system log. No text forges a record or fills the disk: control
// characters are escaped, and what is beyond 16 KiB is only counted.
//
//   LOG(WARNING) << "No reply from " << host;
//   PLOG(ERROR) << "Cannot open " << path;   // ends with ": No such file or directory (2)"
//   VLOG(1) << "Parsed " << count << " records";
//
// What follows is evaluated only when the record is written. errno is the same before and after.
// Records may be written from any thread, but not from signal handlers, and they work before
// `InitLogging`. A FATAL record ends the process.
namespace base {

// Verbose records of level n have the severity -n.
using LogSeverity = int32_t;
namespace log_severity {
inline constexpr LogSeverity INFO = 0;
inline constexpr LogSeverity WARNING = 1;
inline constexpr LogSeverity ERROR = 2;
inline constexpr LogSeverity FATAL = 3;
}  // namespace log_severity

// Where records go; the values are bits. At first to the system log and standard error.
enum LoggingDestination : uint32_t {
  kLogToNone = 0,
  kLogToFile = 1,
  kLogToSystemLog = 2,
  // ERROR and FATAL records go to standard error also when only the file or nothing is chosen.
  kLogToStderr = 4,
};

enum class OldLogFile { kDelete, kAppend };

struct LoggingSettings {
  uint32_t destination = kLogToSystemLog | kLogToStderr;
  // Must not be empty when `destination` includes the file. The directory must exist by the time
  // of a record; until it does, the file is tried again with each one.
  std::string log_file_path;
  OldLogFile old_file = OldLogFile::kAppend;
};

// Applies the settings, and the first time also the switches "v" and "vmodule" of the process's
// command line: "v" is the verbose level of all sources, "vmodule" lists exceptions like
// "*/net/*=2,reader=1" (see `MatchVlogPattern`). Returns false when the log file was asked for and
// can't be opened. May be called again.
//
// Also calls `SurviveBrokenPipes`, and opens /dev/null in place of missing standard descriptors, or
// the next file that the process opens would receive the records.
bool InitLogging(const LoggingSettings& settings);

// What the prefix contains besides severity, file and line. At first only the timestamp.
void SetLogItems(bool process_id, bool thread_id, bool timestamp, bool tick_count);

// Whether a record of this severity would be written. FATAL ones always are.
bool ShouldCreateLogMessage(LogSeverity severity);

// The highest verbose level that is written for a source file, named as `__FILE__` names it.
int GetVlogLevel(std::string_view file);

// Whether the whole `text` matches: "*" is any run of bytes, "?" any one, and each of "/" and "\"
// matches both. Patterns with one of these two are tried on the source's whole path
// ("../../net/reader-inl.h"), the others on its plain name ("reader").
bool MatchVlogPattern(std::string_view text, std::string_view pattern);

// From now on a write to a pipe or socket that nobody reads fails with EPIPE and doesn't end the
// process. Programs started from here are not affected.
void SurviveBrokenPipes();

// The system's description of an errno value, without and with the number: "Is a directory (21)".
// The second form cuts the text to what fits and always ends it with a zero, unless `size` is 0.
std::string SafeStrerror(int error);
void SafeStrerror(int error, char* buffer, size_t size);
std::string SystemErrorCodeToString(int error);

// Writes all bytes to standard error, or as many as it takes.
void WriteToStderr(std::string_view bytes);

// For places where ordinary logging can't run: allocates nothing, takes no lock and writes the bare
// message, as a line, to standard error. FATAL ends the process.
void RawLog(LogSeverity severity, const char* message);

// Makes fatal errors of the abseil library FATAL records. Only the first call counts.
void InstallRawLogAbortHook();

// Receives the records for the system log, each with its line end, with a priority of syslog(3).
// Can be replaced before other threads run.
using SystemLogFunction = void (*)(int priority, std::string_view text);
extern SystemLogFunction g_system_log_function;

// Collects the text of one record. Only long texts take memory from the heap.
class LogText final : public std::streambuf {
 public:
  LogText() { setp(start_, start_ + sizeof(start_)); }

  std::string_view view() const { return {pbase(), static_cast<size_t>(pptr() - pbase())}; }

 private:
  int_type overflow(int_type c) override;

  char start_[1000];
  std::string long_text_;
};

// One record. It is written when the object goes; the macros below are the way to make one.
class LogMessage {
 public:
  static constexpr int kNoError = -1;

  // `error`, an errno value, is described at the record's end.
  LogMessage(const char* file, int line, LogSeverity severity, int error = kNoError);
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;
  ~LogMessage();

  std::ostream& stream() { return stream_; }

 protected:
  static constexpr size_t kSummarySize = 1024;

  // Writes "file.cc:12: message", cut to what fits, for a crash report.
  std::string_view Summarize(char (&buffer)[kSummarySize]) const;

  // Writes the record. Doesn't return from a FATAL one.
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

// Makes a whole streaming expression void.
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
