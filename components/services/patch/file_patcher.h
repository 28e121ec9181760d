#ifndef COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_
#define COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_

#include <stdint.h>

#include "base/files/file.h"
#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

namespace patch::idl {

// What the patch worker serves. It gets open files and never a path.
struct FilePatcher {
  static constexpr char kName[] = "patch.idl.FilePatcher";

  // The answer is 0 when the output holds the new file.
  using Patch = ferry::Reply<int32_t>(base::File old_file, base::File patch, base::File output);

  // Answers a `puff::PatchStatus`.
  using PatchFilePuff = ferry::Method<0, "PatchFilePuff", Patch>;
  // Answers an `exe_delta::PatchStatus`. The output must be open for reading as well.
  using PatchFileExeDelta = ferry::Method<1, "PatchFileExeDelta", Patch>;

  using All = ferry::Methods<PatchFilePuff, PatchFileExeDelta>;
};

}  // namespace patch::idl

#endif  // COMPONENTS_SERVICES_PATCH_FILE_PATCHER_H_
