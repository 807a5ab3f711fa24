#pragma once

#include <QObject>
#include <QTimer>
#include <filesystem>
#include <vector>

#include "app/core/common/library.h"
#include "app/core/common/words.h"
#include "client/bridge/file_records.h"

namespace quillomar::app {

class RemoteSession;

struct FileTransferRow {
    QString name;
    bridge::FileTransferStatus status;
    double bytes_per_second = 0;
};

/// The files on their way from a remote computer to this one. The library brings one after the other, also
/// when nobody watches any more.
class PullQueue : public QObject {
    Q_OBJECT
 public:
    PullQueue(Library& library, const RemoteSession& session);

    /// The oldest first.
    const std::vector<FileTransferRow>& transfers() const { return transfers_; }

    /// Each is ready when the library knows what to bring.
    QFuture<void> pull_file(std::filesystem::path folder, QString display_name, bridge::FileEntryInfo file);
    /// The folder with all that is in it, into a folder here. When a part of it can't be read, nothing comes.
    QFuture<void> pull_directory(bridge::FileEntryInfo directory, std::filesystem::path into,
                                 bool with_hidden);
    QFuture<void> cancel_transfer(std::int64_t transfer_id);

 Q_SIGNALS:
    void changed();
    void failed(const Words& why);

 private:
    struct Folder;
    QFuture<std::optional<std::vector<Folder>>> list_all(bridge::FileEntryInfo directory, bool with_hidden);
    QFuture<void> refresh_transfer_statuses();

    Library& library_;
    const RemoteSession& session_;
    std::vector<FileTransferRow> transfers_;
    QTimer status_timer_;
    bool refreshing_ = false;
};

}  // namespace quillomar::app
