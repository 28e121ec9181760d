#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_CANCELLATION_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_CANCELLATION_H_

#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Lets a caller cancel work that consists of several steps. The code that does the work calls
// `OnCancel` when a step begins and `Clear` when the step has ended, and checks `IsCancelled`
// before the next step. Must be used on a single sequence, but references may be released on any
// thread.
class Cancellation : public base::RefCountedThreadSafe<Cancellation> {
 public:
  // Stops the current step, if there is one. A second call without a `Clear` in between ends the
  // process.
  void Cancel();
  bool IsCancelled() const { return cancelled_; }

  // Sets the closure that stops the current step, in place of the previous closure. If the work was
  // already cancelled, `stop` runs immediately.
  void OnCancel(base::OnceClosure stop);
  void Clear() { stop_ = base::DoNothing(); }

 private:
  friend class base::RefCountedThreadSafe<Cancellation>;
  ~Cancellation() = default;

  bool cancelled_ = false;
  base::OnceClosure stop_ = base::DoNothing();
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_CANCELLATION_H_
