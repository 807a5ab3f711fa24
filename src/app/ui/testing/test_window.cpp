#include "app/ui/testing/test_window.h"

#include <QAbstractButton>
#include <QAbstractSlider>
#include <QAccessible>
#include <QApplication>
#include <QLineEdit>
#include <QPalette>
#include <QTest>

#include "app/ui/controls/segmented_control.h"
#include "app/ui/look/glide.h"

namespace quillomar::app::testing {
namespace {

bool can_be_used(const QWidget& widget) {
    if (!widget.isVisible() || !widget.isEnabled()) return false;
    if (qobject_cast<const SegmentedControl*>(widget.parentWidget()))
        return false;  // the arrow keys select the segments
    const bool is_button = qobject_cast<const QAbstractButton*>(&widget) != nullptr;
    return is_button
               ? widget.cursor().shape() == Qt::PointingHandCursor
               : qobject_cast<const QLineEdit*>(&widget) || qobject_cast<const QAbstractSlider*>(&widget);
}

}  // namespace

TestWindow::TestWindow(QSize size) {
    Glide::set_instant(true);
    typing_guard.reaction = typing_guard.pause = {};
    set_language(Language::English);
    window.setFocus();  // like when the app starts
    window.resize(size);
    window.show();
    window.activateWindow();
    wait_until([&] { return window.isActiveWindow(); });
    settle();
}

void TestWindow::settle() { testing::settle(); }

bool TestWindow::shows(const char* name) {
    settle();
    return std::ranges::any_of(window.findChildren<QWidget*>(name), &QWidget::isVisible);
}

void TestWindow::click(const char* name) {
    QTest::mouseClick(find(name), Qt::LeftButton);
    settle();
}

void TestWindow::type(const char* name, const QString& text) {
    auto* const field = find(name);
    settle();
    field->setFocus();
    QTest::keySequence(field, QKeySequence::SelectAll);
    QTest::keyClick(field, Qt::Key_Delete);
    QTest::keyClicks(field, text);
    settle();
}

void TestWindow::press(int key) {
    settle();
    QWidget* const focused = QApplication::focusWidget();
    QTest::keyClick(focused ? focused : &window, static_cast<Qt::Key>(key));
    settle();
}

void TestWindow::expect_use_without_pointer_or_sight() const {
    for (QWidget* const widget : window.findChildren<QWidget*>()) {
        if (!can_be_used(*widget)) continue;
        const std::string which = widget->objectName().toStdString();
        EXPECT_TRUE(widget->focusPolicy() & Qt::TabFocus) << which << " can't be reached with the keyboard";
        EXPECT_FALSE(QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name).isEmpty())
            << which << " has no name for a screen reader";
    }
}

void TestWindow::save_pictures(const QString& name) {
    expect_use_without_pointer_or_sight();
    const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES");
    if (folder.isEmpty()) return;
    const auto speak = [this](Language language) {
        set_language(language);
        for (QWidget* const widget : window.findChildren<QWidget*>()) {
            QEvent changed(QEvent::LanguageChange);
            QCoreApplication::sendEvent(widget, &changed);
        }
        settle();
    };
    const QPalette light = QApplication::palette();
    for (const bool dark : {false, true}) {
        QPalette palette = light;
        if (dark) palette.setColor(QPalette::Window, Qt::black);
        QApplication::setPalette(palette);
        for (const auto& [language, tag] : {std::pair{Language::English, "en"},
                                            {Language::SimplifiedChinese, "zh"},
                                            {Language::TraditionalChinese, "zh-Hant"}}) {
            speak(language);
            window.grab().save(folder + "/" + name + "-" + tag + (dark ? "-dark" : "") + ".png");
        }
    }
    QApplication::setPalette(light);
    speak(Language::English);
}

}  // namespace quillomar::app::testing
