#include "components/update_client/pipeline/operation.h"

#include <utility>

#include "base/strings/string_util.h"
#include "components/update_client/model/post.h"

namespace update_client {

base::Value::Dict MakeEvent(EventType type, bool succeeded, const CategorizedError& error) {
  base::Value::Dict event;
  event.Set("eventtype", ToCode(type));
  event.Set("eventresult", succeeded ? 1 : 0);
  if (error.is_error()) event.Set("errorcat", ToCode(error.category));
  if (error.code) event.Set("errorcode", error.code);
  if (error.extra) event.Set("extracode1", error.extra);
  return event;
}

base::FilePath OutputBeside(const base::FilePath& input, std::string name) {
  // Ignores case, since the file system may do so as well.
  if (base::EqualsCaseInsensitiveASCII(input.BaseName().value(), name)) name += "_2";
  return input.DirName().Append(name);
}

void ReportOutcome(const OperationContext& context, EventType type, OperationCallback done,
                   OperationOutcome outcome) {
  context.add_event.Run(
      MakeSimpleOperationEvent(outcome.has_value() ? CategorizedError() : outcome.error(), type));
  Post(base::BindOnce(std::move(done), std::move(outcome)));
}

}  // namespace update_client
