#ifndef BASE_IDENTITY_DEVICE_MANAGEMENT_H_
#define BASE_IDENTITY_DEVICE_MANAGEMENT_H_

#include <stdint.h>

#include <string>

// Tells whether an organisation manages this machine. The first call of each function blocks. Its
// result is kept as long as the process runs.
namespace base {

enum class DeviceManagementState : int32_t {
  kQueryFailed = 0,
  kUnrecognizedOutput = 1,
  kNotEnrolled = 2,
  kEnrolled = 3,
  kEnrolledUserApproved = 4,
  // The machine was already enrolled when it was bought.
  kEnrolledViaDEP = 5,
};

// Returns the state that the machine's management agent reports.
DeviceManagementState GetDeviceManagementState();
bool IsMdmEnrolled();

struct DomainJoinState {
  // The machine belongs to a domain, that is, to a directory service.
  bool device_joined = false;
  // The account of the user who runs this process comes from a directory service.
  bool user_in_directory = false;
};
DomainJoinState GetDomainJoinState();

bool IsManagedOrDomainJoinedDevice();

// The functions that find out whether the machine is managed. Tests can replace them before other
// threads run.
struct DeviceManagementSources {
  // Sets `*text` to the output of the agent's tool "profiles", for example
  //   Enrolled via DEP: No
  //   MDM enrollment: Yes (User Approved)
  // Returns false if the tool fails. If the machine has no such tool, the text says that it isn't
  // enrolled.
  bool (*read_enrollment)(std::string* text);
  DomainJoinState (*read_domain_join_state)();
};
extern DeviceManagementSources g_device_management_sources;

}  // namespace base

#endif  // BASE_IDENTITY_DEVICE_MANAGEMENT_H_
