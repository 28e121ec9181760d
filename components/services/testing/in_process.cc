/*
 * Implements the updater's patcher and unzipper interfaces by calling the patch, zip and xz code
 * directly. Patching and unzipping are complete, and their callback has run, when the call
 * returns. Only xz decoding is moved to the thread pool, and its callback runs there.
 */
#include "components/services/testing/in_process.h"

#include <atomic>

#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "components/exe_delta/exe_delta_integration.h"
#include "components/puff/puff_patch.h"
#include "components/services/unzip/xz_decoder.h"
#include "components/update_client/model/errors.h"
#include "zip/unzip.h"

namespace update_client::testing {
namespace {

using base::File;
using base::FilePath;

class InProcessPatcher : public Patcher {
  void PatchPuff(bool is_foreground, File old_file, File patch, File output,
                 Callback done) override {
    // The patch is applied while the argument is computed, so `done` runs last. `is_foreground`
    // has no effect here.
    std::move(done).Run(
        ToCode(puff::ApplyPuffPatch(std::move(old_file), std::move(patch), std::move(output))));
  }
  void PatchExeDelta(bool is_foreground, File old_file, File patch, File output,
                     Callback done) override {
    std::move(done).Run(
        ToCode(exe_delta::ApplyExeDeltaFiles(std::move(old_file), std::move(patch),
                                             std::move(output), /*keep_new_file_on_error=*/false)));
  }
};

class InProcessUnzipper : public Unzipper {
  using Flag = std::shared_ptr<std::atomic<bool>>;

  void Unzip(const FilePath& zip_file, const FilePath& destination, UnzipCallback done) override {
    const bool succeeded = zip::UnzipToDirectory(zip_file, destination, {}, /*create_links=*/true);
    // `errno` has a meaning only if `succeeded` is false, because success doesn't reset it.
    std::move(done).Run(succeeded, errno);
  }

  base::OnceClosure DecodeXz(const FilePath& xz_file, const FilePath& output,
                             Callback done) override {
    // The task and the returned closure share the flag, as either may outlive the other. It is
    // atomic because they can run on different threads.
    const Flag is_cancelled = std::make_shared<Flag::element_type>(false);
    base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})
        ->PostTask(FROM_HERE,
                   base::BindOnce(&Decode, xz_file, output, is_cancelled, std::move(done)));
    return base::BindOnce([](const Flag& flag) { *flag = true; }, is_cancelled);
  }

  // Static, and bound to its own copies of the paths, so the unzipper may be destroyed while a
  // decoder runs.
  static void Decode(const FilePath& xz_file, const FilePath& output, const Flag& is_cancelled,
                     Callback done) {
    // `FLAG_CREATE` opens new files only, so `output` must not exist yet. Both files are closed at
    // the end of this statement, before the callback runs.
    const bool is_decoded = unzip::DecodeXz(File(xz_file, File::FLAG_OPEN | File::FLAG_READ),
                                            File(output, File::FLAG_CREATE | File::FLAG_WRITE));
    // The flag is read after decoding, so a cancellation in the meantime still counts.
    std::move(done).Run(is_decoded && !*is_cancelled);
  }
};

class InProcessPatcherFactory : public PatcherFactory {
  base::scoped_refptr<Patcher> Create() const override {
    return base::MakeRefCounted<InProcessPatcher>();
  }
};

class InProcessUnzipperFactory : public UnzipperFactory {
  std::unique_ptr<Unzipper> Create() const override {
    return std::make_unique<InProcessUnzipper>();
  }
};

}  // namespace

base::scoped_refptr<PatcherFactory> MakeInProcessPatcherFactory() {
  return base::MakeRefCounted<InProcessPatcherFactory>();
}

base::scoped_refptr<UnzipperFactory> MakeInProcessUnzipperFactory() {
  return base::MakeRefCounted<InProcessUnzipperFactory>();
}

}  // namespace update_client::testing
