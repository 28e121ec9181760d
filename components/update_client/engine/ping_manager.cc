#include "components/update_client/engine/ping_manager.h"

#include <algorithm>
#include <utility>

#include "components/update_client/engine/request_parts.h"
#include "components/update_client/model/post.h"
#include "components/update_client/pipeline/operation.h"
#include "components/update_client/sender/request_sender.h"
#include "url/gurl.h"

namespace update_client {
namespace {

bool IsInstallEvent(const base::Value::Dict& event) {
  return event.FindInt("eventtype") == ToCode(EventType::kInstall);
}

}  // namespace

void PingManager::SendPing(const std::string& session_id, UpdateServerType server_type,
                           const ZnxComponent& record, std::vector<base::Value::Dict> events,
                           base::OnceClosure done) const {
  if (server_type == UpdateServerType::kDefaultLegacy || events.empty())
    return Post(std::move(done));
  std::vector<GURL> urls = server_type == UpdateServerType::kDefault
                               ? config_->PingUrl()
                               : config_->PingUrl(server_type);
  if (record.requires_network_encryption)
    std::erase_if(urls, [](const GURL& url) { return !url.SchemeIsCryptographic(); });
  if (urls.empty()) return Post(std::move(done));

  ProtocolAppParams app = DescribeApp(*config_, record);
  if (std::ranges::any_of(events, IsInstallEvent))
    app.install_id = config_->EnginePersistedData()->GetInstallId(app.app_id);
  app.events = std::move(events);
  std::vector<ProtocolRequestApp> apps;
  apps.push_back(MakeProtocolApp(std::move(app)));

  base::MakeRefCounted<RequestSender>(config_->FetcherFactory(), ProofKey())
      ->Send(std::move(urls), /*request_extra_headers=*/{},
             SerializeRequest(*config_, server_type, session_id, /*updater_state=*/{},
                              std::move(apps)),
             /*use_signing=*/false,
             base::BindOnce([](base::OnceClosure done, int, const std::string&,
                               int) { std::move(done).Run(); },
                            std::move(done)));
}

}  // namespace update_client
