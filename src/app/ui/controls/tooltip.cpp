#include "app/ui/controls/tooltip.h"

#include <QAbstractButton>
#include <QEvent>
#include <QPainter>
#include <QPointer>
#include <cmath>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

class Tip : public QWidget {
 public:
    Tip(QWidget* of, const QString& text) : QWidget(of->window()), text_(text) {
        constexpr int kGap = 6;
        setObjectName("tip");
        setAttribute(Qt::WA_TransparentForMouseEvents);
        const QRect anchor(of->mapTo(window(), QPoint()), of->size());
        const int max_width = std::min(kMaxWidth, window()->width() - 4 * kEdge);
        const QSizeF content = paragraph_size(text, kSmall, max_width);
        const int width = static_cast<int>(std::ceil(content.width())) + 1 + 2 * kEdge;
        const int height = static_cast<int>(content.height()) + 2 * kAbove;
        const int rightmost = window()->width() - width - kEdge;  // can be less than kEdge in a narrow window
        const int left = std::max(kEdge, std::min(anchor.center().x() - width / 2, rightmost));
        const int below = anchor.bottom() + 1 + kGap;
        const bool fits = below + height + kEdge <= window()->height();
        setGeometry(left, fits ? below : anchor.top() - kGap - height, width, height);
        show();
        raise();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kControlRadius, kOverlayFill, kOverlayEdge);
        draw_paragraph(painter, rect().adjusted(kEdge, kAbove, -kEdge, -kAbove), text_, kSmall, Qt::white);
    }

 private:
    static constexpr int kEdge = 8, kAbove = 5, kMaxWidth = 320;

    const QString text_;
};

class TipSource : public QObject {
 public:
    explicit TipSource(QWidget* widget) : QObject(widget), widget_(widget) {
        widget->installEventFilter(this);
    }
    ~TipSource() override { delete tip_; }

    void set_text(LocalizedText content) { content_ = std::move(content); }

 protected:
    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
            case QEvent::ToolTip: {
                const auto* const button = qobject_cast<QAbstractButton*>(widget_);
                const QString text = content_.empty() && button ? button->text() : content_.to_string();
                if (!tip_ && !text.isEmpty()) tip_ = new Tip(widget_, text);
                return true;
            }
            case QEvent::Leave:
            case QEvent::Hide:
            case QEvent::Move:
            case QEvent::Resize:
            case QEvent::MouseButtonPress:
            case QEvent::Wheel:
                if (!tip_) break;
                tip_->hide();
                tip_->deleteLater();
                tip_ = nullptr;
                break;
            default: break;
        }
        return false;
    }

 private:
    QWidget* const widget_;
    LocalizedText content_;
    QPointer<Tip> tip_;
};

}  // namespace

void set_tooltip(QWidget* widget, LocalizedText content) {
    static constexpr const char* kName = "tip-source";
    QObject* source = widget->findChild<QObject*>(kName, Qt::FindDirectChildrenOnly);
    if (!source) {
        source = new TipSource(widget);
        source->setObjectName(kName);
    }
    static_cast<TipSource*>(source)->set_text(std::move(content));
}

}  // namespace quillomar::app
