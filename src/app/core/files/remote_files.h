#pragma once

#include <QObject>
#include <filesystem>
#include <set>

#include "app/core/common/localized_text.h"
#include "app/core/files/pull_queue.h"

namespace quillomar::app {

/// The file panel's logic: the user browses the folders that a remote computer shares, and selects files to
/// download.
class RemoteFiles : public QObject {
    Q_OBJECT
 public:
    RemoteFiles(Library& library, const RemoteSession& session, PullQueue& queue);

    /// Returns the user's permissions on the remote computer, or std::nullopt until they are known.
    const std::optional<bridge::FileOpenInfo>& open_info() const { return open_info_; }
    bool opening() const { return opening_; }
    /// Returns the command with which the user can share the remote computer's files with this device. Empty
    /// if they are shared, or if this device has no key.
    const QString& share_command() const { return share_command_; }
    /// Returns the latest error. Cleared by the next action.
    const LocalizedText& error() const { return error_; }

    // The current folder

    const std::string& path() const { return path_; }
    void navigate_to(const std::string& path);
    const std::vector<bridge::FileEntryInfo>& entries() const { return entries_; }
    /// Changes when entries() changes.
    int listing() const { return listing_; }
    bool loading() const { return loading_; }
    bool has_more() const { return next_offset_ > 0; }
    void load_more();
    void reload();
    bool shows_hidden() const { return show_hidden_; }
    void show_hidden(bool show);

    // The selection, and the local destination folder

    const std::optional<bridge::FileEntryInfo>& focused_entry() const { return focused_entry_; }
    /// Returns the entry that pull_selection() would download, or std::nullopt if there are several.
    std::optional<bridge::FileEntryInfo> entry_to_pull() const;
    const std::set<std::string>& selected_paths() const { return selected_paths_; }
    /// Focuses the entry, and adds it to the selection or removes it.
    void focus_and_toggle(const bridge::FileEntryInfo& entry);
    const std::filesystem::path& destination() const { return destination_; }
    void set_destination(std::filesystem::path folder);
    bool can_pull() const;
    /// Downloads the selected entries, or the focused one if none is selected.
    void pull_selection();
    bool pulling() const { return queue_.pulling(); }

 Q_SIGNALS:
    void changed();

 private:
    QFuture<void> open_file_panel();
    QFuture<void> load_listing(std::int32_t offset);
    void set_error(const LocalizedText& error);

    Library& library_;
    const RemoteSession& session_;
    PullQueue& queue_;
    std::optional<bridge::FileOpenInfo> open_info_;
    bool opening_ = false;
    QString share_command_;
    LocalizedText error_;

    std::string path_;
    std::vector<bridge::FileEntryInfo> entries_;
    int listing_ = 0;
    std::int32_t next_offset_ = 0;
    bool loading_ = false;
    bool show_hidden_ = false;

    std::optional<bridge::FileEntryInfo> focused_entry_;
    std::set<std::string> selected_paths_;
    std::filesystem::path destination_;
};

}  // namespace quillomar::app
