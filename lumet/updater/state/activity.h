#ifndef LUMET_UPDATER_STATE_ACTIVITY_H_
#define LUMET_UPDATER_STATE_ACTIVITY_H_

#include <string>
#include <vector>

#include "components/update_client/model/persisted_data_interface.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Finds out which applications have been used. An application reports that it is in use by creating
// a file in the folder "Library/Tarvel/TarvelBrowserUpdate/Actives" of its user's home directory.
// The file's name is the application's ID, in any ASCII case. The file counts if the updater can
// write to it. `GetAndClearActiveBits` then deletes it if it belongs to the owner of the home
// directory.
//
// In the User scope, the updater looks into its user's home directory. In the System scope, it
// looks into all directories in "/home". There, it doesn't follow symbolic links that a user may
// have created, and deletes nothing in home directories that belong to root.
//
// All this is done on the thread pool. Home directories that can't be read, or don't respond, are
// skipped.
class ActivityDataService final : public update_client::ActivityDataService {
 public:
  explicit ActivityDataService(UpdaterScope scope) : scope_(scope) {}

  void GetActiveBits(const std::vector<std::string>& ids,
                     update_client::ActiveBitsCallback callback) const override;
  void GetAndClearActiveBits(const std::vector<std::string>& ids,
                             update_client::ActiveBitsCallback callback) override;
  // The files don't say when an application was used.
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
