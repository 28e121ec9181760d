#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_

#include <stdint.h>

#include "base/files/file.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Makes a new file of an old one and a patch. The patch is hostile input.
//
// Called on a sequence of the thread pool that may block. `done` runs there, once, during the call
// or later, with 0 when `output` holds the result. All three files are open.
class Patcher : public base::RefCountedThreadSafe<Patcher> {
 public:
  using Callback = base::OnceCallback<void(int32_t result)>;

  // A patch that looks into deflate streams. `output` is open for writing only.
  virtual void PatchPuff(bool is_foreground, base::File old_file, base::File patch,
                         base::File output, Callback done) = 0;
  // A patch that knows executables. `output` is open for reading and writing.
  virtual void PatchExeDelta(bool is_foreground, base::File old_file, base::File patch,
                             base::File output, Callback done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<Patcher>;
  virtual ~Patcher() = default;
};

class PatcherFactory : public base::RefCountedThreadSafe<PatcherFactory> {
 public:
  // Cheap: most patchers are never used.
  virtual base::scoped_refptr<Patcher> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<PatcherFactory>;
  virtual ~PatcherFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_PATCHER_H_
