#ifndef COMPONENTS_SERVICES_UNZIP_UNZIPPER_IMPL_H_
#define COMPONENTS_SERVICES_UNZIP_UNZIPPER_IMPL_H_

#include "base/task/sequenced_task_runner.h"
#include "components/services/unzip/unzipper.h"

namespace unzip {

// Extracts archives and decodes xz files one after another on a sequence of the thread pool.
// `DetectEncoding` and `GetExtractedSize` do their work during the call and block the sequence of
// this object.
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
