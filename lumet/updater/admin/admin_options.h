#ifndef LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_
#define LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_

#include <optional>
#include <span>
#include <string>

#include "lumet/updater/service/records.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The command line of `vdadmin`, which has one command:
//
//   vdadmin --register --productid ID --version VERSION
//           [--xcpath PATH]                             the application's path; it counts as
//                                                       uninstalled once nothing is there
//           [--tag-path PLIST --tag-key KEY]            the file and key of the channel tag
//           [--version-path PLIST --version-key KEY]    the file and key of the installed version
//           [--brand-path PLIST --brand-key VDBrandID]  the file of the brand code
//           [--system-store]                            registers in the System scope, and not in
//                                                       the User scope
//           [--keep-place]                              fails if the id is registered with another
//                                                       path that still exists
//
// "VDBrandID" is the only key that is accepted for the brand code.
//
// The value of an option is always the next argument, even if that is empty or begins with dashes.
// Relative paths are made absolute, since the background process has another working directory.
struct AdminOptions {
  // Reads the arguments that follow the name of the program. If they are invalid, returns
  // std::nullopt, and an error message in `*error`.
  static std::optional<AdminOptions> Parse(std::span<const char* const> arguments,
                                           std::string* error);

  UpdaterScope scope = UpdaterScope::kUser;
  RegistrationRequest registration;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_
