#include "app/core/files/pull_queue.h"

#include <QtConcurrent>

#include "app/core/common/coroutine.h"
#include "app/core/files/file_texts.h"
#include "app/core/files/remote_folder.h"
#include "app/core/session/remote_session.h"
#include "base/files.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using State = bridge::FileTransferStateDto;

constexpr std::chrono::milliseconds kStatusPeriod{650};
constexpr const char* kNotShared = "path_denied";  // also for a name that the host refuses

bool is_over(State state) {
    return state == State::Completed || state == State::Failed || state == State::Cancelled;
}

double bytes_per_second(const bridge::FileTransferStatus& before, const bridge::FileTransferStatus& now) {
    constexpr std::int64_t kLongest = 1LL << 31;
    const std::int64_t ms = std::clamp<std::int64_t>(now.updated_at_ms - before.updated_at_ms, 1, kLongest);
    const std::int64_t bytes = std::max<std::int64_t>(now.bytes_done - before.bytes_done, 0);
    return static_cast<double>(bytes) * 1000 / static_cast<double>(ms);
}

Words refusal() { return file_error_text(bridge::ConnectErrorInfo{.code = kNotShared, .message = ""}); }

/// On another thread, since the disk may be slow. Gives what went wrong.
QFuture<Words> create_local_folder(const std::filesystem::path& folder) {
    return QtConcurrent::run([folder] {
        constexpr mode_t kAsTheUmaskSays = 0777;
        const auto created = base::create_folders(folder, kAsTheUmaskSays);
        if (created) return Words();
        return file_error_text(bridge::ConnectErrorInfo{
            .code = "io", .message = folder.string() + ": " + created.error().message()});
    });
}

}  // namespace

/// A remote folder with the files right in it.
struct PullQueue::Folder {
    std::string path;
    std::string name;  ///< below the folder here that all goes into
    std::vector<bridge::FileEntryInfo> files = {};
};

PullQueue::PullQueue(Library& library, const RemoteSession& session) : library_(library), session_(session) {
    connect(&status_timer_, &QTimer::timeout, this, &PullQueue::refresh_transfer_statuses);
    status_timer_.start(kStatusPeriod);
}

QFuture<void> PullQueue::pull_file(std::filesystem::path folder, QString display_name,
                                   bridge::FileEntryInfo file) {
    const auto started = co_await library_.ask<call::session_start_file_pull>(
        session_.session(), kSharedFolder, file.path, folder.string(), file.name, file.size_bytes);
    if (started.error || !started.status) {
        Q_EMIT failed(file_error_text(started.error));
        co_return;
    }
    transfers_.push_back({display_name, *started.status});
    Q_EMIT changed();
}

QFuture<void> PullQueue::pull_directory(bridge::FileEntryInfo directory, std::filesystem::path into,
                                        bool with_hidden) {
    const auto folders = co_await list_all(directory, with_hidden);
    if (!folders) co_return;
    for (const Folder& folder : *folders) {
        const std::filesystem::path local = into / folder.name;
        const Words trouble = co_await create_local_folder(local);
        if (!trouble.empty()) {
            Q_EMIT failed(trouble);
            continue;
        }
        for (const bridge::FileEntryInfo& file : folder.files)
            co_await pull_file(local, QString::fromStdString(path_in(folder.name, file.name)), file);
    }
}

/// A folder comes before those in it. Each is asked for by itself: hosts list a whole tree only so deep, and
/// don't say that there is more.
QFuture<std::optional<std::vector<PullQueue::Folder>>> PullQueue::list_all(bridge::FileEntryInfo directory,
                                                                           bool with_hidden) {
    std::vector<Folder> folders;
    const auto add = [&](const std::string& path, const std::string& parent, const std::string& name) {
        if (is_safe_folder_name(name))
            folders.push_back({path, path_in(parent, name)});
        else
            Q_EMIT failed(refusal());
    };
    add(directory.path, "", directory.name);
    for (std::size_t i = 0; i < folders.size(); ++i) {
        const std::string path = folders[i].path, name = folders[i].name;
        std::int32_t offset = 0;
        do {
            const auto answer =
                co_await list_remote_folder(library_, session_.session(), path, offset, with_hidden);
            if (answer.error || !answer.page) {
                Q_EMIT failed(file_error_text(answer.error));
                const bool others_come = i > 0 && answer.error && answer.error->code == kNotShared;
                if (others_come) break;
                co_return std::nullopt;
            }
            for (const bridge::FileEntryInfo& entry : answer.page->entries) {
                if (entry.path != path_in(path, entry.name)) continue;  // it lies elsewhere
                if (is_folder(entry)) add(entry.path, name, entry.name);
                if (entry.kind == bridge::FileEntryKindDto::File) folders[i].files.push_back(entry);
            }
            offset = next_offset(*answer.page, offset);
        } while (offset > 0);
    }
    co_return folders;
}

/// What waits behind the transfer that runs needs no question: there may be thousands.
QFuture<void> PullQueue::refresh_transfer_statuses() {
    if (refreshing_) co_return;
    refreshing_ = true;
    bool others_wait = false, any_changed = false;
    for (std::size_t i = 0; i < transfers_.size(); ++i) {
        const bridge::FileTransferStatus before = transfers_[i].status;
        if (is_over(before.state) || (others_wait && before.state == State::Queued)) continue;
        const auto answer = co_await library_.ask<call::session_file_transfer_status>(before.transfer_id);
        if (!answer.status) continue;
        transfers_[i].bytes_per_second = bytes_per_second(before, *answer.status);
        transfers_[i].status = *answer.status;
        any_changed = true;
        others_wait |= !is_over(answer.status->state);
    }
    refreshing_ = false;
    if (any_changed) Q_EMIT changed();
}

QFuture<void> PullQueue::cancel_transfer(std::int64_t transfer_id) {
    const auto transfer = std::ranges::find(
        transfers_, transfer_id, [](const FileTransferRow& row) { return row.status.transfer_id; });
    if (transfer == transfers_.end()) co_return;
    transfer->status.state = State::Cancelling;  // and so it is asked for, also if it only waited
    Q_EMIT changed();
    co_await library_.ask<call::session_cancel_file_transfer>(transfer->status.session_id, transfer_id);
    co_await refresh_transfer_statuses();
}

}  // namespace quillomar::app
