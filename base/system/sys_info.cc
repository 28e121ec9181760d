#include "base/system/sys_info.h"

#include <errno.h>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <map>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

#if defined(__x86_64__)
constexpr std::string_view kArchitecture = "x86_64";
#else
constexpr std::string_view kArchitecture = "arm64";
#endif

// Returns the value of a kernel setting, or an empty string if there is no such setting.
std::string ReadSysctl(std::string_view name) {
  std::string path, text;
  ReplaceChars(name, ".", "/", &path);
  ReadFileToString(FilePath("/proc/sys").Append(path), &text);
  return std::string(TrimWhitespaceASCII(text));
}

// Reads the kernel's setting, since an emulator changes what `uname` returns.
std::string_view MachineArchitecture() {
  static const std::string_view architecture = []() -> std::string_view {
    const std::string name = ReadSysctl("kernel.arch");
    return name == "aarch64" ? "arm64" : name == "x86_64" ? "x86_64" : kArchitecture;
  }();
  return architecture;
}

int CountSlowestProcessors() {
  std::map<int, int> processors_by_speed;
  for (int i = 0; i < NumberOfProcessors(); ++i) {
    const std::string name = "/sys/devices/system/cpu/cpu" + NumberToString(i) + "/cpu_capacity";
    std::string text;
    int speed = 0;
    if (!ReadFileToString(FilePath(name), &text) || !StringToInt(TrimWhitespaceASCII(text), &speed))
      return 0;
    ++processors_by_speed[speed];
  }
  return processors_by_speed.size() > 1 ? processors_by_speed.begin()->second : 0;
}

int64_t BlocksToBytes(uint64_t blocks, uint64_t block_size) {
  int64_t bytes = 0;
  const bool overflows = __builtin_mul_overflow(blocks, block_size, &bytes);
  return overflows ? std::numeric_limits<int64_t>::max() : bytes;
}

}  // namespace

constinit const PlatformFacts kPlatformFacts = {
    .os_name = "Mac OS X", .os_version = TARVEL_OS_VERSION, .os_architecture = kArchitecture};

std::string OperatingSystemName() { return std::string(kPlatformFacts.os_name); }

std::string OperatingSystemVersion() { return std::string(kPlatformFacts.os_version); }

std::string OperatingSystemArchitecture() {
  return std::string(ProcessIsTranslated() ? MachineArchitecture()
                                           : kPlatformFacts.os_architecture);
}

std::string ProcessArchitecture() { return std::string(kArchitecture); }

bool ProcessIsTranslated() { return MachineArchitecture() != kArchitecture; }

std::optional<int> GetSysctlIntValue(std::string_view name) {
  int value = 0;
  if (!StringToInt(ReadSysctl(name), &value)) return std::nullopt;
  return value;
}

int NumberOfProcessors() {
  static const int count = static_cast<int>(sysconf(_SC_NPROCESSORS_CONF));
  CHECK(count > 0);
  return count;
}

int NumberOfEfficientProcessors() {
  static const int count = CountSlowestProcessors();
  return count;
}

uint64_t AmountOfPhysicalMemory() {
  struct sysinfo info;
  PCHECK(sysinfo(&info) == 0);
  const uint64_t bytes = uint64_t{info.totalram} * info.mem_unit;
  constexpr uint64_t kLowEnd = 512 << 20;
  const CommandLine* const command_line = CommandLine::ForCurrentProcess();
  const bool is_low_end = command_line && command_line->HasSwitch("enable-low-end-device-mode");
  return is_low_end ? std::min(bytes, kLowEnd) : bytes;
}

size_t GetPageSize() {
  static const size_t size = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  return size;
}

bool IsVirtualMachine() {
  std::string processors;
  ReadFileToString(FilePath("/proc/cpuinfo"), &processors);
  return processors.find(" hypervisor") != std::string::npos;
}

std::string GetPlatformSerialNumber() {
  std::string number;
  ReadFileToString(FilePath("/sys/class/dmi/id/product_serial"), &number);
  return std::string(TrimWhitespaceASCII(number));
}

std::optional<DiskSpace> AmountOfDiskSpace(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  struct statvfs stat;
  if (TEMP_FAILURE_RETRY(statvfs(path.value().c_str(), &stat)) != 0) return std::nullopt;
  return DiskSpace{.total_bytes = BlocksToBytes(stat.f_blocks, stat.f_frsize),
                   .free_bytes = BlocksToBytes(stat.f_bavail, stat.f_frsize)};
}

std::optional<int64_t> AmountOfFreeDiskSpace(const FilePath& path) {
  const std::optional<DiskSpace> space = AmountOfDiskSpace(path);
  if (!space) return std::nullopt;
  return space->free_bytes;
}

}  // namespace base
