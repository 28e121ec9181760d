#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATION_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATION_H_

#include <stdint.h>

#include <string>

#include "base/containers/expected.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/values/values.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/znx_component.h"
#include "components/update_client/protocol/protocol_response.h"

// Types and functions that all steps of a pipeline use. A pipeline is a list of steps by which the
// update server describes how to get and install a package.
namespace update_client {

// The types of the events that pings report ("eventtype").
enum class EventType : int32_t {
  kInstall = 2,
  kUpdate = 3,
  kDownload = 14,
  kRunAction = 42,
  kXz = 60,
  kZucc = 61,
  kPuff = 62,
  kZnx3 = 63,
  kUnknownOperation = 64,
};

// Creates an event that contains its type, its result, and those numbers of `error` that aren't 0.
base::Value::Dict MakeEvent(EventType type, bool succeeded, const CategorizedError& error);
inline base::Value::Dict MakeSimpleOperationEvent(const CategorizedError& error, EventType type) {
  return MakeEvent(type, !error.is_error(), error);
}

// Returns the free space on the disk of a directory in bytes, or -1 if it isn't known. Runs on the
// thread pool.
using AvailableSpaceQuery = base::RepeatingCallback<int64_t(const base::FilePath&)>;

// What a step knows about its request and its application, and callbacks by which it reports its
// state, events, progress and result. The callbacks must be called on the pipeline's sequence.
struct OperationContext {
  base::scoped_refptr<Configurator> config;
  AvailableSpaceQuery get_available_space;
  bool is_foreground = false;
  std::string session_id;
  std::string app_id;
  ZnxComponent component;
  // The data for the installer that `component.install_data_index` selects in the server's
  // response. `MakePipeline` sets it.
  std::string install_data = {};

  base::RepeatingCallback<void(ComponentStatus)> track_state;
  base::RepeatingCallback<void(base::Value::Dict)> add_event;
  base::RepeatingCallback<void(int64_t downloaded, int64_t total)> download_progress;
  base::RepeatingCallback<void(int32_t percent)> install_progress;
  base::RepeatingCallback<void(const InstallerResult&)> install_result;
};

using OperationOutcome = base::Expected<base::FilePath, CategorizedError>;
using OperationCallback = base::OnceCallback<void(OperationOutcome)>;

// Starts one step of a pipeline. `step` is the server's description. `input` is the file that the
// previous step has produced, or empty.
//
// `done` runs once, in a later task on the calling sequence, with the file for the next step. Until
// then `context` and `step` must stay valid. A step that fails deletes the files that it has
// created. The returned closure cancels the step if the step supports that.
using Operation = base::OnceClosure(const OperationContext& context, const OperationResult& step,
                                    const base::FilePath& input, OperationCallback done);

// Returns the path for the output of a step: a file called `name` in the directory of `input`. If
// `input` itself has this name, "_2" is appended.
base::FilePath OutputBeside(const base::FilePath& input, std::string name);

// Adds an event with the outcome of a step, and posts `done` with the outcome.
void ReportOutcome(const OperationContext& context, EventType type, OperationCallback done,
                   OperationOutcome outcome);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATION_H_
