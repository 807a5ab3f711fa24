#pragma once

#include <QPixmap>
#include <QWidget>

#include "app/core/session/diagnostics_report.h"

namespace quillomar::app {

/// The figures of a session in the lower left corner of its picture, which keeps the pointer. They are drawn
/// when they change, not with each picture.
class DiagnosticsOverlay : public QWidget {
    Q_OBJECT
 public:
    DiagnosticsOverlay(QWidget* picture, const RemoteSession& session);

    /// There is nothing to see before there are statistics.
    void set_wanted(bool wanted);

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();

    const RemoteSession& session_;
    bool wanted_ = false;
    QPixmap drawn_;
};

}  // namespace quillomar::app
