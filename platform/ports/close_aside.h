#ifndef PLATFORM_PORTS_CLOSE_ASIDE_H_
#define PLATFORM_PORTS_CLOSE_ASIDE_H_

#include <functional>
#include <vector>

#include "platform/ports/message_port.h"

// Closing can take as long as another user likes: a socket that he has set to linger waits for its
// peer, a file of his own file system waits for him. That holds for what he has sent, and for any
// right, to send or to receive, of a port whose other end he has had: what he left in it is closed
// with it. All these are closed here, where nobody waits.
namespace platform {

// Returns at once. The handles are closed on a thread of their own, which doesn't put up with
// lingering, and then `on_closed` runs there. Only when the system has no thread to give does all
// this happen within the call. May be called on any thread.
void CloseAside(std::vector<MachHandle> handles, std::function<void()> on_closed = {});
void CloseAside(MachHandle handle);

// Whether all threads for closing, 256, are stuck. Further handles then wait for one of them, and
// whoever takes on new clients stops doing so, as `BootstrapAccept` does: this bounds what piles
// up.
bool IsClosingBackedUp();

}  // namespace platform

#endif  // PLATFORM_PORTS_CLOSE_ASIDE_H_
