#include "testing/silent_disk.h"

#include <fcntl.h>
#include <linux/fuse.h>
#include <string.h>
#include <sys/mount.h>
#include <unistd.h>

#include <array>

namespace testing {
namespace {

bool Mount(const std::string& path, int requests) {
  const std::string options =
      "fd=" + std::to_string(requests) + ",rootmode=40755,user_id=0,group_id=0,allow_other";
  return requests >= 0 && mount("silent", path.c_str(), "fuse", 0, options.c_str()) == 0;
}

}  // namespace

SilentDisk::SilentDisk(const base::FilePath& directory, Requests requests)
    : path_(directory.value()),
      requests_(open("/dev/fuse", O_RDWR | O_CLOEXEC)),
      is_mounted_(Mount(path_, requests_.get())) {
  if (is_mounted_ && requests == Requests::kTaken) taker_ = std::thread([this] { TakeRequests(); });
}

SilentDisk::~SilentDisk() {
  if (is_mounted_) umount2(path_.c_str(), MNT_FORCE | MNT_DETACH);
  if (taker_.joinable()) taker_.join();
}

// Only the greeting is answered, or the system would send nothing else.
void SilentDisk::TakeRequests() {
  std::array<char, 1 << 17> buffer;
  while (read(requests_.get(), buffer.data(), buffer.size()) > 0) {
    fuse_in_header request;
    memcpy(&request, buffer.data(), sizeof(request));
    if (request.opcode != FUSE_INIT) continue;
    struct {
      fuse_out_header header;
      fuse_init_out body;
    } answer = {};
    answer.header = {.len = sizeof(answer), .unique = request.unique};
    answer.body.major = FUSE_KERNEL_VERSION;
    answer.body.minor = FUSE_KERNEL_MINOR_VERSION;
    answer.body.max_write = 4096;
    (void)!write(requests_.get(), &answer, sizeof(answer));
  }
}

}  // namespace testing
