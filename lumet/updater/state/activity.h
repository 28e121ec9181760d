#ifndef LUMET_UPDATER_STATE_ACTIVITY_H_
#define LUMET_UPDATER_STATE_ACTIVITY_H_

#include <string>
#include <vector>

#include "components/update_client/model/persisted_data_interface.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// An application says that it has been used by leaving a file with its id as name, in any ASCII
// case, in "Library/Tarvel/TarvelBrowserUpdate/Actives" of its user's home. The file counts if the
// updater can write to it, and is cleared only if it belongs to the owner of that home.
//
// The User scope looks into its user's home, the System scope into all below "/home", where it
// follows no link of a user's, and clears nothing in a home of root's. That happens on the thread
// pool; a home that can't be read, or doesn't answer, says nothing.
class ActivityDataService final : public update_client::ActivityDataService {
 public:
  explicit ActivityDataService(UpdaterScope scope) : scope_(scope) {}

  void GetActiveBits(const std::vector<std::string>& ids,
                     update_client::ActiveBitsCallback callback) const override;
  void GetAndClearActiveBits(const std::vector<std::string>& ids,
                             update_client::ActiveBitsCallback callback) override;
  // The files don't tell.
  int32_t GetDaysSinceLastActive(const std::string& id) const override {
    return update_client::kDateUnknown;
  }
  int32_t GetDaysSinceLastRollCall(const std::string& id) const override {
    return update_client::kDateUnknown;
  }

 private:
  const UpdaterScope scope_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_ACTIVITY_H_
