#pragma once

#include <QObject>
#include <QTimer>
#include <filesystem>
#include <functional>
#include <vector>

#include "app/core/common/library.h"
#include "client/bridge/file_records.h"

namespace quillomar::app {

class RemoteSession;

struct FileTransferRow {
    QString name;
    bridge::FileTransferStatus status;
    std::function<QFuture<void>()> retry = {};
    double bytes_per_second = 0;
};

/// Downloads files from a remote computer, even while the file panel is closed. If the connection is lost,
/// the downloads continue after the session has been renewed.
class PullQueue : public QObject {
    Q_OBJECT
 public:
    PullQueue(Library& library, const RemoteSession& session);
    /// Returns the session's queue, and creates it on the first call.
    static PullQueue& of(Library& library, RemoteSession& session);

    /// Returns the downloads in the order in which they were started. Includes failed ones, even if they
    /// couldn't be started.
    const std::vector<FileTransferRow>& transfers() const { return transfers_; }
    /// Returns true if the download has stopped because the connection was lost. It continues automatically
    /// as soon as the session has been renewed.
    bool is_interrupted(const FileTransferRow& transfer) const;
    /// Returns the number of downloads that are waiting, in progress or interrupted.
    std::size_t unfinished() const;

    /// Downloads files and folders into a local folder. If the host refuses to list a subfolder, that is
    /// shown as a failed download, and the rest is downloaded. The future is finished once all downloads have
    /// been queued.
    QFuture<void> pull(std::vector<bridge::FileEntryInfo> items, std::filesystem::path into,
                       bool with_hidden);
    /// Returns true while pull() lists the folders.
    bool pulling() const { return pulling_; }
    QFuture<void> cancel_transfer(std::int64_t transfer_id);

 Q_SIGNALS:
    void changed();
    void pulling_changed();

 private:
    struct Folder;
    struct Listing;
    QFuture<void> pull_file(std::filesystem::path folder, QString display_name, bridge::FileEntryInfo file);
    QFuture<void> pull_directory(bridge::FileEntryInfo directory, std::filesystem::path into,
                                 bool with_hidden);
    using Retry = std::function<QFuture<void>()>;
    QFuture<Listing> list(std::string path, bool with_hidden);
    QFuture<std::optional<std::vector<Folder>>> list_all(bridge::FileEntryInfo directory, bool with_hidden,
                                                         Retry retry);
    void add(const QString& display_name, const bridge::FileTransferStatus& status, const Retry& retry);
    void add_failed(const std::string& display_name, const std::optional<bridge::ConnectErrorInfo>& error,
                    const Retry& retry = {});
    QFuture<void> refresh_transfer_statuses();
    QFuture<void> retry_lost_transfers();
    FileTransferRow* find(std::int64_t transfer_id);

    Library& library_;
    const RemoteSession& session_;
    std::vector<FileTransferRow> transfers_;
    QTimer status_timer_;  // active until all transfers are over
    bool pulling_ = false;
    bool refreshing_ = false;
    std::int64_t last_failed_id_ = 0;
};

}  // namespace quillomar::app
