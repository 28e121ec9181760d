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

// What the steps of a pipeline have in common.
namespace update_client {

// The "eventtype" under which the server hears of something.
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

// An event with the type, whether it went well, and those numbers of the error that aren't 0.
base::Value::Dict MakeEvent(EventType type, bool succeeded, const CategorizedError& error);
inline base::Value::Dict MakeSimpleOperationEvent(const CategorizedError& error, EventType type) {
  return MakeEvent(type, !error.is_error(), error);
}

// The free bytes on the volume of a directory, or -1. Runs on the thread pool.
using AvailableSpaceQuery = base::RepeatingCallback<int64_t(const base::FilePath&)>;

// For whom operations work, and whom they tell. The callbacks run on the pipeline's sequence.
struct OperationContext {
  base::scoped_refptr<Configurator> config;
  AvailableSpaceQuery get_available_space;
  bool is_foreground = false;
  std::string session_id;
  std::string app_id;
  ZnxComponent component;
  // What the server sent for the component's install data index. `MakePipeline` fills it in.
  std::string install_data = {};

  base::RepeatingCallback<void(ComponentStatus)> track_state;
  base::RepeatingCallback<void(base::Value::Dict)> add_event;
  base::RepeatingCallback<void(int64_t downloaded, int64_t total)> download_progress;
  base::RepeatingCallback<void(int32_t percent)> install_progress;
  base::RepeatingCallback<void(const InstallerResult&)> install_result;
};

using OperationOutcome = base::Expected<base::FilePath, CategorizedError>;
using OperationCallback = base::OnceCallback<void(OperationOutcome)>;

// Starts one step as the server has described it, with the file of the step before, or with the
// empty path. `done` runs once, in a later task of the calling sequence, with the file for the next
// step. Until then `context` and `step` stay as they are.
//
// A step that fails leaves no file of its own making behind. Returns a closure that asks it to end
// early, which not every step can.
using Operation = base::OnceClosure(const OperationContext& context, const OperationResult& step,
                                    const base::FilePath& input, OperationCallback done);

// Where a step puts the file that it makes of `input`: beside it under `name`, or under a longer
// one if that is the input's own.
base::FilePath OutputBeside(const base::FilePath& input, std::string name);

// Sends the simple event for the outcome, and posts `done` with it.
void ReportOutcome(const OperationContext& context, EventType type, OperationCallback done,
                   OperationOutcome outcome);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATION_H_
