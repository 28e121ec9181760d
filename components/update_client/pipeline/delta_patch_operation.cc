/*
 * Turns an old file from the cache and a patch into a new file, whose path is passed on only if
 * its SHA-256 is the expected one. `StartPatch` asks the cache for the old file, and a
 * reference-counted object carries the work on from there: patching on a thread pool sequence,
 * then the hash check and the cleanup. Its bound callbacks keep it alive between these steps. Both
 * ways to finish, `GiveUp` and `VerifyAndCleanUp`, delete the patch before they report the outcome
 * to the sequence that started the operation.
 */
#include <functional>
#include <utility>

#include "base/files/file_util.h"
#include "base/functional/callback_helpers.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/files/retry_file_operation.h"
#include "components/update_client/pipeline/operations.h"
#include "components/update_client/stores/znx_cache.h"

namespace update_client {
namespace {

using base::File;

struct PatchFormat {
  // A pointer to either method of `Patcher` fits here, because both have the same signature.
  decltype(&Patcher::PatchPuff) apply;
  uint32_t output_flags;
  EventType event_type;
};

constexpr PatchFormat kPuff = {&Patcher::PatchPuff, File::FLAG_CREATE_ALWAYS | File::FLAG_WRITE,
                               EventType::kPuff};
// `FLAG_CREATE` fails if the output already exists, whereas `kPuff` replaces an existing file.
// `FLAG_READ` is needed because this patcher also reads its output.
constexpr PatchFormat kZucc = {&Patcher::PatchExeDelta,
                               File::FLAG_CREATE | File::FLAG_READ | File::FLAG_WRITE,
                               EventType::kZucc};

// Reported in place of a patcher's result if one of the three files can't be opened.
constexpr int32_t kCannotOpenFile = 2;

// The traits of tasks for background updates. No user waits for such an update, and the process may
// end before the task has finished.
constexpr base::TaskTraits kBackgroundTraits = {base::MayBlock(), base::TaskPriority::kBestEffort,
                                                base::TaskShutdownBehavior::kContinueOnShutdown};

// Applies a patch on a sequence of its own. Everything that is needed there is copied into this
// object, since the `OperationContext` may only be used on the pipeline's sequence.
class DeltaPatchOperation : public base::RefCountedThreadSafe<DeltaPatchOperation> {
 public:
  // Must run on the pipeline's sequence, because `done_` is bound to the current one. `context` is
  // bound by reference, so it must outlive the report.
  DeltaPatchOperation(const PatchFormat& format, const OperationContext& context,
                      std::string out_hash, const base::FilePath& patch, OperationCallback done)
      : format_(format),
        patcher_(context.config->PatcherSource()->Create()),
        is_foreground_(context.is_foreground),
        out_hash_(std::move(out_hash)),
        patch_(patch),
        output_(OutputBeside(patch, "delta_patch_out")),
        done_(base::BindPostTaskToCurrentDefault(base::BindOnce(
            &ReportOutcome, std::cref(context), format.event_type, std::move(done)))) {}

  void CacheLookupDone(ZnxCache::PathOrError previous) {
    if (!previous.has_value()) {
      // Deleting the patch may block, so even this failure is finished in the thread pool.
      base::ThreadPool::PostTask(
          FROM_HERE, kFileTaskTraits,
          base::BindOnce(&DeltaPatchOperation::GiveUp, this, previous.error()));
      return;
    }
    // The patcher needs a sequence that may block, and runs its callback there, so the
    // verification can block as well.
    base::ThreadPool::CreateSequencedTaskRunner(is_foreground_ ? kFileTaskTraits
                                                               : kBackgroundTraits)
        ->PostTask(FROM_HERE, base::BindOnce(&DeltaPatchOperation::Patch, this, previous.value()));
  }

 private:
  friend class base::RefCountedThreadSafe<DeltaPatchOperation>;
  ~DeltaPatchOperation() = default;

  void GiveUp(CacheError error) {
    DeleteFileAndEmptyParent(patch_);
    std::move(done_).Run(Categorize(error));
  }

  void Patch(const base::FilePath& previous) {
    File old_file(previous, File::FLAG_OPEN | File::FLAG_READ);
    File patch(patch_, File::FLAG_OPEN | File::FLAG_READ);
    File output(output_, format_.output_flags);
    // An invalid file ends here with the result 2, before the patcher is called. The cleanup is
    // the same as after a failed patch.
    if (!old_file.IsValid() || !patch.IsValid() || !output.IsValid())
      return VerifyAndCleanUp(kCannotOpenFile);
    ((*patcher_).*format_.apply)(is_foreground_, std::move(old_file), std::move(patch),
                                 std::move(output),
                                 base::BindOnce(&DeltaPatchOperation::VerifyAndCleanUp, this));
  }

  void VerifyAndCleanUp(int32_t result) {
    // Only the file is deleted, not its directory, since the output lies beside it.
    RetryFileOperation(&base::DeleteFile, patch_);
    // The hash is computed only after the result 0. On success the output stays on disk for
    // whoever receives its path.
    if (result == 0 && VerifyFileSha256(output_, out_hash_)) return std::move(done_).Run(output_);
    DeleteFileAndEmptyParent(output_);
    // A result such as 2 is reported as `kPatchFailed` with 2 as the extra code. The result 0 gets
    // here only with a wrong hash.
    std::move(done_).Run(result ? Categorize(UnpackerError::kPatchFailed, result)
                                : Categorize(UnpackerError::kPatchedHashMismatch));
  }

  // A reference suffices, because `kPuff` and `kZucc` exist as long as the process.
  const PatchFormat& format_;
  const base::scoped_refptr<Patcher> patcher_;
  const bool is_foreground_;
  const std::string out_hash_;
  const base::FilePath patch_;
  const base::FilePath output_;
  OperationCallback done_;  // May be run on any sequence.
};

base::OnceClosure StartPatch(const PatchFormat& format, const OperationContext& context,
                             const OperationResult& step, const base::FilePath& input,
                             OperationCallback done) {
  context.track_state.Run(ComponentStatus::kPatching);
  context.config->PackageCache()->GetByHash(
      step.sha256_previous,
      base::BindOnce(&DeltaPatchOperation::CacheLookupDone,
                     base::MakeRefCounted<DeltaPatchOperation>(format, context, step.sha256_out,
                                                               input, std::move(done))));
  // A started patch can't be cancelled, so the caller gets a closure that does nothing.
  return base::DoNothing();
}

}  // namespace

base::OnceClosure PuffOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done) {
  return StartPatch(kPuff, context, step, input, std::move(done));
}

base::OnceClosure ZuccOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done) {
  return StartPatch(kZucc, context, step, input, std::move(done));
}

}  // namespace update_client
