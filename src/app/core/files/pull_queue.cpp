#include "app/core/files/pull_queue.h"

#include <QtConcurrent>
#include <deque>

#include "app/core/common/coroutine.h"
#include "app/core/files/remote_folder.h"
#include "app/core/session/remote_session.h"
#include "base/files.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using State = bridge::FileTransferStateDto;

constexpr std::chrono::milliseconds kStatusPeriod{650};
constexpr std::size_t kFoldersAtATime = 8;
constexpr const char* kNotShared = "path_denied";  // includes names that the host refuses
constexpr const char* kNotReadable = "permission_denied";

bool is_over(State state) {
    return state == State::Completed || state == State::Failed || state == State::Cancelled;
}

/// Returns 0 if the transfer has just started, because it may continue an interrupted one.
double bytes_per_second(const bridge::FileTransferStatus& before, const bridge::FileTransferStatus& now) {
    if (before.state == State::Queued) return 0;
    constexpr std::int64_t kMaxElapsedMs = 1LL << 31;
    const std::int64_t ms =
        std::clamp<std::int64_t>(now.updated_at_ms - before.updated_at_ms, 1, kMaxElapsedMs);
    const std::int64_t bytes = std::max<std::int64_t>(now.bytes_done - before.bytes_done, 0);
    return static_cast<double>(bytes) * 1000 / static_cast<double>(ms);
}

/// Runs on another thread, because the disk can be slow.
QFuture<Outcome<bridge::ConnectErrorInfo>> create_local_folder(const std::filesystem::path& folder) {
    return QtConcurrent::run([folder]() -> Outcome<bridge::ConnectErrorInfo> {
        constexpr mode_t kAllPermissions = 0777;
        const auto created = base::create_folders(folder, kAllPermissions);
        if (created) return {};
        return fail(bridge::ConnectErrorInfo{.code = "io",
                                             .message = folder.string() + ": " + created.error().message()});
    });
}

}  // namespace

/// A remote folder, with its files but not those of its subfolders.
struct PullQueue::Folder {
    std::string path;
    std::string name;  ///< path below the local destination folder
    std::vector<bridge::FileEntryInfo> files = {};
};

/// The entries of a remote folder. If listing it has failed, only the entries that were received before.
struct PullQueue::Listing {
    std::vector<bridge::FileEntryInfo> entries = {};
    bool complete = false;
    std::optional<bridge::ConnectErrorInfo> error = {};
};

PullQueue::PullQueue(Library& library, const RemoteSession& session) : library_(library), session_(session) {
    connect(&status_timer_, &QTimer::timeout, this, &PullQueue::refresh_transfer_statuses);
    connect(&session, &RemoteSession::renewed, this, &PullQueue::refresh_transfer_statuses);
    connect(&session.link, &SessionLink::changed, this, &PullQueue::changed);
}

PullQueue& PullQueue::of(Library& library, RemoteSession& session) {
    auto* queue = session.findChild<PullQueue*>();
    if (!queue) {
        queue = new PullQueue(library, session);
        queue->setParent(&session);
    }
    return *queue;
}

bool PullQueue::is_interrupted(const FileTransferRow& transfer) const {
    const bool is_lost = transfer.status.session_id != session_.session() || session_.link.is_lost() ||
                         session_.link.is_reconnecting();
    return is_lost && transfer.status.state == State::Failed && transfer.retry;
}

std::size_t PullQueue::unfinished() const {
    return static_cast<std::size_t>(std::ranges::count_if(transfers_, [this](const FileTransferRow& each) {
        return !is_over(each.status.state) || is_interrupted(each);
    }));
}

QFuture<void> PullQueue::pull(std::vector<bridge::FileEntryInfo> items, std::filesystem::path into,
                              bool with_hidden) {
    pulling_ = true;
    Q_EMIT pulling_changed();
    for (const bridge::FileEntryInfo& item : items) {
        if (is_folder(item))
            co_await pull_directory(item, into, with_hidden);
        else
            co_await pull_file(into, QString::fromStdString(item.name), item);
    }
    pulling_ = false;
    Q_EMIT pulling_changed();
}

QFuture<void> PullQueue::pull_file(std::filesystem::path folder, QString display_name,
                                   bridge::FileEntryInfo file) {
    const Retry retry = [=, this] { return pull_file(folder, display_name, file); };
    const auto started = co_await library_.ask<call::session_start_file_pull>(
        session_.session(), kSharedFolder, file.path, folder.string(), file.name, file.size_bytes);
    if (started.error || !started.status)
        co_return add_failed(display_name.toStdString(), started.error, retry);
    add(display_name, *started.status, retry);
    if (!status_timer_.isActive()) status_timer_.start(kStatusPeriod);
}

QFuture<void> PullQueue::pull_directory(bridge::FileEntryInfo directory, std::filesystem::path into,
                                        bool with_hidden) {
    const Retry retry = [=, this] { return pull_directory(directory, into, with_hidden); };
    const auto folders = co_await list_all(directory, with_hidden, retry);
    if (!folders) co_return;
    for (const Folder& folder : *folders) {
        const std::filesystem::path local = into / folder.name;
        const auto created = co_await create_local_folder(local);
        if (!created) {
            add_failed(folder.name, created.error());
            continue;
        }
        for (const bridge::FileEntryInfo& file : folder.files)
            co_await pull_file(local, QString::fromStdString(path_in(folder.name, file.name)), file);
    }
}

QFuture<PullQueue::Listing> PullQueue::list(std::string path, bool with_hidden) {
    Listing listing;
    std::int32_t offset = 0;
    do {
        const auto answer =
            co_await list_remote_folder(library_, session_.session(), path, offset, with_hidden);
        if (answer.error || !answer.page) {
            listing.error = answer.error;
            co_return listing;
        }
        for (const bridge::FileEntryInfo& entry : answer.page->entries) {
            const bool is_in_folder = entry.path == path_in(path, entry.name);
            if (is_in_folder) listing.entries.push_back(entry);
        }
        offset = next_offset(*answer.page, offset);
    } while (offset != 0);
    listing.complete = true;
    co_return listing;
}

/// Lists a folder and everything below it. Parents precede their subfolders. Requests each folder separately,
/// because hosts limit the depth of recursive listings without reporting it.
QFuture<std::optional<std::vector<PullQueue::Folder>>> PullQueue::list_all(bridge::FileEntryInfo directory,
                                                                           bool with_hidden, Retry retry) {
    std::vector<Folder> folders;
    const auto add_folder = [&](const std::string& path, const std::string& parent, const std::string& name) {
        if (is_safe_folder_name(name))
            folders.push_back({path, path_in(parent, name)});
        else
            add_failed(path_in(parent, name), bridge::ConnectErrorInfo{.code = kNotShared, .message = ""});
    };
    add_folder(directory.path, "", directory.name);
    std::deque<QFuture<Listing>> listings;  // requests in progress, for folders[i] and the folders after it
    for (std::size_t i = 0; i < folders.size(); ++i) {
        while (listings.size() < kFoldersAtATime && i + listings.size() < folders.size())
            listings.push_back(list(folders[i + listings.size()].path, with_hidden));
        const Listing listing = co_await listings.front();
        listings.pop_front();
        const std::string name = folders[i].name;
        for (const bridge::FileEntryInfo& entry : listing.entries) {
            if (is_folder(entry)) add_folder(entry.path, name, entry.name);
            if (entry.kind == bridge::FileEntryKindDto::File) folders[i].files.push_back(entry);
        }
        if (listing.complete) continue;
        const std::string code = listing.error ? listing.error->code : "";
        const bool skip = i > 0 && (code == kNotShared || code == kNotReadable);
        add_failed(name, listing.error, skip ? Retry() : retry);
        if (!skip) co_return std::nullopt;
    }
    co_return folders;
}

/// Adds a download to the list. Removes failed downloads of the same name.
void PullQueue::add(const QString& display_name, const bridge::FileTransferStatus& status,
                    const Retry& retry) {
    std::erase_if(transfers_, [&](const FileTransferRow& row) {
        return row.status.state == State::Failed && row.name == display_name;
    });
    transfers_.push_back({display_name, status, retry});
    Q_EMIT changed();
}

void PullQueue::add_failed(const std::string& display_name,
                           const std::optional<bridge::ConnectErrorInfo>& why, const Retry& retry) {
    // The library's ids are positive.
    add(QString::fromStdString(display_name),
        {.transfer_id = --last_failed_id_,
         .session_id = session_.session(),
         .state = State::Failed,
         .error = why},
        retry);
}

FileTransferRow* PullQueue::find(std::int64_t transfer_id) {
    const auto row = std::ranges::find(
        transfers_, transfer_id, [](const FileTransferRow& transfer) { return transfer.status.transfer_id; });
    return row == transfers_.end() ? nullptr : &*row;
}

/// The library starts downloads in order. There can be thousands, so only the first one that is still queued
/// is checked.
QFuture<void> PullQueue::refresh_transfer_statuses() {
    if (refreshing_) co_return;
    refreshing_ = true;
    std::vector<bridge::FileTransferStatus> open;
    for (const FileTransferRow& transfer : transfers_)
        if (!is_over(transfer.status.state)) open.push_back(transfer.status);
    if (open.empty()) status_timer_.stop();
    bool any_queued = false, any_changed = false;
    for (const bridge::FileTransferStatus& before : open) {
        if (any_queued && before.state == State::Queued) continue;
        const auto answer = co_await library_.ask<call::session_file_transfer_status>(before.transfer_id);
        FileTransferRow* const transfer = find(before.transfer_id);
        if (!answer.status || !transfer) continue;
        transfer->bytes_per_second = bytes_per_second(before, *answer.status);
        const bool was_cancelled = transfer->status.state == State::Cancelling;
        transfer->status = *answer.status;
        // The connection was lost before the cancellation could be confirmed.
        if (was_cancelled && answer.status->state == State::Failed) transfer->status.state = State::Cancelled;
        any_changed = true;
        any_queued |= answer.status->state == State::Queued;
    }
    if (any_changed) Q_EMIT changed();
    co_await retry_lost_transfers();
    refreshing_ = false;
}

/// Starts the failed downloads of a lost session again after the session has been renewed.
QFuture<void> PullQueue::retry_lost_transfers() {
    const auto is_lost = [this](const FileTransferRow& row) {
        return row.status.state == State::Failed && row.retry && row.status.session_id != session_.session();
    };
    while (std::ranges::any_of(transfers_, is_lost)) {
        // Tells the library how many files the host sends at the same time.
        co_await library_.ask<call::session_file_open>(session_.session());
        std::vector<Retry> lost;
        for (const FileTransferRow& row : transfers_)
            if (is_lost(row)) lost.push_back(row.retry);
        std::erase_if(transfers_, is_lost);
        for (const Retry& retry : lost) co_await retry();
    }
}

QFuture<void> PullQueue::cancel_transfer(std::int64_t transfer_id) {
    FileTransferRow* const transfer = find(transfer_id);
    if (!transfer) co_return;
    transfer->retry = {};  // otherwise it would continue after a reconnect
    if (transfer->status.state == State::Failed) {
        transfer->status.state = State::Cancelled;
        co_return Q_EMIT changed();
    }
    transfer->status.state = State::Cancelling;  // so that its status is checked even if it was queued
    const std::int64_t session = transfer->status.session_id;
    Q_EMIT changed();
    co_await library_.ask<call::session_cancel_file_transfer>(session, transfer_id);
    co_await refresh_transfer_statuses();
}

}  // namespace quillomar::app
