#pragma once

#include <QImage>
#include <QWidget>

#include "app/core/session/remote_session.h"
#include "platform/pixel_buffer.h"

namespace quillomar::app {

/// Shows the live video of a remote desktop. Accepts all keyboard and pointer events. RemoteInputCapture
/// sends them to the remote computer.
class RemoteVideoView : public QWidget {
    Q_OBJECT
 public:
    explicit RemoteVideoView(RemoteSession& session);

    /// Returns the position of the video in this widget, in device pixels. Empty before the first video
    /// frame.
    QRect placed_frame() const;
    /// Returns true if the user can control the remote computer, so that keys have an effect there.
    bool is_live() const;

 protected:
    bool event(QEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    struct VisibleState {
        QRect placed;
        QString notice;
        bool operator==(const VisibleState&) const = default;
    };
    QRect place(QSize frame) const;
    void report_view_size();
    void refresh();
    void take_newest();
    QString notice() const;
    void paint_frame(QPainter& painter);
    QImage frame_scaled_to(QSize size);
    void paint_placeholder(QPainter& painter);
    void paint_notice(QPainter& painter, const QString& text);

    RemoteSession& session_;
    VisibleState visible_state_;
    platform::PixelBuffer shown_;
    QImage scaled_;                             // current video frame, scaled to the size of the view
    std::shared_ptr<const Bytes> scaled_from_;  // kept alive, so that no other video frame gets its address
};

}  // namespace quillomar::app
