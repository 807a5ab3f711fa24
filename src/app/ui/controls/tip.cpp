#include "app/ui/controls/tip.h"

#include <QAbstractButton>
#include <QEvent>
#include <QPainter>
#include <QPointer>

#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

class Tip : public QWidget {
 public:
    Tip(QWidget* of, const QString& text) : QWidget(of->window()), text_(text) {
        constexpr int kEdge = 8;
        constexpr int kGap = 6;
        constexpr int kHeight = 24;
        setObjectName("tip");
        setAttribute(Qt::WA_TransparentForMouseEvents);
        const QRect anchor(of->mapTo(window(), QPoint()), of->size());
        const int width =
            std::min(qRound(text_width(text, kSmall)) + 1 + 2 * kEdge, window()->width() - 2 * kEdge);
        const int left =
            std::clamp(anchor.center().x() - width / 2, kEdge, window()->width() - width - kEdge);
        const int below = anchor.bottom() + 1 + kGap;
        const bool fits = below + kHeight + kEdge <= window()->height();
        setGeometry(left, fits ? below : anchor.top() - kGap - kHeight, width, kHeight);
        show();
        raise();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kControlRadius, kOverlayFill, kOverlayEdge);
        draw_text(painter, rect(), text_, kSmall, Qt::white, Qt::AlignHCenter);
    }

 private:
    const QString text_;
};

class TipSource : public QObject {
 public:
    explicit TipSource(QWidget* widget) : QObject(widget), widget_(widget) {
        widget->installEventFilter(this);
    }
    ~TipSource() override { delete tip_; }

    void say(Words words) { words_ = std::move(words); }

 protected:
    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
            case QEvent::ToolTip: {
                const auto* const button = qobject_cast<QAbstractButton*>(widget_);
                const QString text = words_.empty() && button ? button->text() : words_.now();
                if (!tip_ && !text.isEmpty()) tip_ = new Tip(widget_, text);
                return true;
            }
            case QEvent::Leave:
            case QEvent::Hide:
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
    Words words_;
    QPointer<Tip> tip_;
};

}  // namespace

void set_tip(QWidget* widget, Words words) {
    static constexpr const char* kName = "tip-source";
    QObject* source = widget->findChild<QObject*>(kName, Qt::FindDirectChildrenOnly);
    if (!source) {
        source = new TipSource(widget);
        source->setObjectName(kName);
    }
    static_cast<TipSource*>(source)->say(std::move(words));
}

}  // namespace quillomar::app
