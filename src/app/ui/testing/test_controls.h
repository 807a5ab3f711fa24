#pragma once

#include <QApplication>
#include <QTest>

#include "app/core/common/localized_text.h"
#include "app/core/testing/result.h"
#include "app/core/testing/test_clipboard.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/animated_value.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app::testing {

/// A window that only contains some controls.
class TestControls : public QWidget {
 public:
    explicit TestControls(const std::vector<LayoutItem>& controls, QSize size = {1000, 700}) {
        AnimatedValue::set_instant(true);
        set_language(Language::English);
        setLayout(column(controls, {20, 20, 20, 20}));
        static_cast<QBoxLayout*>(layout())->addStretch(1);
        setFocus();  // otherwise the first control would have the focus
        resize(size);
        show();
        activateWindow();
        wait_until([&] { return isActiveWindow(); });
        process_pending_events();
    }

    void process_pending_events() {
        for (int round = 0; round < 5; ++round) {
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            QCoreApplication::processEvents();
        }
    }
    /// Presses a key in the control that has the focus.
    void press(Qt::Key key) {
        QTest::keyClick(focusWidget() ? focusWidget() : this, key);
        process_pending_events();
    }
    void click(const char* name) {
        QWidget* const widget = findChild<QWidget*>(name);
        if (!widget) qFatal("No widget is named %s", name);
        QTest::mouseClick(widget, Qt::LeftButton);
        process_pending_events();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter(this).fillRect(rect(), app_palette().window_background);
    }

 private:
    const TestClipboard clipboard_;
};

}  // namespace quillomar::app::testing
