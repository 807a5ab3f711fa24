#include "app/ui/testing/test_window.h"

#include <QAbstractButton>
#include <QAbstractSlider>
#include <QAccessible>
#include <QApplication>
#include <QLineEdit>
#include <QPalette>
#include <QTest>
#include <set>

#include "app/ui/controls/overlay.h"
#include "app/ui/controls/segmented_control.h"
#include "app/ui/theme/animated_value.h"

namespace quillomar::app::testing {
namespace {

bool is_usable(const QWidget& widget) {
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
    AnimatedValue::set_instant(true);
    typing_guard.reaction = typing_guard.pause = {};
    set_language(Language::English);
    window.setFocus();  // like when the app starts
    window.resize(size);
    window.show();
    window.activateWindow();
    wait_until([&] { return window.isActiveWindow(); });
    process_pending_events();
}

void TestWindow::process_pending_events() { testing::process_pending_events(); }

bool TestWindow::shows(const char* name) {
    process_pending_events();
    return std::ranges::any_of(window.findChildren<QWidget*>(name), &QWidget::isVisible);
}

void TestWindow::click(const char* name) {
    QTest::mouseClick(find(name), Qt::LeftButton);
    process_pending_events();
}

void TestWindow::type(const char* name, const QString& text) {
    auto* const field = find(name);
    process_pending_events();
    field->setFocus();
    QTest::keySequence(field, QKeySequence::SelectAll);
    QTest::keyClick(field, Qt::Key_Delete);
    QTest::keyClicks(field, text);
    process_pending_events();
}

void TestWindow::press(int key) {
    process_pending_events();
    QWidget* const focused = QApplication::focusWidget();
    QTest::keyClick(focused ? focused : &window, static_cast<Qt::Key>(key));
    process_pending_events();
}

void TestWindow::expect_accessible() const {
    std::set<QString> names;
    const auto overlays = window.findChildren<Overlay*>();
    const QWidget* const top = overlays.isEmpty() ? &window : static_cast<const QWidget*>(overlays.back());
    for (QWidget* const widget : window.findChildren<QWidget*>()) {
        if (!is_usable(*widget)) continue;
        const std::string which = widget->objectName().toStdString();
        EXPECT_TRUE(widget->focusPolicy() & Qt::TabFocus) << which << " can't be reached with the keyboard";
        const auto* const control = QAccessible::queryAccessibleInterface(widget);
        const QString name = control->text(QAccessible::Name);
        EXPECT_FALSE(name.isEmpty()) << which << " has no name for a screen reader";
        const QString all = name + '\n' + control->text(QAccessible::Description);
        EXPECT_TRUE(!top->isAncestorOf(widget) || names.insert(all).second)
            << which << " sounds like another control: " << all.toStdString();
    }
}

void TestWindow::save_screenshots(const QString& name) {
    expect_accessible();
    const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES");
    if (folder.isEmpty()) return;
    const auto switch_language = [this](Language language) {
        set_language(language);
        for (QWidget* const widget : window.findChildren<QWidget*>()) {
            QEvent changed(QEvent::LanguageChange);
            QCoreApplication::sendEvent(widget, &changed);
        }
        process_pending_events();
    };
    const QPalette light = QApplication::palette();
    for (const bool dark : {false, true}) {
        QPalette palette = light;
        if (dark) palette.setColor(QPalette::Window, Qt::black);
        QApplication::setPalette(palette);
        for (const auto& [language, tag] : {std::pair{Language::English, "en"},
                                            {Language::SimplifiedChinese, "zh"},
                                            {Language::TraditionalChinese, "zh-Hant"}}) {
            switch_language(language);
            window.grab().save(folder + "/" + name + "-" + tag + (dark ? "-dark" : "") + ".png");
        }
    }
    QApplication::setPalette(light);
    switch_language(Language::English);
}

}  // namespace quillomar::app::testing
