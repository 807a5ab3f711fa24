#pragma once

#include <QWidget>

#include "app/core/files/remote_files.h"

class QBoxLayout;

namespace quillomar::app {

class ActionChip;
class CheckBox;
class Label;
class MacButton;
class RemoteFileRow;

/// Shows the current folder of the remote computer: its path and its content.
class RemoteFolderView : public QWidget {
    Q_OBJECT
 public:
    explicit RemoteFolderView(RemoteFiles& files);

 private:
    void refresh();
    void show_path();
    void show_entries();

    RemoteFiles& files_;
    ActionChip* const up_;
    QBoxLayout* const links_;
    CheckBox* const hidden_;
    QBoxLayout* const rows_;
    Label* const empty_;
    MacButton* const more_;

    std::string shown_path_;
    int shown_listing_ = -1;
    std::vector<RemoteFileRow*> shown_;
};

}  // namespace quillomar::app
