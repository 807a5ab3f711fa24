#include "app/ui/controls/segmented_control.h"

#include <QKeyEvent>
#include <QPainter>
#include <cmath>

#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

class SegmentedControl::Segment : public ClickableWidget {
 public:
    Segment(const PopoverMenuOption& option, Background background)
        : ClickableWidget("", option.label), background_(background), chosen_(this, 120) {
        setCheckable(true);
        setFocusPolicy(Qt::NoFocus);  // the whole control gets the focus
    }
    void set_chosen(bool chosen) {
        setChecked(chosen);
        chosen_.animate_to(chosen ? 1 : 0);
    }
    QSize sizeHint() const override {
        return {static_cast<int>(std::ceil(24 + text_width(text(), kStrong))), 20};
    }

 protected:
    void nextCheckState() override {}
    void paintEvent(QPaintEvent*) override {
        const AppPalette& theme = app_palette();
        const bool media = background_ == Background::Media;
        const QColor fill = media ? QColor(0x6F, 0xCF, 0xDB, 0x38) : theme.control_fill;
        QPainter painter(this);
        painter.setOpacity(chosen_);
        if (!media) draw_box(painter, QRectF(rect()).translated(0, 1), kInnerRadius, QColor(0, 0, 0, 0x1A));
        draw_box(painter, rect(), kInnerRadius, fill, media ? QColor(Qt::transparent) : theme.separator);
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        const QColor at_rest = media ? QColor(255, 255, 255, 0x99) : theme.label_secondary;
        const QColor chosen = media ? QColor(255, 255, 255, 0xF2) : theme.label_primary;
        draw_text(painter, rect(), text(), isChecked() ? kStrong : kBody, isChecked() ? chosen : at_rest,
                  Qt::AlignHCenter);
    }

 private:
    const Background background_;
    AnimatedValue chosen_;
};

SegmentedControl::SegmentedControl(const char* name, LocalizedText label,
                                   std::vector<PopoverMenuOption> options, Background background)
    : label_(std::move(label)), background_(background) {
    setObjectName(name);
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setLayout(row({}, {2, 2, 2, 2}));
    new FocusGlow(this, kControlRadius);
    set_options(std::move(options));
}

void SegmentedControl::set_options(std::vector<PopoverMenuOption> options) {
    options_ = std::move(options);
    clear(*layout());
    segments_.clear();
    for (const PopoverMenuOption& option : options_) {
        auto* const segment = new Segment(option, background_);
        segment->setObjectName(QString("%1-%2").arg(objectName()).arg(segments_.size()));
        connect(segment, &QAbstractButton::clicked, this,
                [this, value = option.value] { Q_EMIT chosen(value); });
        layout()->addWidget(segment);
        segments_.push_back(segment);
    }
    show_current(current_);
}

void SegmentedControl::show_current(QVariant value) {
    current_ = std::move(value);
    QString name = label_.to_string();
    for (std::size_t i = 0; i < segments_.size(); ++i) {
        const bool chosen = options_[i].value == current_;
        segments_[i]->set_chosen(chosen);
        if (chosen) name += " " + options_[i].label.to_string();
    }
    setAccessibleName(name);
}

void SegmentedControl::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) show_current(current_);
}

void SegmentedControl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kControlRadius,
             background_ == Background::Media ? QColor(255, 255, 255, 0x0F) : app_palette().track_fill);
}

void SegmentedControl::keyPressEvent(QKeyEvent* event) {
    const int step = event->key() == Qt::Key_Left ? -1 : event->key() == Qt::Key_Right ? 1 : 0;
    if (step == 0) return QWidget::keyPressEvent(event);
    for (int i = 0; i < std::ssize(options_); ++i) {
        if (options_[static_cast<std::size_t>(i)].value != current_) continue;
        const int next = std::clamp(i + step, 0, static_cast<int>(options_.size()) - 1);
        if (next != i) Q_EMIT chosen(options_[static_cast<std::size_t>(next)].value);
        return;
    }
}

}  // namespace quillomar::app
