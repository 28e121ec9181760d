#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_

#include "base/containers/expected.h"
#include "base/functional/callback.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/pipeline/operation.h"
#include "components/update_client/protocol/protocol_response.h"

// Runs the pipelines of a response from the update server. A pipeline is a list of steps, which
// operations.h describes. Each step works on the file that the previous one has produced. If a
// pipeline fails, the next one in the response is tried. For example:
//
//   first:   download a patch, "puff", "znx3"
//   second:  download, "xz", "znx3"
//
// - A pipeline may install several packages.
// - If a package is already in the cache, the steps that would only produce it are skipped.
// - A pipeline fails before its first step if one of its steps is unknown or incomplete, or if the
//   last step apart from "run" steps isn't a "znx3".
// - Each event contains the "pipeline_id" of its pipeline.
// - A pipeline deletes all its files, whether it succeeds or not. Only packages in the cache
//   remain.
namespace update_client {

using PipelineCallback = base::OnceCallback<void(const CategorizedError&)>;

// Runs the pipelines one after another until one succeeds. `done` runs later on the same sequence,
// with no error or with the error of the last pipeline. If a pipeline fails and the next one
// succeeds, but has only "run" steps, `done` gets the error of the failed pipeline, because nothing
// was installed.
//
// The returned closure cancels the current step, if the step supports that. No other step starts.
// `done` then gets:
// - the error of the current step, if the step fails
// - no error, if the step succeeds and is the last one, or if a package was installed and only
//   "run" steps are left
// - `ServiceError::kCancelled` in all other cases
using PipelineStarter = base::OnceCallback<base::OnceClosure(PipelineCallback done)>;
using PipelineOrError = base::Expected<PipelineStarter, CategorizedError>;

// Prepares the update that the server offers for an application, and posts `done`. If the status of
// `answer` is "ok", `done` gets a function that starts the pipelines. Otherwise `done` gets an
// error with the code 0, whose category is `kNone` for the status "noupdate" and `kUpdateCheck` for
// all others.
void MakePipeline(OperationContext context, const AppResult& answer,
                  base::OnceCallback<void(PipelineOrError)> done);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_
