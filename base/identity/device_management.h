#ifndef BASE_IDENTITY_DEVICE_MANAGEMENT_H_
#define BASE_IDENTITY_DEVICE_MANAGEMENT_H_

#include <stdint.h>

#include <string>

// Whether an organisation manages this machine. What is found first stays the answer as long as the
// process runs. Finding out blocks.
namespace base {

enum class DeviceManagementState : int32_t {
  kQueryFailed = 0,
  kUnrecognizedOutput = 1,
  kNotEnrolled = 2,
  kEnrolled = 3,
  kEnrolledUserApproved = 4,
  // The machine was enrolled when it was bought.
  kEnrolledViaDEP = 5,
};

// What the machine's management agent says.
DeviceManagementState GetDeviceManagementState();
bool IsMdmEnrolled();

struct DomainJoinState {
  // The machine is bound to a directory service.
  bool device_joined = false;
  // The account of the user who runs this process comes from one.
  bool user_in_directory = false;
};
DomainJoinState GetDomainJoinState();

bool IsManagedOrDomainJoinedDevice();

// Where the answers come from. They can be replaced before other threads run.
struct DeviceManagementSources {
  // Gives what the agent's tool "profiles" writes about enrolment, for example
  //   Enrolled via DEP: No
  //   MDM enrollment: Yes (User Approved)
  // False when it fails. A machine without the tool is not enrolled.
  bool (*read_enrollment)(std::string* text);
  DomainJoinState (*read_domain_join_state)();
};
extern DeviceManagementSources g_device_management_sources;

}  // namespace base

#endif  // BASE_IDENTITY_DEVICE_MANAGEMENT_H_
