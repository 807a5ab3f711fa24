#include "app/ui/trust/trust_widgets.h"

#include <QPainter>
#include <utility>

#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr TextStyle kPillType{11, kSemibold};
constexpr TextStyle kSmallMono{11, 500, true};

ThemeColor theme_colour_of(Tone tone) {
    switch (tone) {
        case Tone::Caution: return &AppPalette::warning;
        case Tone::Accent: return &AppPalette::accent;
        case Tone::Positive: return &AppPalette::success;
        case Tone::Negative: return &AppPalette::danger;
        case Tone::Neutral: return &AppPalette::neutral;
    }
    std::unreachable();
}
QColor colour_of(Tone tone) { return theme_colour_of(tone).now(); }

/// Returns a colour for readable text in this tone.
QColor text_colour_of(Tone tone) {
    return is_dark() ? mixed(colour_of(tone), Qt::white, 0.4) : mixed(colour_of(tone), Qt::black, 0.45);
}

}  // namespace

StatusPill::StatusPill(const char* name, LocalizedText text, Tone tone)
    : Label(name, std::move(text), kPillType), tone_(tone) {
    setContentsMargins(8, 3, 8, 3);
    set_lines(1);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void StatusPill::show_state(LocalizedText text, Tone tone) {
    set_text(std::move(text));
    tone_ = tone;
    update();
}

void StatusPill::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), height() / 2.0, faded(colour_of(tone_), 0.16));
    draw_text(painter, contentsRect(), text(), kPillType, text_colour_of(tone_), Qt::AlignHCenter);
}

NoticeBox::NoticeBox(const char* name, const char* icon, Tone tone, LocalizedText text)
    : tone_(tone), text_(new Label(name, std::move(text))) {
    auto* const mark = new IconView(icon, 16, theme_colour_of(tone));
    setLayout(row({LayoutItem(mark).aligned(Qt::AlignTop), 10, stretched(text_)}, {12, 10, 12, 10}));
}

void NoticeBox::set_text(const LocalizedText& text) {
    text_->set_text(text);
    setHidden(text.empty());
}

void NoticeBox::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_tinted_box(painter, rect(), kCardRadius, colour_of(tone_));
}

CopyableText::CopyableText(const char* name) : shown_(new Label(name, {}, kSmallMono)) {
    auto* const copy = new CopyIconButton("");
    copy->setObjectName(QString("%1-copy").arg(name));
    connect(copy, &QAbstractButton::clicked, this, [this, copy] { copy->copy(text_); });
    setLayout(row({stretched(shown_), 8, copy}));
}

void CopyableText::set_text(const QString& text, int group) {
    text_ = text;
    QString shown = text;
    for (qsizetype at = group; group > 0 && at < shown.size(); at += group + 1) shown.insert(at, u' ');
    shown_->set_text(LocalizedText(shown));
}

QWidget* detail_row(LocalizedText name, QWidget* value, LocalizedText remark) {
    constexpr int kNameWidth = 116;
    QWidget* const title =
        make_widget(column({new Label(std::move(name), kBody, &AppPalette::label_secondary),
                            new Label(std::move(remark), kCaption, &AppPalette::label_tertiary), kStretch}));
    title->setFixedWidth(kNameWidth);
    return make_widget(column({new Divider, row({title, 12, stretched(value)}, {0, 8, 0, 8})}));
}

}  // namespace quillomar::app
