#include "app/ui/controls/focus_glow.h"

#include <QFocusEvent>
#include <QPainter>

#include "app/ui/look/drawing.h"

namespace quillomar::app {

class FocusGlow::Glow : public QWidget {
 public:
    Glow(QWidget* parent, double radius) : QWidget(parent), radius_(radius) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), radius_, kFocusGlow);
    }

 private:
    const double radius_;
};

FocusGlow::FocusGlow(QWidget* control, double radius, When when, int spread)
    : QObject(control), control_(control), radius_(radius), when_(when), spread_(spread) {
    control->installEventFilter(this);
}

bool FocusGlow::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::FocusIn: {
            const Qt::FocusReason reason = static_cast<QFocusEvent*>(event)->reason();
            const bool by_keyboard = reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason ||
                                     reason == Qt::ShortcutFocusReason;
            if (glow_ || !control_->parentWidget() || (when_ == When::KeyboardFocus && !by_keyboard)) break;
            glow_ = new Glow(control_->parentWidget(), radius_ + spread_);
            place();
            glow_->show();
            break;
        }
        case QEvent::FocusOut:
        case QEvent::Hide: delete glow_; break;
        case QEvent::Move:
        case QEvent::Resize: place(); break;
        default: break;
    }
    return false;
}

void FocusGlow::place() {
    if (!glow_) return;
    glow_->setGeometry(control_->geometry().adjusted(-spread_, -spread_, spread_, spread_));
    glow_->stackUnder(control_);
}

}  // namespace quillomar::app
