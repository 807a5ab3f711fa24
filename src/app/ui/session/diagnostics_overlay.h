#pragma once

#include <QPixmap>
#include <QWidget>

#include "app/core/session/diagnostics_report.h"

namespace quillomar::app {

/// Shows the statistics of a session in the lower left corner of its video. Doesn't react to the pointer. The
/// text is drawn again only when the statistics change, not for each video frame.
class DiagnosticsOverlay : public QWidget {
    Q_OBJECT
 public:
    DiagnosticsOverlay(QWidget* picture, const RemoteSession& session);

    /// The overlay stays hidden until there are statistics.
    void set_requested(bool requested);

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();

    const RemoteSession& session_;
    bool requested_ = false;
    QPixmap drawn_;
};

}  // namespace quillomar::app
