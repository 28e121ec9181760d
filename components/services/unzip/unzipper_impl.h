#ifndef COMPONENTS_SERVICES_UNZIP_UNZIPPER_IMPL_H_
#define COMPONENTS_SERVICES_UNZIP_UNZIPPER_IMPL_H_

#include "base/task/sequenced_task_runner.h"
#include "components/services/unzip/unzipper.h"

namespace unzip {

// Extracts and decodes on a sequence of the thread pool, one call after the other. The two
// questions about an archive are answered at once, and block the object's own sequence.
class UnzipperImpl {
 public:
  using Interface = idl::Unzipper;

  UnzipperImpl();

  void On(Interface::Unzip, base::File archive,
          ferry::PendingRemote<storage::idl::Directory> directory, idl::UnzipOptions options,
          std::optional<ferry::PendingRemote<idl::UnzipFilter>> filter,
          std::optional<ferry::PendingRemote<idl::UnzipListener>> listener,
          Interface::Unzip::Callback reply);
  void On(Interface::DetectEncoding, base::File archive, Interface::DetectEncoding::Callback reply);
  void On(Interface::GetExtractedSize, base::File archive,
          Interface::GetExtractedSize::Callback reply);
  void On(Interface::DecodeXz, base::File input, base::File output,
          Interface::DecodeXz::Callback reply);

 private:
  const base::scoped_refptr<base::SequencedTaskRunner> runner_;
};

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_UNZIPPER_IMPL_H_
