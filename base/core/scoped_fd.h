#ifndef BASE_CORE_SCOPED_FD_H_
#define BASE_CORE_SCOPED_FD_H_

#include <stdint.h>

#include <span>
#include <utility>

namespace base {

// Owns one file descriptor and closes it when reset or destroyed. -1 means none. Closing a
// descriptor that somebody else already closed ends the process, since by then the number may
// belong to another file. errno survives the closing.
class ScopedFD {
 public:
  ScopedFD() = default;
  explicit ScopedFD(int fd) : fd_(fd) {}
  ScopedFD(ScopedFD&& other) noexcept : fd_(other.release()) {}
  ScopedFD& operator=(ScopedFD&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~ScopedFD() { reset(); }

  int get() const { return fd_; }
  bool is_valid() const { return fd_ >= 0; }

  // Gives the descriptor away without closing it.
  [[nodiscard]] int release() { return std::exchange(fd_, -1); }

  // Takes `fd` over. Resetting to the descriptor already held ends the process.
  void reset(int fd = -1);

 private:
  int fd_ = -1;
};

// A new pipe, whose ends children don't inherit. Both are none, with errno set, when the system has
// no room for it.
struct Pipe {
  Pipe();

  ScopedFD read_end;
  ScopedFD write_end;
};

// Writes all bytes, with a single system call unless the file takes fewer at once. False, with
// errno set, on failure; a part may be written then.
bool WriteAll(int fd, std::span<const uint8_t> bytes);

}  // namespace base

#endif  // BASE_CORE_SCOPED_FD_H_
