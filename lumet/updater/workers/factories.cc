/*
 * Runs each patch and each xz decoding in a worker process of its own. The factories and the
 * objects they create hold nothing but the scope. The state of a running operation is in a
 * reference-counted call object, which opens a `Connection`, sends open files to the worker and
 * waits for the reply. A reply, a lost worker and a failed start all lead to the call's `Finish`,
 * which closes the connection before it reports the result. Zip archives are unpacked directly in
 * this process.
 */
#include "lumet/updater/workers/factories.h"

#include <optional>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/task/thread_pool.h"
#include "components/services/patch/file_patcher.h"
#include "components/services/unzip/unzipper.h"
#include "ferry/public/bindings/remote.h"
#include "lumet/updater/workers/worker_process.h"
#include "zip/unzip.h"

namespace updater {
namespace {

using base::File;
using base::FilePath;
using base::scoped_refptr;
using patch::idl::FilePatcher;

// A worker process and the connection to it. Must be used on one sequence.
template <typename Interface>
class Connection {
 public:
  // Starts the worker. Returns the reason if that fails, otherwise std::nullopt. `on_lost` runs if
  // the worker exits before `Close` is called.
  std::optional<WorkerFailure> Open(UpdaterScope scope, const char* name,
                                    const std::vector<const char*>& switches,
                                    base::OnceClosure on_lost) {
    auto pipe = process_.emplace().Start(scope, name, switches);
    // `process_` stays set after a failed start. The caller still has to call `Close`, which both
    // call classes do in `Finish`.
    if (!pipe.has_value()) return pipe.error();
    remote_.Bind(ferry::PendingRemote<Interface>(std::move(pipe.value())));
    remote_.set_disconnect_handler(std::move(on_lost));
    return std::nullopt;
  }

  ferry::Remote<Interface>* operator->() { return &remote_; }

  void Kill() {
    // There is no process before `Open` or after `Close`, and then this does nothing.
    if (process_) process_->Kill();
  }

  void Close() {
    // The connection goes first, so that the end of the process isn't reported as a loss. This
    // also releases the callbacks, and with them their references to the call object.
    remote_.reset();
    process_.reset();
  }

 private:
  std::optional<WorkerProcess> process_;
  ferry::Remote<Interface> remote_;
};

// Patches one file in a worker. The callbacks in `worker_` keep this object alive.
class PatchCall : public base::RefCountedThreadSafe<PatchCall> {
 public:
  explicit PatchCall(update_client::Patcher::Callback done) : done_(std::move(done)) {}

  template <typename Method>
  void Start(UpdaterScope scope, bool is_foreground, File old_file, File patch, File output) {
    // The caller drops its reference right after `Start`. From then on, only the copies of `self`
    // in the two callbacks keep this object alive, until `Finish` closes the connection.
    const scoped_refptr<PatchCall> self = this;
    std::vector<const char*> switches = {kPatchWorkerSwitch};
    if (!is_foreground) switches.push_back(kPatchWorkerBackgroundSwitch);
    // `Open` returns a value only if it failed, so a true condition means that there is no worker.
    if (const auto failure =
            worker_.Open(scope, "patcher", switches,
                         base::BindOnce(&PatchCall::Fail, self, WorkerFailure::kLost)))
      return Fail(*failure);
    worker_->Call<Method>(std::move(old_file), std::move(patch), std::move(output),
                          base::BindOnce(&PatchCall::Finish, self));
  }

 private:
  // Failures share one number with the worker's own results, so the callback needs no second
  // parameter.
  void Fail(WorkerFailure failure) { Finish(static_cast<int32_t>(failure)); }

  void Finish(int32_t result) {
    // `done_` can run only once. Closing first ensures that a lost connection can't call `Finish`
    // again after a reply.
    worker_.Close();
    std::move(done_).Run(result);
  }

  Connection<FilePatcher> worker_;
  update_client::Patcher::Callback done_;
};

class OutOfProcessPatcher : public update_client::Patcher {
 public:
  explicit OutOfProcessPatcher(UpdaterScope scope) : scope_(scope) {}

  void PatchPuff(bool is_foreground, File old_file, File patch, File output,
                 Callback done) override {
    // Unlike `DecodeXz`, this posts no task: the worker is started on the calling sequence.
    base::MakeRefCounted<PatchCall>(std::move(done))
        ->Start<FilePatcher::PatchFilePuff>(scope_, is_foreground, std::move(old_file),
                                            std::move(patch), std::move(output));
  }

  void PatchExeDelta(bool is_foreground, File old_file, File patch, File output,
                     Callback done) override {
    base::MakeRefCounted<PatchCall>(std::move(done))
        ->Start<FilePatcher::PatchFileExeDelta>(scope_, is_foreground, std::move(old_file),
                                                std::move(patch), std::move(output));
  }

 private:
  const UpdaterScope scope_;
};

// Decodes one xz file in a worker. Runs on a sequence of its own. Reports only one result, even if
// `Cancel` is called at the same moment as the worker replies.
class DecodeCall : public base::RefCountedThreadSafe<DecodeCall> {
 public:
  explicit DecodeCall(update_client::Unzipper::Callback done) : done_(std::move(done)) {}

  void Start(UpdaterScope scope, const FilePath& input_path, const FilePath& output_path) {
    // Both files are opened here, and the worker gets the open files instead of their paths.
    File input(input_path, File::FLAG_OPEN | File::FLAG_READ);
    if (!input.IsValid()) {
      VLOG(1) << "Failed to open input file.";
      return Finish(false);
    }
    // FLAG_CREATE fails if the file exists, so a decoding never overwrites one.
    File output(output_path, File::FLAG_CREATE | File::FLAG_READ | File::FLAG_WRITE);
    if (!output.IsValid()) {
      VLOG(1) << "Failed to open output file.";
      return Finish(false);
    }
    // Set only once this call has created the file. If the output existed before, this stays
    // empty, and `Finish` leaves that file alone.
    created_file_ = output_path;
    const scoped_refptr<DecodeCall> self = this;
    // The reason for a failed start is dropped here, since the callback takes only a bool.
    if (worker_.Open(scope, "unzipper", {kUnzipWorkerSwitch},
                     base::BindOnce(&DecodeCall::Finish, self, false)))
      return Finish(false);
    worker_->Call<unzip::idl::Unzipper::DecodeXz>(std::move(input), std::move(output),
                                                  base::BindOnce(&DecodeCall::Finish, self));
  }

  void Cancel() {
    // `Finish` has consumed `done_` if a result was already reported. A late cancellation then
    // changes nothing and keeps the decoded file.
    if (!done_) return;
    // Must come before `Finish`, which forgets the process, so that nothing would be left to kill.
    worker_.Kill();
    Finish(false);
  }

 private:
  void Finish(bool succeeded) {
    worker_.Close();
    // Deletes a partial file before the callback runs, so that the caller can't find it or collide
    // with it in another attempt.
    if (!succeeded && created_file_) base::DeleteFile(*created_file_);
    std::move(done_).Run(succeeded);
  }

  Connection<unzip::idl::Unzipper> worker_;
  std::optional<FilePath> created_file_;
  update_client::Unzipper::Callback done_;
};

class OutOfProcessUnzipper : public update_client::Unzipper {
 public:
  explicit OutOfProcessUnzipper(UpdaterScope scope) : scope_(scope) {}

  void Unzip(const FilePath& zip_file, const FilePath& destination, UnzipCallback done) override {
    const bool succeeded = zip::UnzipToDirectory(zip_file, destination, {}, /*create_links=*/true);
    std::move(done).Run(succeeded, errno);
  }

  base::OnceClosure DecodeXz(const FilePath& xz_file, const FilePath& output,
                             Callback done) override {
    const auto call = base::MakeRefCounted<DecodeCall>(std::move(done));
    // Each decoding gets a new sequence, so several can run side by side. Opening and deleting
    // files may block, which the trait permits.
    const auto runner = base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()});
    // As soon as the task below runs, `done` can destroy this unzipper. So the returned closure
    // must not use the unzipper.
    runner->PostTask(FROM_HERE, base::BindOnce(&DecodeCall::Start, call, scope_, xz_file, output));
    // Uses the same sequence as the task above. So `Cancel` can't run before `Start` or in the
    // middle of it, and `done_` needs no lock.
    return base::BindOnce(
        [runner, call] { runner->PostTask(FROM_HERE, base::BindOnce(&DecodeCall::Cancel, call)); });
  }

 private:
  const UpdaterScope scope_;
};

class PatcherFactory : public update_client::PatcherFactory {
 public:
  explicit PatcherFactory(UpdaterScope scope) : scope_(scope) {}

  scoped_refptr<update_client::Patcher> Create() const override {
    return base::MakeRefCounted<OutOfProcessPatcher>(scope_);
  }

 private:
  const UpdaterScope scope_;
};

class UnzipperFactory : public update_client::UnzipperFactory {
 public:
  explicit UnzipperFactory(UpdaterScope scope) : scope_(scope) {}

  std::unique_ptr<update_client::Unzipper> Create() const override {
    return std::make_unique<OutOfProcessUnzipper>(scope_);
  }

 private:
  const UpdaterScope scope_;
};

}  // namespace

scoped_refptr<update_client::PatcherFactory> MakePatcherFactory(UpdaterScope scope) {
  return base::MakeRefCounted<PatcherFactory>(scope);
}

scoped_refptr<update_client::UnzipperFactory> MakeUnzipperFactory(UpdaterScope scope) {
  return base::MakeRefCounted<UnzipperFactory>(scope);
}

}  // namespace updater
