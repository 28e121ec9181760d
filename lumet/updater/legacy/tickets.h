#ifndef LUMET_UPDATER_LEGACY_TICKETS_H_
#define LUMET_UPDATER_LEGACY_TICKETS_H_

#include <optional>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/util/scope.h"

// The legacy updater keeps one ticket for each application in "Vordell.ticketstore", a property
// list in the form of a keyed archive: "$objects" is a list of all objects, which refer to each
// other by their positions, with 0 for nothing. "root" in "$top" refers to a dictionary, whose
// "NS.objects" refer to the tickets. Their members are texts, named like the options of `vdadmin`:
//
//   productid  version  xcpath  tag-path  tag-key  version-path  version-key  brand-path  brand-key
namespace updater {

// Nothing if the store is no such archive, or has more than 1000 tickets. A ticket is left out if
// its product id isn't valid, a path isn't absolute, or a member is no text of at most 4096 bytes.
// One without a valid version gets kNullVersion, since it would register nothing otherwise.
std::optional<std::vector<RegistrationRequest>> ParseTicketStore(std::string_view store);

// Runs `register_app` for each ticket of the scope before it returns. False when there is a store
// that can't be got at. One that is damaged, or in the System scope may have been written by
// somebody other than root, is logged and has no tickets: it will be no better the next time, and
// must not keep the updater from ever serving. Blocks.
bool MigrateLegacyUpdaters(UpdaterScope scope,
                           base::RepeatingCallback<void(const RegistrationRequest&)> register_app);

}  // namespace updater

#endif  // LUMET_UPDATER_LEGACY_TICKETS_H_
