#include <gtest/gtest.h>

#include <QPalette>

#include "app/ui/controls/app_switch.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/panel_state.h"
#include "app/ui/controls/platform_filter_chip.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/segmented_control.h"
#include "app/ui/controls/status.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kConnect{u"Connect", u"连接", u"連線"};

template <typename Control>
Control* disabled(Control* control) {
    control->setEnabled(false);
    return control;
}

QLayout* buttons() {
    QVBoxLayout* const all = column({new Label(Text(u"Buttons"), kTitle)});
    for (const MacButtonSize size :
         {MacButtonSize::Small, MacButtonSize::Regular, MacButtonSize::Prominent}) {
        QHBoxLayout* const line = row({});
        for (const MacButtonVariant variant : {MacButtonVariant::Accent, MacButtonVariant::Secondary,
                                               MacButtonVariant::Plain, MacButtonVariant::Destructive})
            add(*line, {new MacButton("", kConnect, variant, size), 12});
        add(*line, {disabled(new MacButton("", kConnect, MacButtonVariant::Accent, size)), kStretch});
        add(*all, {12, line});
    }
    auto* const busy = new MacButton("", kConnect);
    busy->set_busy(true);
    add(*all, {12, row({busy, 12, new IconButton("", "eye", kConnect), 12,
                        new ActionChip("", "download", kConnect), 12, new LargeRetryButton(""), kStretch})});
    return all;
}

QLayout* choices() {
    auto* const tabs =
        new SegmentedControl("", kConnect, {{1, Text(u"All devices")}, {2, Text(u"My devices")}});
    tabs->set_current(1);
    auto* const language = new PopoverMenuButton("", kConnect, {{1, Text(u"English")}}, 200);
    language->set_current(1);
    auto* const on = new AppSwitch("", kConnect);
    on->set_on(true);
    auto* const chip = new PlatformFilterChip("", Text(u"Linux"), DeviceOs::Linux);
    chip->set_count(3);
    chip->set_chosen(true);
    return column({tabs, 12, language, 12, row({on, 12, new AppSwitch("", kConnect), 12, chip, kStretch})});
}

QLayout* fields() {
    auto* const name = new MacTextField("gallery-name");
    name->setText("384 192 07");
    auto* const wrong = new MacTextField("", Text(u"Access ID, name or address"));
    wrong->set_error(Text(u"This isn't an address."));
    return column({new FormFieldFrame(name, Text(u"Name"), 60), 8,
                   new FormFieldFrame(new PasswordField(""), Text(u"Password"), 60), 8,
                   new FormFieldFrame(wrong, Text(u"Device"), 60)});
}

QLayout* states() {
    QHBoxLayout* const dots = row({});
    for (const MacStatusKind kind : {MacStatusKind::Ok, MacStatusKind::Warn, MacStatusKind::Error,
                                     MacStatusKind::Off, MacStatusKind::Pending, MacStatusKind::Disabled})
        add(*dots, {new StatusDot("", kind), 12});
    QHBoxLayout* const logos = row({});
    for (const DeviceOs platform :
         {DeviceOs::MacOS, DeviceOs::Windows, DeviceOs::Linux, DeviceOs::Android, DeviceOs::Other})
        add(*logos, {new PlatformLogo(platform, 24, &AppPalette::label_primary), 12});
    add(*dots, {kStretch});
    add(*logos, {kStretch});
    return column(
        {dots, 12, logos, 12, new AlertPill("", Text(u"The host has stopped.")), 12,
         row({new AppLogo(24), 12, new DisplayIdText("384 192 07"), kStretch}),
         new PanelStateView("window-stack", Text(u"No open sessions"), Text(u"Connect to a device."))});
}

/// Renders the page like a screen with `ratio` pixels per point.
QImage render_page(QWidget& page, int ratio) {
    QImage image(page.size() * ratio, QImage::Format_RGB32);
    image.setDevicePixelRatio(ratio);
    page.render(&image);
    return image;
}

TEST(GalleryTest, EverythingFollowsTheTheme) {
    auto* const left = column({new Card(buttons()), 14, new Card(fields()), kStretch});
    auto* const right = column({new Card(choices()), 14, new Card(states()), kStretch});
    TestControls page({row({stretched(left), 14, stretched(right)})});
    const QPalette light = QApplication::palette();
    const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES");
    const QImage before = render_page(page, 1);

    for (const bool dark : {false, true}) {
        QPalette palette = light;
        if (dark) palette.setColor(QPalette::Window, Qt::black);
        QApplication::setPalette(palette);
        page.process_pending_events();
        for (const int ratio : {1, 2}) {
            const QImage image = render_page(page, ratio);
            if (folder.isEmpty()) continue;
            image.save(QString("%1/controls-%2-%3x.png").arg(folder, dark ? "dark" : "light").arg(ratio));
        }
    }
    // A text field stores its colours, so they must be updated with the theme.
    const auto* const field = page.findChild<MacTextField*>("gallery-name");
    EXPECT_EQ(field->palette().color(QPalette::Text), app_palette().label_primary);
    EXPECT_EQ(render_page(page, 1).pixelColor(2, 2), QColor(0x28, 0x28, 0x29));
    QApplication::setPalette(light);
    page.process_pending_events();
    EXPECT_EQ(before.pixelColor(2, 2), render_page(page, 1).pixelColor(2, 2));
}

}  // namespace
}  // namespace quillomar::app::testing
