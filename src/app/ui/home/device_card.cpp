#include "app/ui/home/device_card.h"

#include <QEvent>
#include <QPainterPath>

#include "app/core/account/key_storage_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/trust/device_grant.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/popover_menu.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

constexpr Text kClickToConnect{u"Click the card to start a session", u"点击卡片即可发起会话",
                               u"點選卡片即可開始工作階段"};
constexpr Text kMoreActions{u"More actions for %1", u"%1 的更多操作", u"%1 的更多操作"};
constexpr Text kFavourite{u"Favourite", u"收藏", u"收藏"};
constexpr Text kRemoveFavourite{u"Remove favourite", u"取消收藏", u"取消收藏"};
constexpr Text kUnknownOs{u"Unknown OS", u"未知系统", u"未知系統"};

constexpr int kHeader = 88;
constexpr int kCorner = 8;  ///< distance from the header's edges to the widgets in its corners
constexpr int kEdge = 12;
constexpr int kDot = 7;
constexpr int kNameTop = kHeader + 8;
constexpr int kNameHeight = 24;
constexpr int kIdTop = kNameTop + kNameHeight + 4;
constexpr int kIdHeight = 17;
constexpr int kPresenceTop = kIdTop + kIdHeight + 8;
constexpr int kPresenceHeight = 14;
static_assert(kPresenceTop + kPresenceHeight + 12 == DeviceCard::kHeight);

std::pair<QColor, QColor> header_colours(DeviceOs platform) {
    switch (platform) {
        case DeviceOs::MacOS:
        case DeviceOs::IOS: return {0x667085, 0x1D2939};
        case DeviceOs::Windows: return {0x2E90FA, 0x1849A9};
        case DeviceOs::Linux: return {0xF79009, 0x7A2E0E};
        case DeviceOs::Android: return {0x32D583, 0x05603A};
        default: return {0x7F8C8D, 0x344054};
    }
}

/// Draws the header of a card. Its upper corners are round, like the card's.
void draw_header(QPainter& painter, const QRectF& box, DeviceOs platform) {
    constexpr double kRound = 2 * DeviceCard::kRadius;
    auto [first, second] = header_colours(platform);
    if (is_dark()) {
        first = mixed(first, Qt::black, 0.18);
        second = mixed(second, Qt::black, 0.18);
    }
    QLinearGradient colours(box.topLeft(), box.bottomRight());
    colours.setColorAt(0, first);
    colours.setColorAt(1, second);
    QPainterPath shape(box.bottomLeft());
    shape.arcTo(box.left(), box.top(), kRound, kRound, 180, -90);
    shape.arcTo(box.right() - kRound, box.top(), kRound, kRound, 90, -90);
    shape.lineTo(box.bottomRight());
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(shape, colours);
    painter.restore();
}

}  // namespace

/// Shows briefly why the device can't be used.
class DeviceCard::Badge : public Label {
 public:
    Badge() : Label("", {}, {10, kSemibold}, QColor(Qt::white)) {
        setContentsMargins(8, 3, 8, 3);
        setAttribute(Qt::WA_TransparentForMouseEvents);
        set_lines(1);
    }

 protected:
    void paintEvent(QPaintEvent* event) override {
        {
            QPainter painter(this);
            draw_box(painter, rect(), kControlRadius, faded(Qt::black, 0.7));
        }
        Label::paintEvent(event);
    }
};

DeviceCard::DeviceCard(App& app)
    : ClickableWidget("", {}, kRadius),
      app_(app),
      badge_(new Badge),
      connecting_(new Spinner("", 14, QColor(Qt::white))),
      menu_(new IconButton("", "three-dots", {})) {
    for (QWidget* const part : std::initializer_list<QWidget*>{badge_, connecting_, menu_})
        part->setParent(this);
    badge_->move(kCorner, kCorner);
    menu_->setFixedSize(kNameHeight, kNameHeight);
    connect(this, &DeviceCard::clicked, this, &DeviceCard::use);
    connect(menu_, &IconButton::clicked, this, &DeviceCard::open_menu);
}

void DeviceCard::show_device(const bridge::DeviceListItem& device) {
    device_ = device;
    const QString name = "device-card-" + QString::fromStdString(device.id);
    setObjectName(name);
    badge_->setObjectName(name + "-blocked");
    connecting_->setObjectName(name + "-connecting");
    menu_->setObjectName(name + "-menu");

    const auto& hardware = app_.controller_capability.check();
    blocked_ = device_block_reason_of(device, !hardware || hardware->available);
    const bool connecting = app_.connector.is_connecting_to(device);
    connecting_->setVisible(connecting);
    set_enabled_keeping_focus(!connecting);
    setCursor(blocked_ || connecting ? Qt::ArrowCursor : Qt::PointingHandCursor);
    const QString hostname = QString::fromStdString(device.hostname);
    set_text(LocalizedText(hostname));
    menu_->set_text({kMoreActions, {hostname}});
    update_hints();
    update();
}

LocalizedText DeviceCard::explanation() const {
    if (!blocked_) return kClickToConnect;
    if (*blocked_ == DeviceBlockReason::ControllerUnavailable)
        return controller_hardware_reason_text(app_.controller_capability.check()->reason);
    return device_block_explanation(*blocked_);
}

void DeviceCard::update_hints() {
    badge_->set_text(blocked_ ? device_block_badge(*blocked_) : LocalizedText());
    badge_->setVisible(blocked_.has_value());
    if (blocked_) badge_->resize(badge_->sizeHint());  // at size 0, QFrame would lose its margins
    const bool whole = text_width(text(), kStrong) <= name_rect().width();
    set_tooltip(this, whole ? explanation() : LocalizedText(text() + '\n' + explanation().to_string()));
    setAccessibleDescription(device_presence_text(device_, base::utc_now()).to_string() + " · " +
                             explanation().to_string());
}

void DeviceCard::use() {
    if (blocked_) {
        app_.navigator.show_notice(explanation());
    } else {
        app_.connector.connect_to_device(device_);
    }
}

QFuture<void> DeviceCard::open_menu() {
    const bool is_favourite = app_.favourites.favourites().contains(device_.id);
    const std::vector<PopoverMenuOption> actions{
        {QString("favourite"), is_favourite ? kRemoveFavourite : kFavourite}};
    const QVariant action = co_await open_popover_menu(menu_, actions);
    if (action.isValid()) app_.favourites.toggle_favourite(device_.id);
}

void DeviceCard::resizeEvent(QResizeEvent*) {
    connecting_->move(width() - kCorner - connecting_->width(), kCorner);
    menu_->move(width() - 4 - menu_->width(), kNameTop);
    update_hints();
}

void DeviceCard::changeEvent(QEvent* event) {
    ClickableWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) update_hints();
}

QRectF DeviceCard::name_rect() const {
    constexpr double kLeft = kEdge + kDot + 8;
    return {kLeft, kNameTop, menu_->x() - kLeft, kNameHeight};
}

void DeviceCard::paintEvent(QPaintEvent*) {
    constexpr double kSmallLogo = 12;
    constexpr double kMaxOsWidth = 96;
    const AppPalette& theme = app_palette();
    const DeviceOs platform = device_os_from_platform(QString::fromStdString(device_.os));
    const double right = width() - kEdge;
    QPainter painter(this);
    draw_box(painter, rect(), kRadius, theme.surface);
    const QRectF header(0, 0, width(), kHeader);
    draw_header(painter, header, platform);
    draw_platform_logo(painter, header.adjusted(0, 26, 0, -26), platform,
                       faded(Qt::white, blocked_ ? 0.55 : 1));

    const auto presence = device_.host_online ? MacStatusKind::Ok : MacStatusKind::Off;
    draw_status_dot(painter, {kEdge, kNameTop + (kNameHeight - kDot) / 2.0, kDot, kDot},
                    status_dot_style(presence));
    draw_text(painter, name_rect(), text(), kStrong, theme.label_primary);

    const std::string_view reported =
        device_.os == platform::kDeviceOs ? platform::kDeviceOsName : std::string_view(device_.os);
    const QString os = reported.empty() ? LocalizedText(kUnknownOs).to_string() : QString::fromUtf8(reported);
    const double os_left = right - std::min(text_width(os, kCaption), kMaxOsWidth);
    const double logo_left = os_left - 4 - kSmallLogo;
    draw_text(painter, QRectF(kEdge, kIdTop, logo_left - 8 - kEdge, kIdHeight), device_id_text(device_),
              kMono, theme.label_secondary);
    draw_platform_logo(painter, {logo_left, kIdTop, kSmallLogo, kIdHeight}, platform, theme.label_tertiary);
    draw_text(painter, QRectF(os_left, kIdTop, right - os_left, kIdHeight), os, kCaption,
              theme.label_secondary);
    draw_text(painter, QRectF(kEdge, kPresenceTop, right - kEdge, kPresenceHeight),
              device_presence_text(device_, base::utc_now()).to_string(), kCaption, theme.label_secondary);
    draw_box(painter, rect(), kRadius, Qt::transparent, theme.separator);
}

}  // namespace quillomar::app
