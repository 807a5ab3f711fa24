#pragma once

#include <QImage>
#include <QWidget>

#include "app/core/session/remote_session.h"
#include "platform/pixel_buffer.h"

namespace quillomar::app {

/// The live picture of a remote desktop. It takes every key and all that the pointer does; who sends them
/// filters its events.
class RemoteVideoView : public QWidget {
    Q_OBJECT
 public:
    explicit RemoteVideoView(RemoteSession& session);

    /// Where the picture lies in this widget; empty before the first one.
    QRectF placed_frame() const;

 protected:
    bool event(QEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    struct Look {
        QRectF placed;
        QString notice;
        bool operator==(const Look&) const = default;
    };
    void tell_size();
    void refresh();
    void take_newest();
    QString notice() const;
    void paint_picture(QPainter& painter);
    QImage picture_at(QSize size);
    void paint_placeholder(QPainter& painter);
    void paint_notice(QPainter& painter, const QString& text);

    RemoteSession& session_;
    Look look_;
    platform::PixelBuffer shown_;
    QImage scaled_;                             // as large as it is shown
    std::shared_ptr<const Bytes> scaled_from_;  // kept, so that no other picture gets its address
};

}  // namespace quillomar::app
