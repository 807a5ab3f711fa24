#include "app/ui/controls/text_field.h"

#include <QGuiApplication>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleHints>
#include <QTimerEvent>
#include <QValidator>

#include "app/core/common/system_clipboard.h"
#include "app/ui/controls/focus_glow.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kEdge = 8;
constexpr int kMaxBlinks = 10;  // then the caret stops blinking, so that an idle page uses no CPU time

/// Returns the desktop's blink period in milliseconds. Turns off blinking in QLineEdit, whose own caret is
/// invisible.
int caret_blink_time() {
    static const int time = [] {
        const int flash_time = QGuiApplication::styleHints()->cursorFlashTime();
        QGuiApplication::styleHints()->setCursorFlashTime(0);
        return flash_time;
    }();
    return time;
}

/// Two settings that QLineEdit reads only from its style.
class FieldStyle : public QProxyStyle {
 public:
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override {
        if (hint == SH_LineEdit_PasswordCharacter) return u'•';
        return QProxyStyle::styleHint(hint, option, widget, result);
    }
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        if (metric == PM_TextCursorWidth) return 0;  // the field draws its own caret
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
};

}  // namespace

MacTextField::MacTextField(const char* name, LocalizedText placeholder, const TextStyle& type)
    : placeholder_(std::move(placeholder)), type_(type) {
    static FieldStyle* const style = new FieldStyle;  // never deleted, because all fields share it
    setStyle(style);
    setObjectName(name);
    setFrame(false);
    setTextMargins(kEdge, 0, kEdge, 0);
    update_texts();
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setAttribute(Qt::WA_MacShowFocusRect, false);
    new FocusGlow(this, kControlRadius, FocusGlow::When::AnyFocus);
    update_colours();
    connect(this, &QLineEdit::cursorPositionChanged, this, &MacTextField::restart_caret);
    connect(this, &QLineEdit::textEdited, this, &MacTextField::restart_caret);
    connect(this, &QLineEdit::textChanged, this, &MacTextField::update_font);
}

/// Placeholders are always shown in the normal font.
void MacTextField::update_font() { setFont(font_for(text().isEmpty() ? kBody : type_)); }

void MacTextField::update_texts() {
    update_font();
    setPlaceholderText(placeholder_.to_string());
    setAccessibleName(label_.empty() ? placeholder_.to_string() : label_.to_string());
    setAccessibleDescription(error_.to_string());
    if (trailing_) trailing_->setAccessibleDescription(accessibleName());
}

void MacTextField::set_label(LocalizedText label) {
    label_ = std::move(label);
    update_texts();
}

void MacTextField::set_error(LocalizedText error) {
    error_ = std::move(error);
    update_texts();
    update();
    Q_EMIT error_changed();
}

void MacTextField::set_trailing(QWidget* trailing) {
    trailing_ = trailing;
    trailing->setParent(this);
    setTextMargins(kEdge, 0, kEdge + trailing->sizeHint().width(), 0);
    update_texts();
}

void MacTextField::update_colours() {
    const AppPalette& theme = app_palette();
    QPalette colours = palette();
    colours.setColor(QPalette::Base, Qt::transparent);
    colours.setColor(QPalette::Text, theme.label_primary);
    colours.setColor(QPalette::PlaceholderText, theme.placeholder);
    colours.setColor(QPalette::Highlight, faded(theme.accent, 0.35));
    colours.setColor(QPalette::HighlightedText, theme.label_primary);
    if (colours != palette()) setPalette(colours);  // setPalette() causes the next PaletteChange
}

void MacTextField::restart_caret() {
    caret_ = hasFocus() && !isReadOnly();
    blinks_ = 0;
    if (caret_ && caret_blink_time() > 0) blink_.start(caret_blink_time() / 2, this);
    if (!caret_) blink_.stop();
    update();
}

void MacTextField::paintEvent(QPaintEvent* event) {
    const AppPalette& theme = app_palette();
    if (!isReadOnly()) {  // read-only fields only show a value
        const bool wrong = !error_.empty();
        const QColor edge = wrong ? theme.danger : hasFocus() ? theme.accent : theme.separator;
        QPainter painter(this);
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        draw_box(painter, rect(), kControlRadius, theme.control_fill, edge, wrong || hasFocus() ? 2 : 0);
    }
    QLineEdit::paintEvent(event);
    if (!caret_) return;
    const QRectF place = cursorRect();
    QPainter(this).fillRect(QRectF(place.center().x(), place.top(), 1.5, place.height()), theme.accent);
}

void MacTextField::changeEvent(QEvent* event) {
    QLineEdit::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) update_colours();
    if (event->type() == QEvent::LanguageChange) update_texts();
}

void MacTextField::resizeEvent(QResizeEvent* event) {
    QLineEdit::resizeEvent(event);
    if (!trailing_) return;
    constexpr int kRoom = 3;  // for the focus glow around the widget
    const QSize size = trailing_->sizeHint().boundedTo({width(), height() - 2 * kRoom});
    trailing_->setGeometry(width() - size.width() - kRoom, kRoom, size.width(), size.height());
}

void MacTextField::focusInEvent(QFocusEvent* event) {
    QLineEdit::focusInEvent(event);
    restart_caret();
}

void MacTextField::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    restart_caret();
}

void MacTextField::timerEvent(QTimerEvent* event) {
    if (event->timerId() != blink_.timerId()) return QLineEdit::timerEvent(event);
    caret_ = !caret_;
    update();
    if (caret_ && ++blinks_ == kMaxBlinks) blink_.stop();
}

void MacTextField::keyPressEvent(QKeyEvent* event) {
    if (const auto what = text_edit_of(*event)) return edit(*what);
    QLineEdit::keyPressEvent(event);
}

void MacTextField::contextMenuEvent(QContextMenuEvent* event) {
    open_text_menu(this, *event, possible_edits()).then(this, [this](std::optional<TextEdit> what) {
        if (what) edit(*what);
    });
}

std::vector<TextEdit> MacTextField::possible_edits() const {
    std::vector<TextEdit> edits;
    const bool can_copy = hasSelectedText() && echoMode() == Normal;
    if (can_copy && !isReadOnly()) edits.push_back(TextEdit::Cut);
    if (can_copy) edits.push_back(TextEdit::Copy);
    if (!isReadOnly()) edits.push_back(TextEdit::Paste);
    if (!text().isEmpty()) edits.push_back(TextEdit::SelectAll);
    return edits;
}

void MacTextField::edit(TextEdit what) {
    if (!std::ranges::count(possible_edits(), what)) return;
    if (what == TextEdit::SelectAll) return selectAll();
    if (what == TextEdit::Paste) {
        if (const QString text = copied_text(); !text.isEmpty()) insert(text);
        return;
    }
    copy_text(selectedText());
    if (what == TextEdit::Cut) del();
}

PasswordField::PasswordField(const char* name, LocalizedText placeholder)
    : MacTextField(name, std::move(placeholder)) {
    static constexpr Text kShow{u"Show password", u"显示密码", u"顯示密碼"};
    static constexpr Text kHide{u"Hide password", u"隐藏密码", u"隱藏密碼"};
    setEchoMode(Password);
    auto* const eye = new IconButton("", "eye", kShow);
    eye->setObjectName(objectName() + "-eye");
    connect(eye, &QAbstractButton::clicked, this, [this, eye] {
        const bool shown = echoMode() == Normal;
        setEchoMode(shown ? Password : Normal);
        eye->set_icon(shown ? "eye" : "eye-slash");
        eye->set_text(shown ? kShow : kHide);
    });
    set_trailing(eye);
    eye_ = eye;
}

void set_password_tab_order(std::initializer_list<PasswordField*> fields) {
    QWidget* last = nullptr;
    for (PasswordField* const field : fields) {
        if (last) QWidget::setTabOrder(last, field);
        last = field;
    }
    for (const PasswordField* const field : fields) {
        QWidget::setTabOrder(last, field->eye_);
        last = field->eye_;
    }
}

void accept_only_six_digits(QLineEdit* field) {
    class Digits : public QValidator {
     public:
        using QValidator::QValidator;
        State validate(QString& text, int& cursor) const override {
            // Chinese input methods can produce full-width digits.
            const auto digits_of = [](const QString& part) {
                QString digits;
                for (const QChar c : part)
                    if (c.digitValue() >= 0) digits += QChar(u'0' + c.digitValue());
                return digits.left(6);
            };
            cursor = static_cast<int>(digits_of(text.left(cursor)).size());
            text = digits_of(text);
            return Acceptable;
        }
    };
    field->setValidator(new Digits(field));
    field->setInputMethodHints(field->inputMethodHints() | Qt::ImhDigitsOnly);
}

FormFieldFrame::FormFieldFrame(MacTextField* field, LocalizedText label, int label_width) {
    auto* const error = new Label({}, kCaption, &AppPalette::danger);
    error->setContentsMargins(2, 5, 0, 0);
    error->set_text(field->error());
    connect(field, &MacTextField::error_changed, error, [=] { error->set_text(field->error()); });
    QVBoxLayout* const content = column({field, error});
    if (label.empty()) {
        setLayout(content);
        return;
    }
    field->set_label(label);
    auto* const name = new Label(std::move(label), kBody, &AppPalette::label_secondary);
    if (label_width > 0) name->setFixedWidth(label_width);
    setLayout(row({column({5, name, kStretch}), 10, stretched(content)}));
}

}  // namespace quillomar::app
