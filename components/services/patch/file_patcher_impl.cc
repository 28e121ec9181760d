/*
 * Passes the received files to the puff or exe_delta patcher and replies with its status as a
 * number. The two patchers have separate status types, so the number has a meaning only together
 * with the method that was called.
 */
#include "components/services/patch/file_patcher_impl.h"

#include "base/threading/thread_restrictions.h"
#include "components/exe_delta/exe_delta_integration.h"
#include "components/puff/puff_patch.h"

namespace patch {

void FilePatcherImpl::On(Interface::PatchFilePuff, base::File old_file, base::File patch,
                         base::File output, Interface::PatchFilePuff::Callback reply) {
  // Permits the file access of the patcher on this sequence for the length of the call.
  const base::ScopedAllowBlocking allow_blocking;
  const puff::PatchStatus status =
      puff::ApplyPuffPatch(std::move(old_file), std::move(patch), std::move(output));
  std::move(reply).Run(static_cast<int32_t>(status));
}

void FilePatcherImpl::On(Interface::PatchFileExeDelta, base::File old_file, base::File patch,
                         base::File output, Interface::PatchFileExeDelta::Callback reply) {
  const base::ScopedAllowBlocking allow_blocking;
  const exe_delta::PatchStatus status = exe_delta::ApplyExeDeltaFiles(
      std::move(old_file), std::move(patch), std::move(output), /*keep_new_file_on_error=*/false);
  std::move(reply).Run(static_cast<int32_t>(status));
}

}  // namespace patch
