#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_CANCELLATION_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_CANCELLATION_H_

#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Connects whoever may cancel a piece of work with the step of it that is running. The worker
// calls `OnCancel` when a step begins and `Clear` when it is over, and asks `IsCancelled` before
// the next one. Used on one sequence; references may go on any.
class Cancellation : public base::RefCountedThreadSafe<Cancellation> {
 public:
  // Stops the step that is running, if any. Doing so twice without a `Clear` in between ends the
  // process.
  void Cancel();
  bool IsCancelled() const { return cancelled_; }

  // `stop` takes the place of the closure given before. After `Cancel` it runs at once.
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
