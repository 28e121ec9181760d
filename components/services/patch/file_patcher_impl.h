#ifndef COMPONENTS_SERVICES_PATCH_FILE_PATCHER_IMPL_H_
#define COMPONENTS_SERVICES_PATCH_FILE_PATCHER_IMPL_H_

#include "components/services/patch/file_patcher.h"

namespace patch {

// Applies each patch at once, and blocks its sequence meanwhile: a worker has nothing else to do.
// The files are closed when it answers.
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
