#include "app/ui/controls/text_field.h"

#include <QGuiApplication>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleHints>
#include <QTimerEvent>

#include "app/core/common/coroutine.h"
#include "app/ui/controls/focus_glow.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/popover_menu.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kEdge = 8;

/// Two things that a QLineEdit asks only of its style.
class FieldStyle : public QProxyStyle {
 public:
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override {
        if (hint == SH_LineEdit_PasswordCharacter) return u'•';
        return QProxyStyle::styleHint(hint, option, widget, result);
    }
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        if (metric == PM_TextCursorWidth) return 0;  // the field draws its own
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
};

}  // namespace

MacTextField::MacTextField(const char* name, Words placeholder, const Type& type)
    : placeholder_(std::move(placeholder)), type_(type) {
    static FieldStyle* const style = new FieldStyle;  // lives as long as the fields
    setStyle(style);
    setObjectName(name);
    setFrame(false);
    setTextMargins(kEdge, 0, kEdge, 0);
    speak();
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setAttribute(Qt::WA_MacShowFocusRect, false);
    new FocusGlow(this, kControlRadius, FocusGlow::When::AnyFocus);
    take_colours();
    connect(this, &QLineEdit::cursorPositionChanged, this, &MacTextField::show_caret);
    connect(this, &QLineEdit::textEdited, this, &MacTextField::show_caret);
    connect(this, &QLineEdit::textChanged, this, &MacTextField::take_font);
}

/// A placeholder is plain text, whatever the field is for.
void MacTextField::take_font() { setFont(face(text().isEmpty() ? kBody : type_)); }

void MacTextField::speak() {
    take_font();
    setPlaceholderText(placeholder_.now());
    setAccessibleName(label_.empty() ? placeholder_.now() : label_.now());
    setAccessibleDescription(error_.now());
}

void MacTextField::set_label(Words label) {
    label_ = std::move(label);
    speak();
}

void MacTextField::set_error(Words error) {
    error_ = std::move(error);
    speak();
    update();
    Q_EMIT error_changed();
}

void MacTextField::set_trailing(QWidget* trailing) {
    trailing_ = trailing;
    trailing->setParent(this);
    setTextMargins(kEdge, 0, kEdge + trailing->sizeHint().width(), 0);
}

void MacTextField::take_colours() {
    const AppPalette& look = app_palette();
    QPalette colours = palette();
    colours.setColor(QPalette::Base, Qt::transparent);
    colours.setColor(QPalette::Text, look.label_primary);
    colours.setColor(QPalette::PlaceholderText, look.placeholder);
    colours.setColor(QPalette::Highlight, faded(look.accent, 0.35));
    colours.setColor(QPalette::HighlightedText, look.label_primary);
    if (colours != palette()) setPalette(colours);  // which brings the next PaletteChange
}

void MacTextField::show_caret() {
    caret_ = hasFocus() && !isReadOnly();
    const int flash = QGuiApplication::styleHints()->cursorFlashTime();
    if (caret_ && flash > 0) blink_.start(flash / 2, this);
    if (!caret_) blink_.stop();
    update();
}

void MacTextField::paintEvent(QPaintEvent* event) {
    const AppPalette& look = app_palette();
    if (!isReadOnly()) {  // else it is a value to look at
        const bool wrong = !error_.empty();
        const QColor edge = wrong ? look.danger : hasFocus() ? look.accent : look.separator;
        QPainter painter(this);
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        draw_box(painter, rect(), kControlRadius, look.control_fill, edge, wrong || hasFocus() ? 2 : 0);
    }
    QLineEdit::paintEvent(event);
    if (!caret_) return;
    const QRectF place = cursorRect();
    QPainter(this).fillRect(QRectF(place.center().x(), place.top(), 1.5, place.height()), look.accent);
}

void MacTextField::changeEvent(QEvent* event) {
    QLineEdit::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) take_colours();
    if (event->type() == QEvent::LanguageChange) speak();
}

void MacTextField::resizeEvent(QResizeEvent* event) {
    QLineEdit::resizeEvent(event);
    if (!trailing_) return;
    const QSize size = trailing_->sizeHint();
    trailing_->setGeometry(width() - size.width() - 2, (height() - size.height()) / 2, size.width(),
                           size.height());
}

void MacTextField::focusInEvent(QFocusEvent* event) {
    QLineEdit::focusInEvent(event);
    show_caret();
}

void MacTextField::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    show_caret();
}

void MacTextField::timerEvent(QTimerEvent* event) {
    if (event->timerId() != blink_.timerId()) return QLineEdit::timerEvent(event);
    caret_ = !caret_;
    update();
}

void MacTextField::contextMenuEvent(QContextMenuEvent*) { open_menu(); }

QFuture<void> MacTextField::open_menu() {
    static constexpr Text kCut{u"Cut", u"剪切", u"剪下"};
    static constexpr Text kCopy{u"Copy", u"复制", u"複製"};
    static constexpr Text kPaste{u"Paste", u"粘贴", u"貼上"};
    static constexpr Text kSelectAll{u"Select all", u"全选", u"全選"};
    enum class Edit { Cut, Copy, Paste, SelectAll };

    std::vector<PopoverMenuOption> edits;
    const bool can_copy = hasSelectedText() && echoMode() == Normal;
    if (can_copy && !isReadOnly()) edits.emplace_back(Edit::Cut, kCut);
    if (can_copy) edits.emplace_back(Edit::Copy, kCopy);
    if (!isReadOnly()) edits.emplace_back(Edit::Paste, kPaste);
    if (!text().isEmpty()) edits.emplace_back(Edit::SelectAll, kSelectAll);

    const QVariant edit = co_await open_popover_menu(this, edits);
    if (edit == QVariant::fromValue(Edit::Cut)) cut();
    if (edit == QVariant::fromValue(Edit::Copy)) copy();
    if (edit == QVariant::fromValue(Edit::Paste)) paste();
    if (edit == QVariant::fromValue(Edit::SelectAll)) selectAll();
}

PasswordField::PasswordField(const char* name, Words placeholder)
    : MacTextField(name, std::move(placeholder)) {
    static constexpr Text kShow{u"Show password", u"显示密码", u"顯示密碼"};
    static constexpr Text kHide{u"Hide password", u"隐藏密码", u"隱藏密碼"};
    setEchoMode(Password);
    auto* const eye = new IconButton("", "eye", kShow);
    eye->setObjectName(objectName() + "-eye");
    eye->setFocusPolicy(Qt::NoFocus);
    connect(eye, &QAbstractButton::clicked, this, [this, eye] {
        const bool shown = echoMode() == Normal;
        setEchoMode(shown ? Password : Normal);
        eye->set_icon(shown ? "eye" : "eye-slash");
        eye->say(shown ? kShow : kHide);
    });
    set_trailing(eye);
}

FormFieldFrame::FormFieldFrame(MacTextField* field, Words label, int label_width) {
    auto* const error = new Label({}, kCaption, &AppPalette::danger);
    error->setContentsMargins(2, 5, 0, 0);
    error->say(field->error());
    connect(field, &MacTextField::error_changed, error, [=] { error->say(field->error()); });
    QVBoxLayout* const beside = column({field, error});
    if (label.empty()) {
        setLayout(beside);
        return;
    }
    field->set_label(label);
    auto* const name = new Label(std::move(label), kBody, &AppPalette::label_secondary);
    if (label_width > 0) name->setFixedWidth(label_width);
    setLayout(row({column({5, name, kStretch}), 10, stretched(beside)}));
}

}  // namespace quillomar::app
