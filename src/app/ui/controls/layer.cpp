#include "app/ui/controls/layer.h"

#include <QApplication>
#include <QGraphicsEffect>
#include <QKeyEvent>
#include <QLayout>
#include <QLineEdit>

namespace quillomar::app {

/// Fades and scales the panel's content while the layer opens or closes.
class Layer::Appearing : public QGraphicsEffect {
 public:
    explicit Appearing(const Layer* layer) : layer_(layer) {}

 protected:
    void draw(QPainter* painter) override {
        QPoint offset;
        const QPixmap picture = sourcePixmap(Qt::LogicalCoordinates, &offset, NoPad);
        const double scale = layer_->smallest_ + (1 - layer_->smallest_) * layer_->shown_;
        const QPointF centre = QRectF(layer_->panel_->rect()).center();
        painter->save();
        painter->setOpacity(layer_->shown_);
        painter->translate(centre);
        painter->scale(scale, scale);
        painter->translate(-centre);
        painter->drawPixmap(offset, picture);
        painter->restore();
    }

 private:
    const Layer* const layer_;
};

Layer::Layer(QWidget* context, const Glass& glass, int milliseconds, double smallest)
    : QWidget(context->window()),
      focus_before_(context->window()->focusWidget()),
      glass_(glass),
      panel_(new QWidget(this)),
      shown_(this, milliseconds, cubic(0.215, 0.61, 0.355, 1)),
      smallest_(smallest) {
    closed_.start();
    setFocusPolicy(Qt::ClickFocus);
    window()->installEventFilter(this);
    connect(context, &QObject::destroyed, this, &QObject::deleteLater);  // the result is no longer needed
    connect(&shown_, &QAbstractAnimation::finished, this, [this] {
        panel_->setGraphicsEffect(nullptr);
        if (closing_) deleteLater();
    });
}

void Layer::open(QLayout* content) {
    panel_->setLayout(content);
    place();
    backdrop_ = window_behind();
    show();
    raise();
    first_to_focus()->setFocus(Qt::PopupFocusReason);
    panel_->setGraphicsEffect(new Appearing(this));
    shown_.to(1);
    if (shown_ == 1) panel_->setGraphicsEffect(nullptr);
}

QWidget* Layer::first_to_focus() {
    for (QLineEdit* const field : panel_->findChildren<QLineEdit*>())
        if (field->isVisible() && field->isEnabled() && !field->isReadOnly()) return field;
    return this;
}

void Layer::close_with(const QVariant& value) {
    if (closing_) return;
    closing_ = true;
    setAttribute(Qt::WA_TransparentForMouseEvents);
    if (focus_before_)
        focus_before_->setFocus(Qt::PopupFocusReason);
    else
        window()->setFocus();
    closed_.addResult(value);
    closed_.finish();
    panel_->setGraphicsEffect(new Appearing(this));
    shown_.to(0);
    if (shown_ != 0) return;
    hide();
    deleteLater();
}

void Layer::place() {
    setGeometry(window()->rect());
    panel_->setGeometry(panel_place(size()));
    update();
}

bool Layer::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) place();         // the content's size has changed
    if (event->type() == QEvent::PaletteChange) backdrop_ = {};  // it shows the window in the previous theme
    return QWidget::event(event);
}

bool Layer::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::Resize && watched == parent()) place();
    return false;
}

void Layer::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(shown_);
    painter.fillRect(rect(), barrier());
    const double scale = smallest_ + (1 - smallest_) * shown_;
    const QPointF centre = QRectF(panel_->geometry()).center();
    painter.translate(centre);
    painter.scale(scale, scale);
    painter.translate(-centre);
    paint_panel(painter, panel_->geometry());
}

void Layer::paint_panel(QPainter& painter, const QRectF& panel) {
    const AppPalette& look = app_palette();
    draw_shadow(painter, panel, glass_.radius, glass_.shadow);
    painter.drawPixmap(panel, backdrop_, backdrop_.rect());
    draw_box(painter, panel, glass_.radius, faded(look.*glass_.fill, glass_.alpha), look.separator);
}

QPixmap Layer::window_behind() const {
    const QPixmap soft = softened(window()->grab(panel_->geometry()), glass_.softness);
    QPixmap rounded(soft.size());
    rounded.setDevicePixelRatio(soft.devicePixelRatio());
    rounded.fill(Qt::transparent);
    QPainter painter(&rounded);
    draw_box(painter, panel_->rect(), glass_.radius, Qt::black);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.drawPixmap(0, 0, soft);
    return rounded;
}

void Layer::mousePressEvent(QMouseEvent* event) {
    if (!panel_->geometry().contains(event->pos())) dismiss();
}

void Layer::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape) dismiss();
    if (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down)
        focusNextPrevChild(event->key() == Qt::Key_Down);
    event->accept();  // widgets below the layer must not receive the key
}

bool Layer::focusNextPrevChild(bool next) {
    if (keep_focus_beside_unusable()) return true;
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

bool keep_focus_beside_unusable() {
    const auto is_usable = [](const QWidget* widget) { return widget->isVisible() && widget->isEnabled(); };
    QWidget* beside = QApplication::focusWidget();
    if (!beside || is_usable(beside)) return false;
    while (beside && !is_usable(beside)) beside = beside->parentWidget();
    if (beside) beside->setFocus();
    return beside != nullptr;
}

void close_layer(QWidget* inside, const QVariant& value) {
    for (QWidget* widget = inside; widget; widget = widget->parentWidget())
        if (auto* const layer = qobject_cast<Layer*>(widget)) return layer->close_with(value);
}

}  // namespace quillomar::app
