#pragma once

#include <QImage>
#include <QWidget>

namespace quillomar::app {

/// Shows a text as a QR code, dark on white in both themes. Hidden if the text is too long for a QR code.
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
