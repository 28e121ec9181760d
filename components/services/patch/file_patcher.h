#ifndef COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_
#define COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_

#include <stdint.h>

#include "base/files/file.h"
#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

namespace patch::idl {

// The interface of the worker process that applies patches. The worker receives open files and
// never a path.
struct FilePatcher {
  static constexpr char kName[] = "patch.idl.FilePatcher";

  // Returns 0 if `output` has the complete new file.
  using Patch = ferry::Reply<int32_t>(base::File old_file, base::File patch, base::File output);

  // Returns a `puff::PatchStatus`.
  using PatchFilePuff = ferry::Method<0, "PatchFilePuff", Patch>;
  // Returns an `exe_delta::PatchStatus`. `output` must be open for reading as well.
  using PatchFileExeDelta = ferry::Method<1, "PatchFileExeDelta", Patch>;

  using All = ferry::Methods<PatchFilePuff, PatchFileExeDelta>;
};

}  // namespace patch::idl

#endif  // COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_
