#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_

#include "base/containers/expected.h"
#include "base/functional/callback.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/pipeline/operation.h"
#include "components/update_client/protocol/protocol_response.h"

// The server prescribes an update as a pipeline, a list of the steps of operations.h in which each
// works on the file of the one before, and may name further pipelines to fall back on:
//
//   download a patch, "puff", "znx3"      or else      download, "xz", "znx3"
//
// A pipeline may install several packages. The steps that only lead to one are skipped when the
// cache has it already. A pipeline with a step that is unknown or incomplete fails when its turn
// comes, before any step has run, and so does one with steps that lead to no "znx3", unless it
// consists of "run" steps alone. Every event carries its "pipeline_id". However a pipeline ends, it
// leaves no file behind but the package in the cache.
namespace update_client {

using PipelineCallback = base::OnceCallback<void(const CategorizedError&)>;

// Runs the pipelines until one succeeds. `done` runs later, on this sequence, without an error or
// with that of the last one, which "run" steps alone don't make good. The closure that it returns
// cancels: the running step ends early if it can, and no other one starts. `done` gets that step's
// error or `ServiceError::kCancelled`, unless it went well and was the last one, or only "run"
// steps were left behind a "znx3".
using PipelineStarter = base::OnceCallback<base::OnceClosure(PipelineCallback done)>;
using PipelineOrError = base::Expected<PipelineStarter, CategorizedError>;

// Posts `done` with a starter if the answer's status is "ok". Otherwise it gets an error with the
// code 0: of no category for "noupdate", and of `kUpdateCheck` for the rest.
void MakePipeline(OperationContext context, const AppResult& answer,
                  base::OnceCallback<void(PipelineOrError)> done);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_PIPELINE_H_
