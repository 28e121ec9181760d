#ifndef BASE_SYSTEM_SYS_INFO_H_
#define BASE_SYSTEM_SYS_INFO_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_path.h"

namespace base {

// The operating system that is named in logs and in requests to update servers. Servers choose
// packages by these values, so `os_version` is a version of "Mac OS X" and not of Linux. It is set
// when the program is built.
struct PlatformFacts {
  std::string_view os_name;          // "Mac OS X"
  std::string_view os_version;       // "14.0.0"
  std::string_view os_architecture;  // "x86_64" or "arm64"
};
extern const PlatformFacts kPlatformFacts;

std::string OperatingSystemName();
std::string OperatingSystemVersion();
std::string OperatingSystemArchitecture();
// Returns the architecture for which this program was built.
std::string ProcessArchitecture();
// Returns whether this program runs in an emulator, because it was built for another architecture
// than the machine's. If it does, `OperatingSystemArchitecture` returns the machine's architecture.
bool ProcessIsTranslated();

// Returns the value of a kernel setting such as "kernel.pid_max". Returns std::nullopt if there is
// no such setting, or if its value isn't a number.
std::optional<int> GetSysctlIntValue(std::string_view name);

int NumberOfProcessors();
// Returns the number of processors of the slowest kind, or 0 if all processors are equally fast or
// the kernel doesn't tell their speed.
int NumberOfEfficientProcessors();

// Returns the size of the machine's memory in bytes, but at most 512 MiB if this process has the
// switch "enable-low-end-device-mode".
uint64_t AmountOfPhysicalMemory();

size_t GetPageSize();

bool IsVirtualMachine();
// Returns the serial number that the manufacturer has given to the machine. Returns an empty string
// if there is none, and for all users except root.
std::string GetPlatformSerialNumber();

struct DiskSpace {
  int64_t total_bytes = 0;
  int64_t free_bytes = 0;  // Without the space that is reserved for root.
};
// Return the space on the file system that contains `path`, or std::nullopt if nothing exists at
// `path`. They block.
std::optional<DiskSpace> AmountOfDiskSpace(const FilePath& path);
std::optional<int64_t> AmountOfFreeDiskSpace(const FilePath& path);

}  // namespace base

#endif  // BASE_SYSTEM_SYS_INFO_H_
