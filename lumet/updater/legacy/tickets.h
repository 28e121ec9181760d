#ifndef LUMET_UPDATER_LEGACY_TICKETS_H_
#define LUMET_UPDATER_LEGACY_TICKETS_H_

#include <optional>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/util/scope.h"

// Reads the registrations of the legacy updater. That updater has stored one "ticket" for each
// application in the file "Vordell.ticketstore", a property list that is organised as a keyed
// archive:
//
// - "$objects" is a list of all objects. Objects refer to each other by their positions in this
//   list. Position 0 stands for "no object".
// - The entry "root" of "$top" refers to a dictionary, whose "NS.objects" is a list of references
//   to the tickets.
// - A ticket is a dictionary of strings, whose keys are named like the options of `vdadmin`:
//   productid, version, xcpath, tag-path, tag-key, version-path, version-key, brand-path and
//   brand-key.
namespace updater {

// Returns the tickets in `store`, the content of a "Vordell.ticketstore" file. Returns std::nullopt
// if `store` isn't a keyed archive with tickets, or contains more than 1000 tickets.
//
// Skips a ticket if its product ID isn't valid, if a path isn't absolute, or if a value isn't a
// string or is longer than 4096 bytes. If a ticket has no valid version, the result contains
// `kNullVersion`, since an application without a version wouldn't count as registered.
std::optional<std::vector<RegistrationRequest>> ParseTicketStore(std::string_view store);

// Calls `register_app` for each application that the scope's legacy updater has registered, before
// it returns. Blocks.
//
// Returns false if the file with the registrations exists, but can't be opened now. The caller
// should then try again later. If the file is damaged, or if a user other than root may have
// written it in the System scope, logs that and returns true: further attempts would fail as well.
bool MigrateLegacyUpdaters(UpdaterScope scope,
                           base::RepeatingCallback<void(const RegistrationRequest&)> register_app);

}  // namespace updater

#endif  // LUMET_UPDATER_LEGACY_TICKETS_H_
