/*
 * Answers questions about the use of applications from a set of ids that the test holds, and hands
 * each set to its callback through `Post` instead of calling it directly.
 */
#ifndef COMPONENTS_UPDATE_CLIENT_TESTING_FAKE_ACTIVITY_H_
#define COMPONENTS_UPDATE_CLIENT_TESTING_FAKE_ACTIVITY_H_

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "components/update_client/model/persisted_data_interface.h"
#include "components/update_client/model/post.h"

namespace update_client {

// Says that the applications in `active` have been used. The test owns this set and can change it.
class FakeActivity : public ActivityDataService {
 public:
  explicit FakeActivity(std::set<std::string>& active) : active_(active) {}

  // Ignores the requested ids and reports the whole set as it is at the time of the call.
  void GetActiveBits(const std::vector<std::string>&, ActiveBitsCallback callback) const override {
    Post(base::BindOnce(std::move(callback), active_));
  }
  void GetAndClearActiveBits(const std::vector<std::string>&,
                             ActiveBitsCallback callback) override {
    // Empties the test's own set at once, so a second call reports nothing unless the test adds
    // ids again.
    Post(base::BindOnce(std::move(callback), std::exchange(active_, {})));
  }
  int32_t GetDaysSinceLastActive(const std::string&) const override { return 3; }
  int32_t GetDaysSinceLastRollCall(const std::string&) const override { return 4; }

 private:
  // The set must outlive this object.
  std::set<std::string>& active_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_TESTING_FAKE_ACTIVITY_H_
