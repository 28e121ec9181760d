#include <optional>
#include <utility>

#include "base/files/file_util.h"
#include "base/functional/callback_helpers.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/model/post.h"
#include "components/update_client/pipeline/operations.h"
#include "components/update_client/pipeline/unpacker.h"
#include "components/update_client/stores/znx_cache.h"

namespace update_client {
namespace {

void DeleteThen(const base::FilePath& path, base::OnceClosure next) {
  base::ThreadPool::PostTaskAndReply(FROM_HERE, kFileTaskTraits, base::BindOnce([path] {
                                       RetryFileOperation(&base::DeletePathRecursively, path);
                                     }),
                                     std::move(next));
}

bool IsRefusal(const CategorizedError& unpack_error) {
  return unpack_error.code == ToCode(UnpackerError::kNoPackage) ||
         unpack_error.code == ToCode(UnpackerError::kInvalidPackage);
}

class Installation : public base::RefCounted<Installation> {
 public:
  Installation(const OperationContext& context, const OperationResult& step, base::FilePath input,
               OperationCallback done)
      : context_(context), step_(step), input_(std::move(input)), done_(std::move(done)) {}

  void Start() {
    context_.track_state.Run(ComponentStatus::kUpdating);
    Configurator& config = *context_.config;
    auto unpacker = base::MakeRefCounted<Unpacker>(
        context_.app_id, config.ProductId(), input_, config.UnzipperSource()->Create(),
        base::BindPostTaskToCurrentDefault(base::BindOnce(&Installation::CachePackage, this)));
    base::ThreadPool::CreateSequencedTaskRunner(kFileTaskTraits)
        ->PostTask(FROM_HERE,
                   base::BindOnce(&Unpacker::Verify, std::move(unpacker),
                                  context_.component.required_key_hash,
                                  static_cast<VerifierFormat>(context_.component.package_format),
                                  config.PackagePublisherKeys()));
  }

 private:
  friend class base::RefCounted<Installation>;
  ~Installation() = default;

  // Moves the package into the cache, which deletes the application's previous package. So this
  // must not happen before the signatures have been verified. It happens before the installation,
  // so that the next attempt needs no download if the installation fails.
  void CachePackage(Unpacker::Result unpacked) {
    if (IsRefusal(unpacked.error)) return InstallComplete({.error = unpacked.error});
    context_.config->PackageCache()->Put(
        input_, context_.app_id, step_.sha256_in,
        base::BindOnce(&Installation::OnCacheAnswered, this, std::move(unpacked)));
  }

  void OnCacheAnswered(Unpacker::Result unpacked, ZnxCache::PathOrError cached) {
    if (cached.has_value()) return Install(std::move(unpacked));
    DeleteThen(input_, base::BindOnce(&Installation::Install, this, std::move(unpacked)));
  }

  void Install(Unpacker::Result unpacked) {
    if (unpacked.error.is_error()) return InstallComplete({.error = unpacked.error});
    CHECK(context_.component.installer);
    context_.install_progress.Run(-1);

    std::optional<InstallParams> params;
    if (!step_.path.empty()) params = {step_.path, step_.arguments, context_.install_data};
    Installer::ProgressCallback progress =
        base::BindRepeating([runner = base::SequencedTaskRunner::GetCurrentDefault(),
                             self = progress_factory_.GetWeakPtr()](int32_t percent) {
          runner->PostTask(FROM_HERE, base::BindOnce(&Installation::OnProgress, self, percent));
        });
    base::ThreadPool::PostTask(
        FROM_HERE, kInstallerTaskTraits,
        base::BindOnce(&Installer::Install, context_.component.installer, unpacked.unpack_directory,
                       unpacked.public_key, std::move(params), std::move(progress),
                       base::BindPostTaskToCurrentDefault(base::BindOnce(
                           &Installation::OnInstallerDone, this, unpacked.unpack_directory))));
  }

  void OnProgress(int32_t percent) { context_.install_progress.Run(percent); }

  void OnInstallerDone(const base::FilePath& unpack_directory, InstallerResult result) {
    progress_factory_.InvalidateWeakPtrs();
    DeleteThen(unpack_directory,
               base::BindOnce(&Installation::InstallComplete, this, std::move(result)));
  }

  void InstallComplete(const InstallerResult& result) {
    context_.add_event.Run(MakeSimpleOperationEvent(result.error, EventType::kZnx3));
    context_.install_result.Run(result);
    Post(base::BindOnce(std::move(done_), result.error.is_error() ? OperationOutcome(result.error)
                                                                  : OperationOutcome(input_)));
  }

  const OperationContext& context_;
  const OperationResult& step_;
  const base::FilePath input_;
  OperationCallback done_;
  base::WeakPtrFactory<Installation> progress_factory_{this};
};

}  // namespace

base::OnceClosure InstallOperation(const OperationContext& context, const OperationResult& step,
                                   const base::FilePath& input, OperationCallback done) {
  base::MakeRefCounted<Installation>(context, step, input, std::move(done))->Start();
  return base::DoNothing();
}

}  // namespace update_client
