#ifndef LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_
#define LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_

#include <optional>
#include <span>
#include <string>

#include "lumet/updater/service/records.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// What `vdadmin` is asked for. It has one command:
//
//   vdadmin --register --productid ID --version VERSION
//           [--xcpath PATH]                             the existence checker
//           [--tag-path PLIST --tag-key KEY]            where the channel tag stands
//           [--version-path PLIST --version-key KEY]    where the installed version stands
//           [--brand-path PLIST --brand-key VDBrandID]  the updater reads no other key
//           [--system-store]                            in place of the user's scope
//           [--keep-place]                              fails if another application has the id
//
// The argument after an option is its value, also when it is empty or begins with dashes. Relative
// paths are made absolute, since the server has another directory.
struct AdminOptions {
  // `arguments` are those after the program's name. If they are anything else than the above,
  // `*error` says what is wrong.
  static std::optional<AdminOptions> Parse(std::span<const char* const> arguments,
                                           std::string* error);

  UpdaterScope scope = UpdaterScope::kUser;
  RegistrationRequest registration;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_OPTIONS_H_
