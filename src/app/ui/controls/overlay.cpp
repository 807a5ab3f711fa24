#include "app/ui/controls/overlay.h"

#include <QApplication>
#include <QGraphicsEffect>
#include <QKeyEvent>
#include <QLayout>
#include <QLineEdit>

namespace quillomar::app {
namespace {

bool is_usable(const QWidget& widget) { return widget.isVisible() && widget.isEnabled(); }

}  // namespace

/// Fades and scales the panel's content while the overlay opens or closes.
class Overlay::FadeEffect : public QGraphicsEffect {
 public:
    explicit FadeEffect(const Overlay* overlay) : overlay_(overlay) {}

 protected:
    void draw(QPainter* painter) override {
        QPoint offset;
        const QPixmap picture = sourcePixmap(Qt::LogicalCoordinates, &offset, NoPad);
        const double scale = overlay_->initial_scale_ + (1 - overlay_->initial_scale_) * overlay_->shown_;
        const QPointF centre = QRectF(overlay_->panel_->rect()).center();
        painter->save();
        painter->setOpacity(overlay_->shown_);
        painter->translate(centre);
        painter->scale(scale, scale);
        painter->translate(-centre);
        painter->drawPixmap(offset, picture);
        painter->restore();
    }

 private:
    const Overlay* const overlay_;
};

Overlay::Overlay(QWidget* context, const GlassStyle& glass, int milliseconds, double initial_scale)
    : QWidget(context->window()),
      focus_before_(context->window()->focusWidget()),
      glass_(glass),
      panel_(new QWidget(this)),
      shown_(this, milliseconds, cubic_bezier(0.215, 0.61, 0.355, 1)),
      initial_scale_(initial_scale) {
    closed_.start();
    setFocusPolicy(Qt::ClickFocus);
    window()->installEventFilter(this);
    connect(context, &QObject::destroyed, this, [this] {
        if (!closing_ && isVisible()) return_focus();
        deleteLater();  // the result is no longer needed
    });
    connect(&shown_, &QAbstractAnimation::finished, this, [this] {
        panel_->setGraphicsEffect(nullptr);
        if (closing_) deleteLater();
    });
}

void Overlay::open(QLayout* content) {
    panel_->setLayout(content);
    place();
    backdrop_ = blurred_background();
    show();
    raise();
    initial_focus_widget()->setFocus(Qt::PopupFocusReason);
    panel_->setGraphicsEffect(new FadeEffect(this));
    shown_.animate_to(1);
    if (shown_ == 1) panel_->setGraphicsEffect(nullptr);
}

QWidget* Overlay::initial_focus_widget() {
    for (QLineEdit* const field : panel_->findChildren<QLineEdit*>())
        if (field->isVisible() && field->isEnabled() && !field->isReadOnly()) return field;
    return this;
}

/// Makes the page below receive the keys again. Sends a QCloseEvent, because what the user is typing isn't
/// meant for that page if the overlay closes unexpectedly.
void Overlay::return_focus() {
    closing_ = true;
    setAttribute(Qt::WA_TransparentForMouseEvents);
    QWidget* const below = focus_before_ && is_usable(*focus_before_) ? focus_before_.get() : window();
    below->setFocus(Qt::PopupFocusReason);
    QCloseEvent closing;
    QCoreApplication::sendEvent(this, &closing);
}

void Overlay::close_with(const QVariant& value) {
    if (closing_) return;
    return_focus();
    closed_.addResult(value);
    closed_.finish();
    panel_->setGraphicsEffect(new FadeEffect(this));
    shown_.animate_to(0);
    if (shown_ != 0) return;
    hide();
    deleteLater();
}

Overlay* Overlay::around(QWidget* inside) {
    for (QWidget* widget = inside; widget; widget = widget->parentWidget())
        if (auto* const overlay = qobject_cast<Overlay*>(widget)) return overlay;
    return nullptr;
}

void Overlay::focus_below(QWidget* shown) {
    Overlay* lowest = around(shown->window()->focusWidget());
    if (!lowest || lowest->closing_) return shown->setFocus();
    while (Overlay* const below = around(lowest->focus_before_)) lowest = below;
    lowest->focus_before_ = shown;
}

void Overlay::place() {
    setGeometry(window()->rect());
    panel_->setGeometry(panel_geometry(size()));
    update();
}

bool Overlay::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) place();  // the content's size has changed
    // the blurred background has the colours of the previous theme
    if (event->type() == QEvent::PaletteChange) backdrop_ = {};
    return QWidget::event(event);
}

bool Overlay::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::Resize && watched == parent()) place();
    return false;
}

void Overlay::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(shown_);
    painter.fillRect(rect(), dimming_colour());
    const double scale = initial_scale_ + (1 - initial_scale_) * shown_;
    const QPointF centre = QRectF(panel_->geometry()).center();
    painter.translate(centre);
    painter.scale(scale, scale);
    painter.translate(-centre);
    paint_panel(painter, panel_->geometry());
}

void Overlay::paint_panel(QPainter& painter, const QRectF& panel) {
    const AppPalette& theme = app_palette();
    draw_shadow(painter, panel, glass_.radius, glass_.shadow);
    painter.drawPixmap(panel, backdrop_, backdrop_.rect());
    draw_box(painter, panel, glass_.radius, faded(theme.*glass_.fill, glass_.alpha), theme.separator);
}

QPixmap Overlay::blurred_background() const {
    const QPixmap soft = blurred(window()->grab(panel_->geometry()), glass_.blur_sigma);
    QPixmap rounded(soft.size());
    rounded.setDevicePixelRatio(soft.devicePixelRatio());
    rounded.fill(Qt::transparent);
    QPainter painter(&rounded);
    draw_box(painter, panel_->rect(), glass_.radius, Qt::black);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.drawPixmap(0, 0, soft);
    return rounded;
}

void Overlay::mousePressEvent(QMouseEvent* event) {
    if (!panel_->geometry().contains(event->pos())) dismiss();
}

void Overlay::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape) dismiss();
    if (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down)
        focusNextPrevChild(event->key() == Qt::Key_Down);
    event->accept();  // widgets below the overlay must not receive the key
}

bool Overlay::focusNextPrevChild(bool next) {
    if (move_focus_off_unusable_control()) return true;
    QWidget* const start = focusWidget() ? focusWidget() : this;
    for (QWidget* widget = start;;) {
        widget = next ? widget->nextInFocusChain() : widget->previousInFocusChain();
        if (widget == start) return true;
        if (!isAncestorOf(widget) || widget == this || !widget->isVisible() || !widget->isEnabled()) continue;
        if (!(widget->focusPolicy() & Qt::TabFocus)) continue;
        widget->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        return true;
    }
}

bool move_focus_off_unusable_control() {
    QWidget* focused = QApplication::focusWidget();
    if (!focused || is_usable(*focused)) return false;
    while (focused && !is_usable(*focused)) focused = focused->parentWidget();
    if (focused) focused->setFocus();
    return focused != nullptr;
}

void close_overlay(QWidget* inside, const QVariant& value) {
    if (Overlay* const overlay = Overlay::around(inside)) overlay->close_with(value);
}

}  // namespace quillomar::app
