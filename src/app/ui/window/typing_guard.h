#pragma once

#include <QTimer>

namespace quillomar::app {

/// Discards what the user is typing after the window has changed on its own, because it was meant for what
/// was there before. Keys work again after a pause in typing or a click.
class TypingGuard : public QObject {
    Q_OBJECT
 public:
    explicit TypingGuard(QObject* parent);

    void start();

    /// How long no key must have been pressed.
    std::chrono::milliseconds pause{1500};

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    QTimer typing_;
};

}  // namespace quillomar::app
