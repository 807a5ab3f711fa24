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
    std::function<QFuture<void>()> again = {};  ///< begins it anew
    double bytes_per_second = 0;
};

/// The files on their way from a remote computer to this one. They come as long as the session is open, also
/// when nobody watches. When the link is lost, the next session brings what is missing.
class PullQueue : public QObject {
    Q_OBJECT
 public:
    PullQueue(Library& library, const RemoteSession& session);
    /// The session's own one: the views that show it come and go.
    static PullQueue& of(Library& library, RemoteSession& session);

    /// The oldest first. What couldn't be begun is there too, as one that has failed.
    const std::vector<FileTransferRow>& transfers() const { return transfers_; }

    /// Files, and folders with all that is in them, into a folder here. What the host doesn't show of a
    /// folder is told, and the rest comes. Ready when the library knows what to bring.
    QFuture<void> pull(std::vector<bridge::FileEntryInfo> items, std::filesystem::path into,
                       bool with_hidden);
    /// It is being found out what belongs to them.
    bool pulling() const { return pulling_; }
    QFuture<void> cancel_transfer(std::int64_t transfer_id);

 Q_SIGNALS:
    void changed();
    void pulling_changed();

 private:
    struct Folder;
    QFuture<void> pull_file(std::filesystem::path folder, QString display_name, bridge::FileEntryInfo file);
    QFuture<void> pull_directory(bridge::FileEntryInfo directory, std::filesystem::path into,
                                 bool with_hidden);
    using Again = std::function<QFuture<void>()>;
    QFuture<std::optional<std::vector<Folder>>> list_all(bridge::FileEntryInfo directory, bool with_hidden,
                                                         Again again);
    void add(const QString& display_name, const bridge::FileTransferStatus& status, const Again& again);
    void refuse(const std::string& display_name, const std::optional<bridge::ConnectErrorInfo>& why,
                const Again& again = {});
    QFuture<void> refresh_transfer_statuses();
    QFuture<void> begin_anew();
    FileTransferRow* find(std::int64_t transfer_id);

    Library& library_;
    const RemoteSession& session_;
    std::vector<FileTransferRow> transfers_;
    QTimer status_timer_;  // as long as one isn't over
    bool pulling_ = false;
    bool refreshing_ = false;
};

}  // namespace quillomar::app
