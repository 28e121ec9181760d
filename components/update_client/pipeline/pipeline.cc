#include "components/update_client/pipeline/pipeline.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/task/thread_pool.h"
#include "components/update_client/files/file_utils.h"
#include "components/update_client/model/cancellation.h"
#include "components/update_client/model/post.h"
#include "components/update_client/pipeline/operations.h"
#include "components/update_client/stores/znx_cache.h"

namespace update_client {
namespace {

struct OperationKind {
  std::string_view type;
  EventType event_type;
  Operation* start;
  bool (*is_complete)(const OperationResult&);
  // Whether the step produces a temporary file on the way to a package. If the cache already has
  // this package, the step is skipped.
  bool makes_file = false;
  // Whether the step needs the file of a previous step.
  bool needs_input = false;
};

constexpr std::string_view kInstallType = "znx3";
constexpr std::string_view kActionType = "run";

bool IsCompleteDownload(const OperationResult& step) {
  return !step.urls.empty() && step.size > 0 && !step.sha256_out.empty();
}
bool IsCompletePatch(const OperationResult& step) {
  return !step.sha256_previous.empty() && !step.sha256_out.empty();
}
bool IsCompleteXz(const OperationResult&) { return true; }
bool IsCompleteInstall(const OperationResult& step) { return !step.sha256_in.empty(); }
bool IsCompleteRun(const OperationResult& step) { return !step.path.empty(); }

constexpr OperationKind kOperationKinds[] = {
    {"download", EventType::kDownload, DownloadOperation, IsCompleteDownload, true},
    {"puff", EventType::kPuff, PuffOperation, IsCompletePatch, true, true},
    {"zucc", EventType::kZucc, ZuccOperation, IsCompletePatch, true, true},
    {"xz", EventType::kXz, XzOperation, IsCompleteXz, true, true},
    {kInstallType, EventType::kZnx3, InstallOperation, IsCompleteInstall},
    {kActionType, EventType::kRunAction, RunAction, IsCompleteRun},
};

const OperationKind* FindKind(const OperationResult& step) {
  const auto kind = std::ranges::find(kOperationKinds, step.type, &OperationKind::type);
  return kind == std::end(kOperationKinds) ? nullptr : kind;
}

using Steps = std::span<const OperationResult>;

bool IsInstall(const OperationResult& step) { return step.type == kInstallType; }
bool IsAction(const OperationResult& step) { return step.type == kActionType; }

// The reason why a pipeline can't be run, and the type of the event that reports it.
struct Flaw {
  ProtocolError error;
  EventType event_type;
};

std::optional<Flaw> FindFlaw(Steps steps) {
  for (const OperationResult& step : steps) {
    const OperationKind* kind = FindKind(step);
    if (!kind) {
      VLOG(2) << "Unrecognized operation '" << step.type << "', skipping pipeline.";
      return Flaw{ProtocolError::kUnsupportedOperation, EventType::kUnknownOperation};
    }
    if (!kind->is_complete(step)) return Flaw{ProtocolError::kMalformedPipeline, kind->event_type};
  }
  // Apart from "run" steps, the last step must install a package. Otherwise the pipeline would
  // succeed without an update, for example after a download whose file is then deleted.
  const auto last = std::find_if_not(steps.rbegin(), steps.rend(), IsAction);
  if (last == steps.rend() ? steps.empty() : !IsInstall(*last))
    return Flaw{ProtocolError::kMalformedPipeline, EventType::kUnknownOperation};
  return std::nullopt;
}

// Runs the pipelines of one response, one after another.
class Pipeline : public base::RefCountedThreadSafe<Pipeline> {
 public:
  // `pipelines` must not be empty.
  Pipeline(OperationContext context, std::vector<PipelineResult> pipelines)
      : context_(std::move(context)),
        add_event_(context_.add_event),
        pipelines_(std::move(pipelines)) {}

  base::OnceClosure Start(PipelineCallback done) {
    done_ = std::move(done);
    StartPipeline();
    return base::BindOnce(&Cancellation::Cancel, cancellation_);
  }

 private:
  friend class base::RefCountedThreadSafe<Pipeline>;

  // The progress of the current pipeline.
  struct Progress {
    size_t step = 0;
    base::FilePath file;  // The next step's input.
    bool package_is_cached = false;
    std::vector<base::FilePath> temporary_files;
  };

  ~Pipeline() = default;

  Steps steps() const { return pipelines_[current_].operations; }
  const OperationResult& step() const { return steps()[progress_.step]; }
  const OperationKind& kind() const { return *FindKind(step()); }

  void StartPipeline() {
    progress_ = Progress();
    context_.add_event = base::BindRepeating(
        [add_event = add_event_, id = pipelines_[current_].pipeline_id](base::Value::Dict event) {
          event.Set("pipeline_id", id);
          add_event.Run(std::move(event));
        });
    if (const std::optional<Flaw> flaw = FindFlaw(steps())) return Fail(*flaw);
    StartNext();
  }

  void StartNext() {
    if (!kind().makes_file) return RunOperation();
    if (progress_.package_is_cached) return Post(base::BindOnce(&Pipeline::Advance, this));
    const auto install = std::ranges::find_if(steps().subspan(progress_.step), IsInstall);
    context_.config->PackageCache()->GetByHash(install->sha256_in,
                                               base::BindOnce(&Pipeline::OnCacheLookup, this));
  }

  void OnCacheLookup(ZnxCache::PathOrError package) {
    if (cancellation_->IsCancelled()) return EndPipeline(Categorize(ServiceError::kCancelled));
    if (!package.has_value()) return RunOperation();
    progress_.package_is_cached = true;
    progress_.file = package.value();
    Advance();
  }

  void RunOperation() {
    if (kind().needs_input && progress_.file.empty())
      return Fail({ProtocolError::kMalformedPipeline, kind().event_type});
    // `context_` and `step()` must stay valid until the step has ended. The callback keeps this
    // object, which owns them, alive.
    cancellation_->OnCancel(kind().start(context_, step(), progress_.file,
                                         base::BindOnce(&Pipeline::OnOperationDone, this)));
  }

  void Fail(const Flaw& flaw) {
    ReportOutcome(context_, flaw.event_type, base::BindOnce(&Pipeline::OnOperationDone, this),
                  Categorize(flaw.error));
  }

  void OnOperationDone(OperationOutcome outcome) {
    cancellation_->Clear();
    if (!outcome.has_value()) return EndPipeline(outcome.error());
    progress_.file = outcome.value();
    if (kind().makes_file) progress_.temporary_files.push_back(progress_.file);
    // The next steps belong to another package, so they start without a file.
    if (IsInstall(step())) {
      progress_.file = base::FilePath();
      progress_.package_is_cached = false;
    }
    Advance();
  }

  void Advance() {
    if (++progress_.step == steps().size()) return EndPipeline({});
    if (!cancellation_->IsCancelled()) return StartNext();
    // The pipeline was cancelled. If only "run" steps were left, it succeeds all the same: the new
    // version is installed, and must be recorded.
    const bool is_installed = std::ranges::any_of(steps().first(progress_.step), IsInstall) &&
                              std::ranges::all_of(steps().subspan(progress_.step), IsAction);
    EndPipeline(is_installed ? CategorizedError() : Categorize(ServiceError::kCancelled));
  }

  // Deletes the temporary files that are left. Usually each step has deleted its input, but a file
  // can be left after a failure or a cancellation.
  void EndPipeline(const CategorizedError& error) {
    if (progress_.temporary_files.empty()) return FallBackOrFinish(error);
    base::ThreadPool::PostTaskAndReply(FROM_HERE, kFileTaskTraits,
                                       base::BindOnce([files = progress_.temporary_files] {
                                         for (const base::FilePath& file : files)
                                           DeleteFileAndEmptyParent(file);
                                       }),
                                       base::BindOnce(&Pipeline::FallBackOrFinish, this, error));
  }

  void FallBackOrFinish(const CategorizedError& error) {
    // A pipeline that has only "run" steps installs nothing. So its success doesn't clear the error
    // of an earlier pipeline.
    if (error.is_error() || std::ranges::any_of(steps(), IsInstall)) error_ = error;
    if (error.is_error() && !cancellation_->IsCancelled() && ++current_ < pipelines_.size())
      return StartPipeline();
    std::move(done_).Run(error_);
  }

  OperationContext context_;
  // The caller's callback for events. `context_.add_event` adds the id of the current pipeline to
  // each event, and then calls this callback.
  const base::RepeatingCallback<void(base::Value::Dict)> add_event_;
  const std::vector<PipelineResult> pipelines_;
  size_t current_ = 0;
  Progress progress_;
  CategorizedError error_;  // The result of all pipelines so far.
  const base::scoped_refptr<Cancellation> cancellation_ = base::MakeRefCounted<Cancellation>();
  PipelineCallback done_;
};

std::string FindInstallData(const AppResult& answer, const std::string& index) {
  const auto data = std::ranges::find(answer.data, index, &DataResult::index);
  return index.empty() || data == answer.data.end() ? std::string() : data->text;
}

PipelineOrError MakeStarter(OperationContext context, const AppResult& answer) {
  if (answer.status == "noupdate") return CategorizedError();
  if (answer.status != "ok") return CategorizedError{.category = ErrorCategory::kUpdateCheck};

  context.install_data = FindInstallData(answer, context.component.install_data_index);
  std::vector<PipelineResult> pipelines = answer.pipelines;
  // A response with the status "ok" but without pipelines is an error. To report it, an empty
  // pipeline is added, which always fails.
  if (pipelines.empty()) pipelines.emplace_back();
  return PipelineStarter(base::BindOnce(
      &Pipeline::Start, base::MakeRefCounted<Pipeline>(std::move(context), std::move(pipelines))));
}

}  // namespace

void MakePipeline(OperationContext context, const AppResult& answer,
                  base::OnceCallback<void(PipelineOrError)> done) {
  Post(base::BindOnce(std::move(done), MakeStarter(std::move(context), answer)));
}

}  // namespace update_client
