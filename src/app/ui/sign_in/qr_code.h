#pragma once

#include <QImage>
#include <QWidget>

namespace quillomar::app {

/// A text for a phone to scan: dark on a white square, whatever the theme. It hides when the text is too long
/// for that.
class QrCode : public QWidget {
    Q_OBJECT
 public:
    explicit QrCode(const char* name, int side = 180);

    void set_text(const QString& text);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    QImage dots_;
};

}  // namespace quillomar::app
