#include "client/bridge/file_calls.h"

#include <atomic>

#include "base/hex.h"
#include "base/make_leaked.h"
#include "base/strings.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/open_sessions.h"
#include "client/bridge/saturated.h"

namespace quillomar::client::bridge {
namespace {

using State = FileTransferStateDto;

std::int64_t now_ms() { return saturated(base::unix_time_ms()); }

/// Returns a new id for each request to a host.
std::uint64_t next_transfer_id() {
    static std::atomic<std::uint64_t> next = 10000;
    return next++;
}

/// A download and its status.
class FileTransferJob : public QueuedPull {
 public:
    FileTransferJob(std::int64_t session_id, std::uint64_t transfer_id, std::uint64_t expected_size) {
        const std::int64_t now = now_ms();
        status_.set({.transfer_id = saturated(transfer_id),
                     .session_id = session_id,
                     .total_bytes = saturated(expected_size),
                     .started_at_ms = now,
                     .updated_at_ms = now});
    }

    FileTransferStatus status() const { return status_.get(); }

    void cancel() {
        cancelled_ = true;
        status_.change([](FileTransferStatus& status) {
            if (status.state != State::Queued && status.state != State::Running) return;
            status.state = State::Cancelling;
            status.updated_at_ms = now_ms();
        });
    }

    bool is_cancelled() override { return cancelled_; }
    void on_progress(std::uint64_t bytes, std::uint64_t total) override {
        update([&](FileTransferStatus& status) {
            status.state = cancelled_ ? State::Cancelling : State::Running;
            status.bytes_done = saturated(bytes);
            status.total_bytes = saturated(total);
        });
    }
    void on_end(std::expected<PulledFile, transport::ConnectError> outcome) override {
        update([&](FileTransferStatus& status) {
            if (outcome) {
                status.state = State::Completed;
                status.bytes_done = status.total_bytes = saturated(outcome->size);
                status.local_path = outcome->path.string();
                status.sha256_hex = base::to_hex(outcome->sha256);
            } else if (cancelled_) {
                status.state = State::Cancelled;
            } else {
                status.state = State::Failed;
                status.error = from_connect_error(outcome.error());
            }
        });
    }

 private:
    template <typename Change>
    void update(Change&& change) {
        status_.change([&](FileTransferStatus& status) {
            change(status);
            status.updated_at_ms = now_ms();
        });
    }

    std::atomic<bool> cancelled_ = false;
    base::Guarded<FileTransferStatus> status_;
};

using Jobs = std::map<std::int64_t, std::shared_ptr<FileTransferJob>>;
base::Guarded<Jobs>& file_transfers() {
    static auto& jobs = base::make_leaked<base::Guarded<Jobs>>();
    return jobs;
}

std::expected<std::shared_ptr<FileTransferJob>, ConnectErrorInfo> find_transfer(std::int64_t transfer_id) {
    auto job = file_transfers().read([&](const Jobs& jobs) {
        const auto found = jobs.find(transfer_id);
        return found == jobs.end() ? nullptr : found->second;
    });
    if (!job) return invalid_params("transfer not found");
    return job;
}

FileEntryInfo from_core(const protocol::FileListEntry& entry) {
    return {.name = entry.name,
            .path = entry.path,
            .kind = static_cast<FileEntryKindDto>(entry.kind),  // the protocol uses the same numbers
            .size_bytes = saturated(entry.size),
            .modified = saturated(entry.modified),
            .flag = entry.flag,
            .read_only = entry.read_only};
}

}  // namespace

std::expected<FileOpenInfo, ConnectErrorInfo> session_file_open(std::int64_t session_id) {
    const std::uint64_t transfer_id = next_transfer_id();
    TRY(const auto session, OpenSessions::instance().find(session_id));
    const auto granted = session->file_channel_client().open_file_channel(transfer_id);
    if (!granted) return fail(from_connect_error(granted.error()));
    const auto grants = [&](std::uint8_t capability) { return (granted->capabilities & capability) != 0; };
    return FileOpenInfo{.list_granted = grants(protocol::FileOpen::kList),
                        .read_granted = grants(protocol::FileOpen::kRead),
                        .write_granted = grants(protocol::FileOpen::kWrite),
                        .jobs = granted->jobs,
                        .file_bytes = saturated(granted->file_bytes),
                        .queued_bytes = saturated(granted->queued_bytes)};
}

std::expected<FileListPage, ConnectErrorInfo> session_file_list_directory(
    std::int64_t session_id, const std::string& root, const std::string& path, std::int32_t offset,
    std::int32_t limit, bool include_hidden) {
    const std::uint64_t transfer_id = next_transfer_id();
    const std::int64_t page_size = std::abs(std::int64_t{limit});
    constexpr std::int64_t kMaxPageSize = protocol::FileListDirResult::kMaxEntries;
    protocol::FileListDir request{
        .root = root,
        .path = path,
        .cursor = static_cast<std::uint32_t>(std::max(offset, 0)),
        .page_size = static_cast<std::uint16_t>(std::clamp<std::int64_t>(page_size, 1, kMaxPageSize)),
        .include_hidden = include_hidden};
    if (limit < 0) {
        request.recursive = true;
        request.max_depth = 8;
        request.max_files = 4096;
        request.max_bytes = 1 << 30;
    }
    TRY(const auto session, OpenSessions::instance().find(session_id));
    const auto listed = session->file_channel_client().list_file_directory(request, transfer_id);
    if (!listed) return fail(from_connect_error(listed.error()));
    FileListPage page{listed->root, listed->path, {}, saturated(listed->next_cursor)};
    for (const auto& entry : listed->entries) page.entries.push_back(from_core(entry));
    return page;
}

FileTransferStartResult session_start_file_pull(std::int64_t session_id, const std::string& root,
                                                const std::string& remote_path,
                                                const std::string& destination_dir,
                                                const std::string& destination_basename,
                                                std::int64_t expected_size) {
    if (base::trim(destination_dir).empty() || base::trim(destination_basename).empty()) {
        return {.error = invalid_params("destination_dir and destination_basename are required").error()};
    }
    const std::uint64_t transfer_id = next_transfer_id();
    const auto max_bytes = static_cast<std::uint64_t>(std::max<std::int64_t>(expected_size, 0));
    FileTransferStartResult result{.transfer_id = saturated(transfer_id)};
    const auto session = OpenSessions::instance().find(session_id);
    if (!session) {
        result.error = session.error();
        return result;
    }
    const auto job = std::make_shared<FileTransferJob>(session_id, transfer_id, max_bytes);
    file_transfers().change([&](Jobs& jobs) { jobs.emplace(result.transfer_id, job); });
    (*session)->pull_file({.root = root,
                           .path = remote_path,
                           .folder = destination_dir,
                           .name = destination_basename,
                           .expected_size = max_bytes,
                           .transfer_id = transfer_id},
                          job);
    result.status = job->status();
    return result;
}

std::expected<FileTransferStatus, ConnectErrorInfo> session_file_transfer_status(std::int64_t transfer_id) {
    TRY(const auto job, find_transfer(transfer_id));
    return job->status();
}

Outcome<ConnectErrorInfo> session_cancel_file_transfer(std::int64_t session_id, std::int64_t transfer_id) {
    TRY(const auto job, find_transfer(transfer_id));
    if (job->status().session_id != session_id) return session_not_found(session_id);
    job->cancel();
    if (const auto session = OpenSessions::instance().find(session_id)) {
        const auto id = static_cast<std::uint64_t>(transfer_id);
        (void)(*session)->command_sender().send(session_command::CancelFileTransfer{id});
    }
    return {};
}

}  // namespace quillomar::client::bridge
