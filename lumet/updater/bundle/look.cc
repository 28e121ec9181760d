#include "lumet/updater/bundle/look.h"

#include <fcntl.h>
#include <stdint.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <memory>
#include <optional>
#include <set>

#include "base/core/descriptor_table.h"
#include "base/core/lock.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "base/diagnostics/logging.h"
#include "base/hash/hash.h"
#include "base/threading/platform_thread.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr base::TimeDelta kPatience = base::Seconds(5);
constexpr base::TimeDelta kLeastPatience = base::Milliseconds(500);
constexpr size_t kMaxSilentPlaces = 64;

// The places of which this process knows that nothing answers there. A thread waits at each.
class SilentPlaces {
 public:
  static SilentPlaces& Get() {
    static auto& places = *new SilentPlaces;
    return places;
  }

  // Halved with each, so that the waiting doesn't add up. None for one of these places, and when
  // there are too many.
  base::TimeDelta PatienceWith(const base::FilePath& path) {
    const base::AutoLock hold(lock_);
    if (places_.contains(path) || places_.size() >= kMaxSilentPlaces) return base::TimeDelta();
    return std::max(kPatience / (int64_t{1} << std::min(places_.size(), size_t{10})),
                    kLeastPatience);
  }

  // `Remove` comes after the result, so no place stays here that has answered.
  bool AddUnlessReady(const base::FilePath& path, const std::future<int>& result) {
    const base::AutoLock hold(lock_);
    if (result.wait_for(std::chrono::seconds(0)) == std::future_status::ready) return false;
    places_.insert(path);
    return true;
  }

  void Remove(const base::FilePath& path) {
    const base::AutoLock hold(lock_);
    places_.erase(path);
  }

 private:
  base::Lock lock_;
  std::set<base::FilePath> places_;
};

// Whether it is the first time that this is said about `path`.
bool IsNews(const base::FilePath& path, int error) {
  static auto& lock = *new base::Lock;
  static auto& said = *new std::set<std::pair<base::FilePath, int>>;
  const base::AutoLock hold(lock);
  return said.emplace(path, error).second;
}

// Has the looks of all processes at one place follow each other, for as long as the result lives.
// One byte of a file stands for each place; the file stays empty.
base::ScopedFD WaitForTurn(const base::FilePath& path) {
  const UpdaterScope scope = geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser;
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (!directory) return {};
  base::ScopedFD turns(open(directory->Append("looks.lock").value().c_str(),
                            O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  struct flock place = {};
  place.l_type = F_WRLCK;
  place.l_start = static_cast<off_t>(base::HashStringToUint64(path.value()) >> 2);
  place.l_len = 1;
  if (turns.is_valid()) fcntl(turns.get(), F_OFD_SETLKW, &place);
  return turns;
}

// Deletes itself when it has looked.
class Looker final : public base::PlatformThread::Delegate {
 public:
  Looker(const base::FilePath& path, std::function<int()> look)
      : path_(path), look_(std::move(look)) {}
  ~Looker() override = default;

  std::future<int> GetResult() { return result_.get_future(); }

  void ThreadMain() override {
    result_.set_value(Run());
    SilentPlaces::Get().Remove(path_);
    delete this;
  }

 private:
  int Run() {
    if (!base::LeaveDescriptorTable()) return errno;
    const base::ScopedFD turn = WaitForTurn(path_);
    return look_();
  }

  const base::FilePath path_;
  const std::function<int()> look_;
  std::promise<int> result_;
};

int LookAside(const base::FilePath& path, std::function<int()> look) {
  SilentPlaces& silent_places = SilentPlaces::Get();
  const base::TimeDelta patience = silent_places.PatienceWith(path);
  if (patience.is_zero()) return ETIMEDOUT;

  auto looker = std::make_unique<Looker>(path, std::move(look));
  std::future<int> result = looker->GetResult();
  if (!base::PlatformThread::CreateNonJoinableWithType(/*stack_size=*/0, looker.get(),
                                                       base::ThreadType::kDefault)) {
    return EAGAIN;
  }
  (void)looker.release();
  result.wait_for(std::chrono::microseconds(patience.InMicroseconds()));
  return silent_places.AddUnlessReady(path, result) ? ETIMEDOUT : result.get();
}

}  // namespace

int RunLook(const base::FilePath& path, std::function<int()> look) {
  const base::ScopedBlockingCall blocking(FROM_HERE, base::BlockingType::kMayBlock);
  const int error = LookAside(path, std::move(look));
  if (error == 0 || !IsNews(path, error)) return error;
  if (error == ETIMEDOUT) {
    LOG(WARNING) << "Passed over, since nothing answers there: " << path;
  } else if (error == ELOOP) {
    LOG(WARNING) << "Left alone, since a user could lead the way there elsewhere: " << path;
  } else {
    errno = error;
    VPLOG(1) << "Failed to stat: " << path;
  }
  return error;
}

}  // namespace updater
