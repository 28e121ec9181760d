#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_

#include <stdint.h>

#include "base/files/file.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Creates a new file from an old file and a patch. The patch is untrusted input.
//
// The functions are called on a sequence of the thread pool that may block, with three open files.
// `done` runs there once, during the call or later. Its result is 0 if `output` has the complete
// new file.
class Patcher : public base::RefCountedThreadSafe<Patcher> {
 public:
  using Callback = base::OnceCallback<void(int32_t result)>;

  // Applies a patch of the format "puff", which is made for compressed files. `output` is open for
  // writing only.
  virtual void PatchPuff(bool is_foreground, base::File old_file, base::File patch,
                         base::File output, Callback done) = 0;
  // Applies a patch of the format "zucc", which is made for executables. `output` is open for
  // reading and writing.
  virtual void PatchExeDelta(bool is_foreground, base::File old_file, base::File patch,
                             base::File output, Callback done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<Patcher>;
  virtual ~Patcher() = default;
};

class PatcherFactory : public base::RefCountedThreadSafe<PatcherFactory> {
 public:
  // Must be cheap, since it is called on the engine's sequence.
  virtual base::scoped_refptr<Patcher> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<PatcherFactory>;
  virtual ~PatcherFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_
