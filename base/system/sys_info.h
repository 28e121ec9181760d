#ifndef BASE_SYSTEM_SYS_INFO_H_
#define BASE_SYSTEM_SYS_INFO_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_path.h"

namespace base {

// What servers and logs are told about the operating system. The version is set when the program
// is built: servers choose packages by it, so it is a version of the named system.
struct PlatformFacts {
  std::string_view os_name;          // "Mac OS X"
  std::string_view os_version;       // "14.0.0"
  std::string_view os_architecture;  // "x86_64" or "arm64"
};
extern const PlatformFacts kPlatformFacts;

std::string OperatingSystemName();
std::string OperatingSystemVersion();
std::string OperatingSystemArchitecture();
// What the program was built for.
std::string ProcessArchitecture();
// Whether an emulator runs the program on a machine of the other architecture. That one is then
// the operating system's.
bool ProcessIsTranslated();

// A number among the kernel's settings, such as "kernel.pid_max". Nothing for any other name.
std::optional<int> GetSysctlIntValue(std::string_view name);

int NumberOfProcessors();
// How many processors are of the slowest kind; 0 when all are alike.
int NumberOfEfficientProcessors();

// In bytes. At most 512 MiB when the process has the switch "enable-low-end-device-mode".
uint64_t AmountOfPhysicalMemory();

size_t GetPageSize();

bool IsVirtualMachine();
// What the machine's maker gave it. Empty when there is none, and for all users but root.
std::string GetPlatformSerialNumber();

struct DiskSpace {
  int64_t total_bytes = 0;
  int64_t free_bytes = 0;  // For users other than root.
};
// The file system that holds `path`, which must exist. Blocks.
std::optional<DiskSpace> AmountOfDiskSpace(const FilePath& path);
std::optional<int64_t> AmountOfFreeDiskSpace(const FilePath& path);

}  // namespace base

#endif  // BASE_SYSTEM_SYS_INFO_H_
