#include "app/ui/controls/focus_glow.h"

#include <QFocusEvent>
#include <QLineEdit>
#include <QPainter>
#include <QScrollArea>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {

class FocusGlow::Glow : public QWidget {
 public:
    explicit Glow(double radius) : radius_(radius) { setAttribute(Qt::WA_TransparentForMouseEvents); }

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

FocusGlow::~FocusGlow() { delete glow_; }

bool FocusGlow::eventFilter(QObject* watched, QEvent* event) {
    switch (event->type()) {
        case QEvent::FocusIn:
            if (watched == control_) on_focus_in(static_cast<QFocusEvent*>(event)->reason());
            break;
        case QEvent::FocusOut:
        case QEvent::Hide:
            if (!glow_) break;
            glow_->hide();
            glow_->deleteLater();  // not now, because a parent that hides its children may still use it
            glow_ = nullptr;
            break;
        case QEvent::Move:
        case QEvent::Resize: place(); break;
        default: break;
    }
    return false;
}

void FocusGlow::on_focus_in(Qt::FocusReason reason) {
    const bool by_keyboard =
        reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason || reason == Qt::ShortcutFocusReason;
    if (by_keyboard) scroll_to_control();
    const auto* const field = qobject_cast<QLineEdit*>(control_);
    const bool is_read_only = field && field->isReadOnly();
    if (glow_ || is_read_only || control_->isWindow() || (when_ == When::KeyboardFocus && !by_keyboard))
        return;
    glow_ = new Glow(radius_ + spread_);
    place();
}

/// Makes the control visible if it is in a part of the page that has been scrolled away.
void FocusGlow::scroll_to_control() {
    for (QWidget* parent = control_->parentWidget(); parent; parent = parent->parentWidget())
        if (auto* const area = qobject_cast<QScrollArea*>(parent)) area->ensureWidgetVisible(control_);
}

void FocusGlow::place() {
    if (!glow_) return;
    // The glow is placed next to the control. If the control's parent is too small for it, it is placed next
    // to that parent, and so on.
    QWidget* neighbour = control_;
    QWidget* parent = control_->parentWidget();
    const auto light = [&] {
        return QRect(control_->mapTo(parent, QPoint()), control_->size())
            .adjusted(-spread_, -spread_, spread_, spread_);
    };
    while (!parent->isWindow() && !parent->rect().contains(light())) {
        parent->installEventFilter(this);  // the control moves together with its parents
        neighbour = parent;
        parent = parent->parentWidget();
    }
    glow_->setParent(parent);
    glow_->setGeometry(light());
    glow_->stackUnder(neighbour);
    glow_->show();
}

}  // namespace quillomar::app
