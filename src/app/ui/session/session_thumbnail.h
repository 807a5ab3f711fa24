#pragma once

#include <QBasicTimer>
#include <QImage>
#include <QWidget>
#include <memory>

#include "app/core/session/session_registry.h"
#include "base/bytes.h"

namespace quillomar::app {

/// A small live picture of an open session, in 16:9. While there is no video, it shows the logo of the
/// platform.
class SessionThumbnail : public QWidget {
    Q_OBJECT
 public:
    SessionThumbnail(const SessionRegistry& sessions, std::int64_t tab, int height);

 protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void update_picture();

    const SessionRegistry& sessions_;
    const std::int64_t tab_;
    QBasicTimer update_timer_;
    QImage picture_;  // in the thumbnail's size in device pixels
    // Source of the picture. Kept alive, so that no other video frame gets its address.
    std::shared_ptr<const Bytes> from_;
};

}  // namespace quillomar::app
