#ifndef COMPONENTS_SERVICES_PATCH_FILE_PATCHER_IMPL_H_
#define COMPONENTS_SERVICES_PATCH_FILE_PATCHER_IMPL_H_

#include "components/services/patch/file_patcher.h"

namespace patch {

// Applies each patch during the call. This blocks the sequence, but the worker process has nothing
// else to do. The files are closed before the reply is sent.
class FilePatcherImpl {
 public:
  using Interface = idl::FilePatcher;

  void On(Interface::PatchFilePuff, base::File old_file, base::File patch, base::File output,
          Interface::PatchFilePuff::Callback reply);
  void On(Interface::PatchFileExeDelta, base::File old_file, base::File patch, base::File output,
          Interface::PatchFileExeDelta::Callback reply);
};

}  // namespace patch

#endif  // COMPONENTS_SERVICES_PATCH_FILE_PATCHER_IMPL_H_
