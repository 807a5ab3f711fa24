#pragma once

#include <QBasicTimer>
#include <QImage>
#include <QWidget>
#include <memory>

#include "app/core/session/session_registry.h"
#include "base/bytes.h"

namespace quillomar::app {

/// A small live picture of an open session, 16:9; the logo of its platform as long as there is none.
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
    void take_picture();

    const SessionRegistry& sessions_;
    const std::int64_t tab_;
    QBasicTimer looks_again_;
    QImage picture_;                     // as large as the thumbnail on the screen
    std::shared_ptr<const Bytes> from_;  // what it was made from, kept so that no other gets its address
};

}  // namespace quillomar::app
