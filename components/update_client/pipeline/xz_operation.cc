#include <functional>
#include <memory>
#include <utility>

#include "base/files/file_util.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/pipeline/operations.h"

namespace update_client {
namespace {

OperationOutcome CleanUp(const base::FilePath& input, const base::FilePath& output, bool decoded) {
  RetryFileOperation(&base::DeleteFile, input);
  if (decoded) return output;
  DeleteFileAndEmptyParent(output);
  return Categorize(UnpackerError::kXzFailed);
}

// The first argument only keeps the unzipper alive until decoding has ended.
void OnDecoded(std::unique_ptr<Unzipper>, const base::FilePath& input, const base::FilePath& output,
               OperationCallback report, bool decoded) {
  base::ThreadPool::PostTaskAndReplyWithResult(FROM_HERE, kFileTaskTraits,
                                               base::BindOnce(&CleanUp, input, output, decoded),
                                               std::move(report));
}

}  // namespace

base::OnceClosure XzOperation(const OperationContext& context, const OperationResult& step,
                              const base::FilePath& input, OperationCallback done) {
  context.track_state.Run(ComponentStatus::kDecompressing);
  const base::FilePath output = OutputBeside(input, "decoded_xz");
  OperationCallback report =
      base::BindOnce(&ReportOutcome, std::cref(context), EventType::kXz, std::move(done));
  std::unique_ptr<Unzipper> owned = context.config->UnzipperSource()->Create();
  Unzipper& unzipper = *owned;
  return unzipper.DecodeXz(input, output,
                           base::BindPostTaskToCurrentDefault(base::BindOnce(
                               &OnDecoded, std::move(owned), input, output, std::move(report))));
}

}  // namespace update_client
