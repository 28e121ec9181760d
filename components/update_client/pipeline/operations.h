#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_

#include "components/update_client/pipeline/operation.h"

// The steps that a server can prescribe. Each is an `Operation`.
namespace update_client {

// "download": fetches `size` bytes with the hash `sha256_out` from one of `urls`, if the temporary
// directory has room for more than twice as much. Sends one event for each attempt. Ignores its
// input. Can be cancelled.
base::OnceClosure DownloadOperation(const OperationContext& context, const OperationResult& step,
                                    const base::FilePath& input, OperationCallback done);

// "puff" and "zucc": the input is a patch that makes a file with the hash `sha256_out` of the
// cached package `sha256_previous`. It is deleted in any case.
base::OnceClosure PuffOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done);
base::OnceClosure ZuccOperation(const OperationContext& context, const OperationResult& step,
                                const base::FilePath& input, OperationCallback done);

// "xz": decodes the input, which is deleted in any case. Can be cancelled, and then fails as if the
// input were damaged.
base::OnceClosure XzOperation(const OperationContext& context, const OperationResult& step,
                              const base::FilePath& input, OperationCallback done);

// "znx3": verifies and unpacks the input, moves it into the package cache as `sha256_in`, and runs
// the component's installer. An input that isn't properly signed stays where it is; one that the
// cache doesn't take is deleted. Passes the input's path on all the same.
base::OnceClosure InstallOperation(const OperationContext& context, const OperationResult& step,
                                   const base::FilePath& input, OperationCallback done);

// "run": has the component's action handler run the installed file `path`, if there are both. Never
// fails: only its event tells how the action went. Passes its input on.
base::OnceClosure RunAction(const OperationContext& context, const OperationResult& step,
                            const base::FilePath& input, OperationCallback done);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_OPERATIONS_H_
