#include <QProxyStyle>

#include "app/ui/controls/dialog.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/session/testing/session_window.h"
#include "app/ui/theme/palette.h"

namespace quillomar::app::testing {
namespace {

TEST(MainWindowTest, PaintsNoUnfinishedLayout) {
    /// Records the smallest height in which the widget is painted.
    class PaintWatch : public QObject {
     public:
        int height = QWIDGETSIZE_MAX;
        bool eventFilter(QObject* object, QEvent* event) override {
            if (event->type() == QEvent::Paint)
                height = std::min(height, static_cast<const QWidget*>(object)->height());
            return false;
        }
    } watch;
    TestWindow test;
    auto* const field = new MacTextField("code", {});
    show_app_dialog(
        &test.window,
        {.title = Text(u"Code"), .content = new FormFieldFrame(field), .primary = {.label = Text(u"OK")}});
    test.process_pending_events();
    field->installEventFilter(&watch);
    field->set_error(Text(u"Enter the six digits"));
    test.process_pending_events();
    EXPECT_EQ(watch.height, field->sizeHint().height()) << "the dialog must have grown before";
}

TEST(MainWindowTest, FollowsAChangedTheme) {
    struct Theme : QProxyStyle {
        QPalette standardPalette() const override { return dark ? Qt::black : Qt::white; }
        bool dark = false;
    };
    auto* const theme = new Theme;
    QApplication::setStyle(theme);
    TestWindow test;
    const auto change_theme = [&](bool dark) {
        theme->dark = dark;
        QEvent change(QEvent::ThemeChange);
        QCoreApplication::sendEvent(&test.window, &change);
    };
    change_theme(true);
    EXPECT_TRUE(is_dark());
    change_theme(false);
    EXPECT_FALSE(is_dark());

    QApplication::setPalette(Qt::black);  // as on KDE, where the colours don't depend on the style
    change_theme(false);
    EXPECT_TRUE(is_dark());
    QApplication::setStyle("fusion");
    QApplication::setPalette({});
}

TEST(MainWindowTest, FillsTheScreenOnlyWhileItIsActive) {
    SessionWindow test;
    QWidget other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(wait_until([&] { return other.isActiveWindow(); }));
    test.open_full_screen(1, "Studio Mac", "macOS");
    EXPECT_FALSE(test.window.isFullScreen());
    test.window.activateWindow();
    EXPECT_TRUE(wait_until([&] { return test.window.isFullScreen(); }));
    EXPECT_TRUE(test.app.remote_sessions.full_view());
}

}  // namespace
}  // namespace quillomar::app::testing
