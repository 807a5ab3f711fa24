#include "app/ui/trust/trust_parts.h"

#include <QPainter>
#include <utility>

#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

constexpr Type kPillType{11, kSemibold};
constexpr Type kSmallMono{11, 500, true};

Ink ink_of(Tone tone) {
    switch (tone) {
        case Tone::Caution: return &AppPalette::warning;
        case Tone::Accent: return &AppPalette::accent;
        case Tone::Positive: return &AppPalette::success;
        case Tone::Negative: return &AppPalette::danger;
        case Tone::Neutral: return &AppPalette::neutral;
    }
    std::unreachable();
}
QColor colour_of(Tone tone) { return ink_of(tone).now(); }

/// Returns a colour for readable text in this tone.
QColor text_colour_of(Tone tone) {
    return is_dark() ? mixed(colour_of(tone), Qt::white, 0.4) : mixed(colour_of(tone), Qt::black, 0.45);
}

}  // namespace

StatusPill::StatusPill(const char* name, Words words, Tone tone)
    : Label(name, std::move(words), kPillType), tone_(tone) {
    setContentsMargins(8, 3, 8, 3);
    set_lines(1);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void StatusPill::show_state(Words words, Tone tone) {
    say(std::move(words));
    tone_ = tone;
    update();
}

void StatusPill::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), height() / 2.0, faded(colour_of(tone_), 0.16));
    draw_text(painter, contentsRect(), text(), kPillType, text_colour_of(tone_), Qt::AlignHCenter);
}

NoticeBox::NoticeBox(const char* name, const char* icon, Tone tone, Words words)
    : tone_(tone), text_(new Label(name, std::move(words))) {
    auto* const mark = new IconView(icon, 16, ink_of(tone));
    setLayout(row({Item(mark).aligned(Qt::AlignTop), 10, stretched(text_)}, {12, 10, 12, 10}));
}

void NoticeBox::say(const Words& words) {
    text_->say(words);
    setHidden(words.empty());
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
    shown_->say(Words(shown));
}

QWidget* detail_row(Words name, QWidget* value, Words remark) {
    constexpr int kNameWidth = 116;
    QWidget* const title =
        box(column({new Label(std::move(name), kBody, &AppPalette::label_secondary),
                    new Label(std::move(remark), kCaption, &AppPalette::label_tertiary), kStretch}));
    title->setFixedWidth(kNameWidth);
    return box(column({new Divider, row({title, 12, stretched(value)}, {0, 8, 0, 8})}));
}

}  // namespace quillomar::app
