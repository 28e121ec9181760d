#include "lumet/updater/legacy/tickets.h"

#include <errno.h>
#include <unistd.h>

#include <string>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/root_owned_file.h"
#include "base/values/version.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/version.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

// Several references can lead to the same object. Without these limits, a small file could
// therefore expand to gigabytes of registrations.
constexpr size_t kMaxTickets = 1000;
constexpr size_t kMaxTextSize = 4096;

using Dict = base::Value::Dict;

class Archive {
 public:
  explicit Archive(const base::Value::List& objects) : objects_(objects) {}

  // Returns the position in `objects_` that `reference` contains. Returns std::nullopt if
  // `reference` isn't a reference.
  static std::optional<int> PositionOf(const base::Value* reference) {
    const Dict* const fields = reference ? reference->GetIfDict() : nullptr;
    return fields ? fields->FindInt("CF$UID") : std::nullopt;
  }

  // Returns the dictionary to which `reference` leads, or null if there is none.
  const Dict* DictAt(const base::Value* reference) const {
    const base::Value* const object = ObjectAt(reference);
    return object ? object->GetIfDict() : nullptr;
  }
  // Returns the string to which `reference` leads, or null if there is none. `reference` can also
  // be the string itself, since not every ticket uses references for its strings.
  const std::string* TextAt(const base::Value* reference) const {
    const base::Value* const object = PositionOf(reference) ? ObjectAt(reference) : reference;
    return object && object->type() == base::Value::Type::kString ? &object->GetString() : nullptr;
  }

 private:
  const base::Value* ObjectAt(const base::Value* reference) const {
    const int position = PositionOf(reference).value_or(0);
    if (position <= 0 || static_cast<size_t>(position) >= objects_.size()) return nullptr;
    return &objects_[static_cast<size_t>(position)];
  }

  const base::Value::List& objects_;
};

class TicketReader {
 public:
  TicketReader(const Archive& archive, const Dict& ticket) : archive_(archive), ticket_(ticket) {}

  std::optional<RegistrationRequest> Read() {
    RegistrationRequest request;
    request.app_id = Text("productid").value_or("");
    request.version = Text("version").value_or("");
    if (!base::Version(request.version).IsValid()) request.version = kNullVersion;
    request.existence_checker_path = Path("xcpath").value_or(base::FilePath());
    request.ap_path = Path("tag-path");
    request.ap_key = Text("tag-key");
    request.version_path = Path("version-path");
    request.version_key = Text("version-key");
    // The updater always reads the brand code from the key "VDBrandID". So if the legacy updater
    // used another key, the path of the file is useless.
    if (Text("brand-key").value_or("VDBrandID") == "VDBrandID")
      request.brand_path = Path("brand-path").value_or(base::FilePath());
    if (is_damaged_ || !IsValidAppId(request.app_id)) return std::nullopt;
    return request;
  }

 private:
  std::optional<std::string> Text(std::string_view name) {
    const base::Value* const member = ticket_.Find(name);
    if (!member || Archive::PositionOf(member) == 0) return std::nullopt;
    const std::string* const text = archive_.TextAt(member);
    if (!text || text->size() > kMaxTextSize || text->find('\0') != std::string::npos) {
      is_damaged_ = true;
      return std::nullopt;
    }
    if (text->empty()) return std::nullopt;
    return *text;
  }

  std::optional<base::FilePath> Path(std::string_view name) {
    const std::optional<std::string> text = Text(name);
    if (!text) return std::nullopt;
    is_damaged_ |= !text->starts_with('/');
    return base::FilePath(*text);
  }

  const Archive& archive_;
  const Dict& ticket_;
  bool is_damaged_ = false;
};

bool ReadStore(UpdaterScope scope, const base::FilePath& path, std::string& store) {
  if (scope == UpdaterScope::kUser)
    return base::ReadRegularFileToString(path, &store, platform::kMaxPropertyListSize);
  // In the System scope, a ticket decides which application root installs, and where. So root reads
  // only a file that no other user could have written.
  base::File file = base::OpenRootOwnedFile(path);
  return file.IsValid() && base::ReadToEnd(file, platform::kMaxPropertyListSize, store);
}

}  // namespace

std::optional<std::vector<RegistrationRequest>> ParseTicketStore(std::string_view store) {
  const std::optional<base::Value> list = platform::ParsePropertyList(store);
  if (!list || !list->GetIfDict()) return std::nullopt;
  const base::Value::List* const objects = list->GetDict().FindList("$objects");
  const Dict* const top = list->GetDict().FindDict("$top");
  if (!objects || !top) return std::nullopt;
  const Archive archive(*objects);
  const Dict* const root = archive.DictAt(top->Find("root"));
  const base::Value::List* const tickets = root ? root->FindList("NS.objects") : nullptr;
  if (!tickets || tickets->size() > kMaxTickets) return std::nullopt;

  std::vector<RegistrationRequest> requests;
  for (const base::Value& reference : *tickets) {
    const Dict* const ticket = archive.DictAt(&reference);
    if (auto request = ticket ? TicketReader(archive, *ticket).Read() : std::nullopt)
      requests.push_back(std::move(*request));
  }
  if (requests.size() < tickets->size())
    VLOG(1) << "Left out " << tickets->size() - requests.size() << " damaged tickets.";
  return requests;
}

bool MigrateLegacyUpdaters(UpdaterScope scope,
                           base::RepeatingCallback<void(const RegistrationRequest&)> register_app) {
  const std::optional<base::FilePath> directory = GetVordellDirectory(scope);
  if (!directory) return true;
  const base::FilePath path = directory->Append("Vordell.ticketstore");
  if (access(path.value().c_str(), R_OK) != 0) {
    if (errno == ENOENT || errno == ENOTDIR) return true;
    PLOG(ERROR) << "The legacy updater's tickets can't be read: " << path;
    return false;
  }

  std::string store;
  const auto tickets = ReadStore(scope, path, store) ? ParseTicketStore(store) : std::nullopt;
  if (!tickets) {
    LOG(ERROR) << "The legacy updater's tickets are damaged or can't be trusted: " << path;
    return true;
  }
  for (const RegistrationRequest& ticket : *tickets) register_app.Run(ticket);
  return true;
}

}  // namespace updater
