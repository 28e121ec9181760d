/*
 * Serves unzip, survey and xz requests from another process. For an extraction, a task on the pool
 * sequence sets up an `Extraction`, whose methods are the callbacks of the zip code. They turn
 * each need for a file, a directory or a filter decision into a synchronous call to the other
 * process, so the extraction waits for every answer. Surveys bypass that sequence and reply within
 * the call.
 */
#include "components/services/unzip/unzipper_impl.h"

#include <memory>

#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "components/services/unzip/xz_decoder.h"
#include "ferry/public/bindings/remote.h"
#include "zip/redact.h"
#include "zip/unzip.h"

namespace unzip {
namespace {

using base::File;
using base::FilePath;
using storage::idl::Directory;

// Writes one entry to a file that `directory` opens. The base class works on `file()`, so this
// class only has to obtain the file and to remove it after an error. It keeps a reference to the
// remote, which must outlive it.
class DirectoryWriter : public zip::FileWriterDelegate {
 public:
  DirectoryWriter(ferry::Remote<Directory>& directory, FilePath path)
      : directory_(directory), path_(std::move(path)) {}

  bool PrepareOutput() override {
    // This value remains if no reply comes, so a lost connection is handled like a file that can't
    // be opened.
    File::Error error = File::FILE_ERROR_IO;
    if (auto reply = directory_.CallSync<Directory::OpenFile>(
            path_, Directory::kCreate, Directory::kMayRead, Directory::kMayWrite))
      std::tie(error, file()) = std::move(*reply);
    if (error == File::FILE_OK) return FileWriterDelegate::PrepareOutput();
    LOG(ERROR) << "Cannot create file to extract " << zip::Redact{path_} << ": "
               << File::ErrorToString(error);
    return false;
  }

  void OnError() override {
    FileWriterDelegate::OnError();
    // Closed before the deletion, because some systems refuse to delete an open file.
    file().Close();
    // The comparison also covers a missing reply, not just the answer false.
    if (directory_.CallSync<Directory::DeleteFile>(path_) != true)
      LOG(ERROR) << "Cannot delete extracted file " << zip::Redact{path_};
  }

 private:
  ferry::Remote<Directory>& directory_;
  const FilePath path_;
};

// Extracts one archive. Calls back the process that has requested this: `directory` creates the
// files and directories, `filter` chooses the entries, and `listener` follows the progress.
struct Extraction {
  bool Run(const File& archive, const idl::UnzipOptions& wishes) {
    // With "auto", an archive whose encoding isn't recognized gets an empty name and is thus read
    // as UTF-8.
    zip::ZipExtractOptions options = {
        .encoding = wishes.encoding == "auto" ? NameOf(DetectEncoding(archive)) : wishes.encoding,
        .password = wishes.password};
    // Unretained is enough because the callbacks serve only the extraction below, which ends
    // before `Run` returns.
    const auto self = base::Unretained(this);
    // An unbound filter or listener sets no callback, so without a filter no entry is held back by
    // this process's caller.
    if (filter) options.filter = base::BindRepeating(&Extraction::ShouldUnzip, self);
    if (listener) options.progress = base::BindRepeating(&Extraction::ReportProgress, self);
    // The flag must be read after the extraction, during which `ShouldUnzip` may set it.
    return zip::UnzipWithWriters(
               archive.GetPlatformFile(), base::BindRepeating(&Extraction::MakeWriter, self),
               base::BindRepeating(&Extraction::CreateDirectory, self), options) &&
           !is_filter_lost;
  }

  bool ShouldUnzip(const FilePath& path) {
    const std::optional<bool> answer = filter.CallSync<idl::UnzipFilter::ShouldUnzipFile>(path);
    // Without an answer the entry is skipped, which alone wouldn't count as a failure. The flag
    // makes `Run` return false, so that an incomplete extraction isn't reported as a success.
    is_filter_lost |= !answer.has_value();
    return answer.value_or(false);
  }

  void ReportProgress(uint64_t bytes) { listener.Call<idl::UnzipListener::OnProgress>(bytes); }

  bool CreateDirectory(const FilePath& path) {
    // A missing reply doesn't equal `FILE_OK` and so counts as a failure.
    return directory.CallSync<Directory::CreateDirectory>(path) == File::FILE_OK;
  }

  std::unique_ptr<zip::WriterDelegate> MakeWriter(const FilePath& path) {
    // For "a/b.txt" this first creates "a", since the archive may have no entry of its own for it.
    // For "b.txt" there is nothing to create.
    if (path != path.BaseName() && !CreateDirectory(path.DirName())) return nullptr;
    return std::make_unique<DirectoryWriter>(directory, path);
  }

  ferry::Remote<Directory> directory;
  ferry::Remote<idl::UnzipFilter> filter;
  ferry::Remote<idl::UnzipListener> listener;
  bool is_filter_lost = false;
};

// Runs as a task on the pool sequence, and binds the remotes there because that is where they are
// used. It owns the archive and the connections, all of which are released when it returns.
bool Extract(File archive, ferry::PendingRemote<Directory> directory,
             const idl::UnzipOptions& options,
             std::optional<ferry::PendingRemote<idl::UnzipFilter>> filter,
             std::optional<ferry::PendingRemote<idl::UnzipListener>> listener) {
  Extraction extraction;
  extraction.directory.Bind(std::move(directory));
  if (filter) extraction.filter.Bind(std::move(*filter));
  if (listener) extraction.listener.Bind(std::move(*listener));
  return extraction.Run(archive, options);
}

}  // namespace

// The tasks read and write files, which needs `MayBlock`, and wait for replies to synchronous
// calls, which needs `WithBaseSyncPrimitives`.
UnzipperImpl::UnzipperImpl()
    : runner_(base::ThreadPool::CreateSequencedTaskRunner(
          {base::TaskPriority::kUserBlocking, base::MayBlock(), base::WithBaseSyncPrimitives()})) {}

void UnzipperImpl::On(Interface::Unzip, File archive, ferry::PendingRemote<Directory> directory,
                      idl::UnzipOptions options,
                      std::optional<ferry::PendingRemote<idl::UnzipFilter>> filter,
                      std::optional<ferry::PendingRemote<idl::UnzipListener>> listener,
                      Interface::Unzip::Callback reply) {
  // The task holds all that it needs and no pointer to this object. The reply runs on the sequence
  // that made this call.
  runner_->PostTaskAndReplyWithResult(
      FROM_HERE,
      base::BindOnce(&Extract, std::move(archive), std::move(directory), std::move(options),
                     std::move(filter), std::move(listener)),
      std::move(reply));
}

void UnzipperImpl::On(Interface::DetectEncoding, File archive,
                      Interface::DetectEncoding::Callback reply) {
  const base::ScopedAllowBlocking allow_blocking;
  std::move(reply).Run(static_cast<int32_t>(DetectEncoding(archive)));
}

void UnzipperImpl::On(Interface::GetExtractedSize, File archive,
                      Interface::GetExtractedSize::Callback reply) {
  const base::ScopedAllowBlocking allow_blocking;
  std::move(reply).Run(GetExtractedSize(archive));
}

void UnzipperImpl::On(Interface::DecodeXz, File input, File output,
                      Interface::DecodeXz::Callback reply) {
  // Uses the same runner as `Unzip`, so decoding waits until the extractions requested earlier are
  // done.
  runner_->PostTaskAndReplyWithResult(
      FROM_HERE, base::BindOnce(&DecodeXz, std::move(input), std::move(output)), std::move(reply));
}

}  // namespace unzip
