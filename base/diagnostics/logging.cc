#include "base/diagnostics/logging.h"

#include <fcntl.h>
#include <paths.h>
#include <signal.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <syslog.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "base/core/descriptor_table.h"
#include "base/core/location.h"
#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/core/scoped_fd.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/crash_key.h"
#include "base/diagnostics/vlog.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"

// The POSIX version of `strerror_r`, which the C library's headers don't declare for C++ code.
extern "C" int __xpg_strerror_r(int error, char* buffer, size_t size);

namespace base {
namespace {

constexpr size_t kMaxRecordSize = 16 * 1024;
constexpr size_t kMaxSizeOfEarlyRecords = 64 * 1024;

// This struct is aligned like a 32-bit number, so that every compiler loads all members with a
// single instruction.
struct alignas(uint32_t) LogItems {
  bool process_id = false;
  bool thread_id = false;
  bool timestamp = true;
  bool tick_count = false;
};

// The open log file and its path. Code that holds `lock` must not write log records, which would be
// a deadlock.
struct LogFile {
  Lock lock;
  ScopedFD fd;
  std::string path;
  // The warnings and errors that were logged before the first call of `InitLogging`. `OpenLogFile`
  // writes them to the file.
  std::string early_records;
};

constinit std::atomic<uint32_t> g_destination = kLogToSystemLog | kLogToStderr;
constinit std::atomic<LogItems> g_items = LogItems();
constinit std::atomic<bool> g_is_initialized = false;
constinit std::atomic<bool> g_fatal_key_taken = false;
constinit StaticCrashKey<CrashKeySize::k1024> g_fatal_key("LOG_FATAL");

// The object is never destroyed, since other threads may log until the process has ended.
LogFile& GetLogFile() {
  static LogFile& file = *new LogFile;
  return file;
}

ScopedFD OpenForAppending(const std::string& path) {
  return ScopedFD(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
}

bool OpenLogFile(LogFile& file) {
  if (file.fd.is_valid()) return true;
  file.fd = OpenForAppending(file.path);
  if (!file.fd.is_valid()) return false;
  WriteAll(file.fd.get(), AsByteSpan(file.early_records));
  file.early_records.clear();
  return true;
}

// Adds a record to `early_records`, unless too many have been kept already.
void KeepEarlyRecord(std::string_view text) {
  LogFile& file = GetLogFile();
  const AutoLock lock(file.lock);
  if (file.early_records.size() + text.size() <= kMaxSizeOfEarlyRecords) file.early_records += text;
}

void WriteToLogFile(std::string_view text, LogSeverity severity) {
  LogFile& file = GetLogFile();
  file.lock.Acquire();
  // The record is written with one call, so that the lines of several processes don't mix. A thread
  // with its own table of file descriptors opens the log file anew, because `file.fd` may be the
  // number of another file there.
  if (HasOwnDescriptorTable()) {
    WriteAll(OpenForAppending(file.path).get(), AsByteSpan(text));
  } else if (OpenLogFile(file)) {
    WriteAll(file.fd.get(), AsByteSpan(text));
  }
  // After a FATAL record the lock is never released. So that record is the last one, and the end of
  // the process doesn't cut off the record of another thread.
  if (severity != log_severity::FATAL) file.lock.Release();
}

void FillStandardDescriptors() {
  int fd;
  do {
    fd = open("/dev/null", O_RDWR);
  } while (fd >= 0 && fd <= STDERR_FILENO);
  ScopedFD not_needed(fd);
}

// Sends a record to the system log. If the log daemon is stuck, the record is lost. syslog(3) would
// block instead, even while this process is crashing.
void SendToSystemLog(int priority, std::string_view text) {
  char head[100];
  const int head_size = FormatToBuffer(head, sizeof(head), "<%d>%.50s[%d]: ", LOG_USER | priority,
                                       program_invocation_short_name, getpid());
  iovec parts[] = {{head, static_cast<size_t>(head_size)},
                   {const_cast<char*>(text.data()), text.size()}};
  sockaddr_un address = {AF_UNIX, _PATH_LOG};
  const msghdr record = {.msg_name = &address,
                         .msg_namelen = sizeof(address),
                         .msg_iov = parts,
                         .msg_iovlen = std::size(parts)};
  const ScopedFD sender(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sendmsg(sender.get(), &record, MSG_DONTWAIT);
}

int SystemLogPriority(LogSeverity severity) {
  switch (severity) {
    case -1:
      return LOG_DEBUG;
    case log_severity::INFO:
      return LOG_INFO;
    case log_severity::WARNING:
      return LOG_WARNING;
    case log_severity::ERROR:
      return LOG_ERR;
    case log_severity::FATAL:
      return LOG_CRIT;
    default:
      return LOG_NOTICE;
  }
}

void WriteSeverity(std::ostream& out, LogSeverity severity) {
  constexpr const char* kNames[] = {"INFO", "WARNING", "ERROR", "FATAL"};
  if (severity < 0) {
    out << "VERBOSE" << -int64_t{severity};
  } else {
    out << (severity <= log_severity::FATAL ? kNames[severity] : "UNKNOWN");
  }
}

void WriteTimestamp(std::ostream& out) {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[64];
  FormatToBuffer(text, sizeof(text), "%02d%02d/%02d%02d%02d.%06ld:", local.tm_mon + 1,
                 local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
                 static_cast<long>(now.tv_usec));
  out << text;
}

void WriteTickCount(std::ostream& out) {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  out << int64_t{now.tv_sec} * 1000000000 + now.tv_nsec << ':';
}

void WritePrefix(std::ostream& out, const char* file, int line, LogSeverity severity) {
  const LogItems items = g_items.load(std::memory_order_relaxed);
  out << '[';
  if (items.process_id) out << getpid() << ':';
  if (items.thread_id) out << PlatformThreadIdentity::CurrentId() << ':';
  if (items.timestamp) WriteTimestamp(out);
  if (items.tick_count) WriteTickCount(out);
  WriteSeverity(out, severity);
  out << ':' << SourceFileName(file) << ':' << line << "] ";
}

// Returns whether `c` is a control character, or the second byte of a control character that begins
// with `before`. Terminals also obey the control characters from U+0080 to U+009F, which UTF-8
// encodes as two bytes: C2, and then 80 to 9F.
bool EndsControlCharacter(char before, char c) {
  const auto byte = static_cast<uint8_t>(c);
  return (byte < ' ' && byte != '\t') || byte == 0x7F ||
         (before == '\xC2' && 0x80 <= byte && byte < 0xA0);
}

// Returns whether the text can be written without changes: it isn't too long and has no control
// characters. That is true for most records, which then need no copy. The first character isn't
// checked, since it is always a "[".
bool IsFitForLog(std::string_view text) {
  return text.size() <= kMaxRecordSize &&
         std::ranges::adjacent_find(text, EndsControlCharacter) == text.end();
}

std::string MakeFitForLog(std::string_view text) {
  std::string fit;
  char before = 0;
  for (const char c : text.substr(0, kMaxRecordSize)) {
    if (c == '\n') {
      fit += "\\n";
    } else if (EndsControlCharacter(before, c)) {
      fit += StringPrintf("\\x%02X", static_cast<uint8_t>(c));
    } else {
      fit += c;
    }
    before = c;
  }
  if (text.size() > kMaxRecordSize)
    fit += StringPrintf("... (%zu more bytes)", text.size() - kMaxRecordSize);
  return fit;
}

}  // namespace

SystemLogFunction g_system_log_function = &SendToSystemLog;

bool InitLogging(const LoggingSettings& settings) {
  const bool to_file = settings.destination & kLogToFile;
  LOG_IF(FATAL, to_file && settings.log_file_path.empty()) << "The log file has no name.";

  FillStandardDescriptors();
  SurviveBrokenPipes();
  InitVlog();
  g_is_initialized = true;
  LogFile& file = GetLogFile();
  AutoLock lock(file.lock);
  if (!to_file) {
    file.early_records.clear();
    g_destination = settings.destination;
    return true;
  }

  file.fd.reset();
  file.path = settings.log_file_path;
  if (settings.old_file == OldLogFile::kDelete) unlink(file.path.c_str());
  g_destination = settings.destination;
  return OpenLogFile(file);
}

void SetLogItems(bool process_id, bool thread_id, bool timestamp, bool tick_count) {
  g_items = LogItems{process_id, thread_id, timestamp, tick_count};
}

bool ShouldCreateLogMessage(LogSeverity severity) {
  if (severity >= log_severity::FATAL) return true;
  if (severity < GetMinimumLogLevel()) return false;
  return severity >= log_severity::ERROR || g_destination.load(std::memory_order_relaxed) != 0;
}

void SurviveBrokenPipes() {
  struct sigaction action;
  CHECK(sigaction(SIGPIPE, nullptr, &action) == 0);
  if (action.sa_handler != SIG_DFL) return;
  // Installs an empty handler and not SIG_IGN, because child programs would inherit SIG_IGN.
  action.sa_handler = [](int) {};
  action.sa_flags = SA_RESTART;
  CHECK(sigaction(SIGPIPE, &action, nullptr) == 0);
}

void SafeStrerror(int error, char* buffer, size_t size) {
  if (size == 0) return;
  const int saved_errno = errno;
  const int result = __xpg_strerror_r(error, buffer, size);
  if (result != 0) {
    FormatToBuffer(buffer, size, "Error %d while retrieving error %d",
                   errno != saved_errno ? errno : result, error);
  }
  errno = saved_errno;
}

std::string SafeStrerror(int error) {
  char text[256];
  SafeStrerror(error, text, sizeof(text));
  return text;
}

std::string SystemErrorCodeToString(int error) {
  return StringPrintf("%s (%d)", SafeStrerror(error).c_str(), error);
}

void WriteToStderr(std::string_view bytes) { WriteAll(STDERR_FILENO, AsByteSpan(bytes)); }

void RawLog(LogSeverity severity, const char* message) {
  if (message && severity >= GetMinimumLogLevel()) {
    const std::string_view text = message;
    WriteToStderr(text);
    if (!text.empty() && !text.ends_with('\n')) WriteToStderr("\n");
  }
  if (severity == log_severity::FATAL) IMMEDIATE_CRASH();
}

LogText::int_type LogText::overflow(int_type c) {
  const size_t used = view().size();
  std::string longer(2 * used, '\0');
  memcpy(longer.data(), pbase(), used);
  long_text_.swap(longer);
  setp(long_text_.data(), long_text_.data() + long_text_.size());
  pbump(static_cast<int>(used));
  return sputc(traits_type::to_char_type(c));
}

LogMessage::LogMessage(const char* file, int line, LogSeverity severity, int error)
    : saved_errno_(errno), severity_(severity), file_(file), line_(line), error_(error) {
  WritePrefix(stream_, file, line, severity);
  message_start_ = text_.view().size();
  errno = saved_errno_;
}

LogMessage::~LogMessage() {
  Flush();
  errno = saved_errno_;
}

std::string_view LogMessage::Summarize(char (&buffer)[kSummarySize]) const {
  const std::string_view message = text_.view().substr(message_start_);
  const char* const slash = strrchr(file_, '/');
  const int length = FormatToBuffer(buffer, kSummarySize, "%s:%d: %.*s", slash ? slash + 1 : file_,
                                    line_, static_cast<int>(message.size()), message.data());
  return {buffer, std::min(static_cast<size_t>(length), kSummarySize - 1)};
}

void LogMessage::Flush() {
  // The description is written to `text_` directly, since the caller may have left `stream_` in an
  // error state.
  if (error_ != kNoError) {
    char description[256];
    SafeStrerror(error_, description, sizeof(description));
    char text[300];
    text_.sputn(text, FormatToBuffer(text, sizeof(text), ": %s (%d)", description, error_));
  }
  TraceInstantEvent("log", "LogMessage", [this](TraceEventContext& event) {
    event.SetLogMessage(file_, line_, text_.view().substr(message_start_));
  });
  if (severity_ == log_severity::FATAL && !g_fatal_key_taken.exchange(true)) {
    char summary[kSummarySize];
    g_fatal_key.Set(Summarize(summary));
  }
  if (IsFitForLog(text_.view())) {
    text_.sputc('\n');
    SendToDestinations(text_.view());
  } else {
    SendToDestinations(MakeFitForLog(text_.view()) + '\n');
  }
  if (severity_ == log_severity::FATAL) IMMEDIATE_CRASH();
}

void LogMessage::SendToDestinations(std::string_view text) {
  const uint32_t destination = g_destination.load(std::memory_order_relaxed);
  const bool serious = severity_ == log_severity::ERROR || severity_ == log_severity::FATAL;
  if ((destination & kLogToStderr) || (serious && (destination & ~kLogToFile) == 0))
    WriteToStderr(text);
  if (destination & kLogToFile) WriteToLogFile(text, severity_);
  if (!g_is_initialized && (severity_ == log_severity::WARNING || severity_ == log_severity::ERROR))
    KeepEarlyRecord(text);
  // The system log comes last, since it depends on another process.
  if (destination & kLogToSystemLog) g_system_log_function(SystemLogPriority(severity_), text);
}

}  // namespace base
