#include "lumet/updater/roles/app_net_worker.h"

#include "lumet/updater/net/fetch_service_impl.h"
#include "lumet/updater/roles/app_serving.h"

namespace updater {

base::scoped_refptr<App> MakeAppNetWorker() {
  return base::MakeRefCounted<AppServing<FetchServiceImpl>>();
}

}  // namespace updater
