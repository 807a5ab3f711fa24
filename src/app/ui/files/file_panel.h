#pragma once

#include <QWidget>

#include "app/core/common/localized_text.h"
#include "app/core/files/remote_files.h"

namespace quillomar::app {

class ActionChip;
class AlertPill;
class CopyableValueRow;
class Label;
class Spinner;

/// Shows the files that a remote computer shares, above its video, and downloads them to this computer.
/// Downloads continue after the panel has been closed.
class FilePanel : public QWidget {
    Q_OBJECT
 public:
    FilePanel(Library& library, const RemoteSession& session, PullQueue& queue);

 Q_SIGNALS:
    void close_pressed();

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();
    QFuture<void> choose_destination();

    RemoteFiles files_;
    const LocalizedText where_to_;
    Label* const status_;
    ActionChip *const refresh_, *const save_to_;
    AlertPill *const error_, *const closed_;
    CopyableValueRow* const share_command_;
    QWidget* const how_to_share_;
    Spinner* const opening_;
    QWidget* const body_;
};

}  // namespace quillomar::app
