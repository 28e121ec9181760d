#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_

#include "components/update_client/pipeline/operation.h"

// The steps that the update server can use in a pipeline. Each function is an `Operation`.
namespace update_client {

// "download": downloads a file of `size` bytes with the hash `sha256_out` from one of `urls`. Fails
// unless more than `2 * size` bytes are free on the disk for temporary files. Adds an event for
// each attempt. Ignores its input. Can be cancelled.
base::OnceClosure DownloadOperation(const OperationContext& context, const OperationResult& step,
                                    const base::FilePath& input, OperationCallback done);

// "puff" and "zucc": apply a patch, which is the input, to the cached package with the hash
// `sha256_previous`. The result must have the hash `sha256_out`. The input is always deleted.
base::OnceClosure PuffOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done);
base::OnceClosure ZuccOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done);

// "xz": decodes the input, which is always deleted. Can be cancelled, and then fails with the same
// error as for a damaged input.
base::OnceClosure XzOperation(const OperationContext& context, const OperationResult& step,
                              const base::FilePath& input, OperationCallback done);

// "znx3": verifies and unpacks a package, which is the input, moves it into the package cache under
// the hash `sha256_in`, and calls the application's installer. A package without valid signatures
// stays where it is. A package that the cache doesn't accept is deleted. The output is the path of
// the input, even though the package isn't there any more.
base::OnceClosure InstallOperation(const OperationContext& context, const OperationResult& step,
                                   const base::FilePath& input, OperationCallback done);

// "run": asks the application's action handler to run the installed file `path`. Does nothing if
// there is no handler or no such file. Never fails: if the action handler reports an error, only
// the event contains it. Passes its input on to the next step.
base::OnceClosure RunAction(const OperationContext& context, const OperationResult& step,
                            const base::FilePath& input, OperationCallback done);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_
