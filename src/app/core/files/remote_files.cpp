#include "app/core/files/remote_files.h"

#include <QCollator>
#include <QFileInfo>
#include <QStandardPaths>

#include "app/core/common/coroutine.h"
#include "app/core/files/file_texts.h"
#include "app/core/files/remote_folder.h"
#include "app/core/session/remote_session.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

constexpr Text kNoDestination{u"Choose a folder to save to first", u"请先选择本地保存目录",
                              u"請先選擇本機的儲存資料夾"};

using bridge::FileEntryInfo;
using bridge::FileEntryKindDto;

namespace {

/// Sorts by name, with folders first. Hosts list entries in the order in which they are stored on the disk.
void sort_entries(std::vector<FileEntryInfo>& entries) {
    QCollator names;
    names.setCaseSensitivity(Qt::CaseInsensitive);
    names.setNumericMode(true);
    std::ranges::stable_sort(entries, [&](const FileEntryInfo& a, const FileEntryInfo& b) {
        if (is_folder(a) != is_folder(b)) return is_folder(a);
        return names.compare(QString::fromStdString(a.name), QString::fromStdString(b.name)) < 0;
    });
}

}  // namespace

RemoteFiles::RemoteFiles(Library& library, const RemoteSession& session, PullQueue& queue)
    : library_(library), session_(session), queue_(queue) {
    const QString downloads = QStandardPaths::writableLocation(QStandardPaths::DownloadLocation);
    if (QFileInfo(downloads).isDir()) destination_ = downloads.toStdString();
    connect(&queue, &PullQueue::pulling_changed, this, &RemoteFiles::changed);
    connect(&session, &RemoteSession::renewed, this, &RemoteFiles::open_file_panel);
    open_file_panel();
}

QFuture<void> RemoteFiles::open_file_panel() {
    const std::int64_t session = session_.session();
    opening_ = true;
    share_command_.clear();
    set_error({});
    const auto answer = co_await library_.ask<call::session_file_open>(session);
    if (session != session_.session()) co_return;  // the session was replaced; its files are being opened
    opening_ = false;
    open_info_ = answer.error ? std::nullopt : answer.info;
    if (!open_info_) co_return set_error(file_error_text(answer.error));
    if (open_info_->list_granted) co_return reload();
    const auto trust = co_await library_.ask<call::trust_local_status>();
    if (session != session_.session()) co_return;
    if (trust.status && trust.status->controller_key) {
        share_command_ = "quillomar-host share-files " +
                         QString::fromStdString(trust.status->controller_key->controller_raw_pubkey_hex);
    }
    Q_EMIT changed();
}

void RemoteFiles::navigate_to(const std::string& path) {
    path_ = path;
    reload();
}

void RemoteFiles::show_hidden(bool show) {
    show_hidden_ = show;
    reload();
}

void RemoteFiles::reload() {
    ++listing_;
    next_offset_ = 0;
    focused_entry_.reset();
    selected_paths_.clear();
    entries_.clear();
    load_listing(0);
}

void RemoteFiles::load_more() {
    if (!loading_ && has_more()) load_listing(next_offset_);
}

QFuture<void> RemoteFiles::load_listing(std::int32_t offset) {
    const int listing = listing_;
    loading_ = true;
    set_error({});
    const auto answer =
        co_await list_remote_folder(library_, session_.session(), path_, offset, show_hidden_);
    if (listing != listing_) co_return;  // the user has opened another folder
    loading_ = false;
    if (answer.error || !answer.page) co_return set_error(file_error_text(answer.error));
    entries_.insert(entries_.end(), answer.page->entries.begin(), answer.page->entries.end());
    sort_entries(entries_);
    ++listing_;
    next_offset_ = next_offset(*answer.page, offset);
    Q_EMIT changed();
}

void RemoteFiles::focus_and_toggle(const FileEntryInfo& entry) {
    focused_entry_ = entry;
    const bool can_be_selected = entry.kind != FileEntryKindDto::Symlink;
    if (can_be_selected && selected_paths_.erase(entry.path) == 0) selected_paths_.insert(entry.path);
    Q_EMIT changed();
}

std::optional<FileEntryInfo> RemoteFiles::entry_to_pull() const {
    if (selected_paths_.empty()) return focused_entry_;
    if (selected_paths_.size() > 1) return std::nullopt;
    const auto selected = std::ranges::find(entries_, *selected_paths_.begin(), &FileEntryInfo::path);
    return selected == entries_.end() ? std::nullopt : std::optional(*selected);
}

void RemoteFiles::set_destination(std::filesystem::path folder) {
    destination_ = std::move(folder);
    set_error({});
}

bool RemoteFiles::can_pull() const {
    if (!open_info_ || !open_info_->read_granted) return false;
    const bool one_is_focused = focused_entry_ && focused_entry_->kind != FileEntryKindDto::Symlink;
    return one_is_focused || !selected_paths_.empty();
}

void RemoteFiles::pull_selection() {
    if (pulling() || !can_pull()) return;
    if (destination_.empty()) return set_error(kNoDestination);
    std::vector<FileEntryInfo> items;
    for (const FileEntryInfo& entry : entries_)
        if (selected_paths_.contains(entry.path)) items.push_back(entry);
    if (items.empty()) items.push_back(*focused_entry_);
    set_error({});
    queue_.pull(std::move(items), destination_, show_hidden_);
}

void RemoteFiles::set_error(const LocalizedText& error) {
    error_ = error;
    Q_EMIT changed();
}

}  // namespace quillomar::app
