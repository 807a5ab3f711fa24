#include "app/ui/testing/test_window.h"

#include <QApplication>
#include <QPalette>
#include <QTest>

#include "app/ui/look/glide.h"

namespace quillomar::app::testing {

TestWindow::TestWindow(QSize size) {
    Glide::set_instant(true);
    set_language(Language::English);
    window.setFocus();  // as when the app starts
    window.resize(size);
    window.show();
    window.activateWindow();
    wait_until([&] { return window.isActiveWindow(); });
    settle();
}

void TestWindow::settle() {
    for (int round = 0; round < 5; ++round) {
        QCoreApplication::sendPostedEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QCoreApplication::processEvents();
    }
}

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
    field->setFocus();
    QTest::keySequence(field, QKeySequence::SelectAll);
    QTest::keyClick(field, Qt::Key_Delete);
    QTest::keyClicks(field, text);
    settle();
}

void TestWindow::press(int key) {
    QWidget* const focused = QApplication::focusWidget();
    QTest::keyClick(focused ? focused : &window, static_cast<Qt::Key>(key));
    settle();
}

void TestWindow::save_pictures(const QString& name) {
    const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES");
    if (folder.isEmpty()) return;
    const QPalette light = QApplication::palette();
    for (const bool dark : {false, true}) {
        QPalette palette = light;
        if (dark) palette.setColor(QPalette::Window, Qt::black);
        QApplication::setPalette(palette);
        for (const auto& [language, tag] : {std::pair{Language::English, "en"},
                                            {Language::SimplifiedChinese, "zh"},
                                            {Language::TraditionalChinese, "zh-Hant"}}) {
            set_language(language);
            for (QWidget* const widget : window.findChildren<QWidget*>()) {
                QEvent changed(QEvent::LanguageChange);
                QCoreApplication::sendEvent(widget, &changed);
            }
            settle();
            window.grab().save(folder + "/" + name + "-" + tag + (dark ? "-dark" : "") + ".png");
        }
    }
    set_language(Language::English);
    QApplication::setPalette(light);
    settle();
}

}  // namespace quillomar::app::testing
