#include "app/ui/home/devices_page.h"

#include "app/core/account/key_storage_texts.h"
#include "app/core/common/common_texts.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kTitleText{u"Connect to a device", u"连接设备", u"連線到裝置"};
constexpr Text kTarget{u"Access ID, name or address", u"访问 ID、名称或地址", u"存取 ID、名稱或位址"};
constexpr Text kGroups{u"Device group", u"设备分组", u"裝置分組"};
constexpr Text kAllDevices{u"All devices", u"全部设备", u"全部裝置"};
constexpr Text kMyDevices{u"My devices", u"我的设备", u"我的裝置"};
constexpr Text kFavourites{u"Favourites", u"收藏", u"收藏"};
constexpr Text kAllPlatforms{u"All", u"全部", u"全部"};

/// Shown instead of an empty list of devices.
struct EmptyState {
    Text title;
    Text text;
    Text button;
};
constexpr EmptyState kLoadFailed{
    .title = {u"Failed to load devices", u"设备加载失败", u"裝置載入失敗"},
    .text = {u"Check your network and try again.", u"请检查网络后重试。", u"請檢查網路後再試一次。"},
    .button = kRetry};
constexpr EmptyState kNoFavourites{
    .title = {u"No favourite devices yet", u"还没有收藏的设备", u"尚未收藏任何裝置"},
    .text = {u"Favourite a frequent device from its more menu.",
             u"可在设备卡片的“更多操作”菜单中收藏常用设备。",
             u"可在裝置卡片的「更多操作」選單中收藏常用裝置。"},
    .button = {u"Browse devices", u"浏览设备", u"瀏覽裝置"}};
constexpr EmptyState kNoDevices{
    .title = {u"No devices available", u"暂无可用设备", u"沒有可用的裝置"},
    .text =
        {u"To add a computer, install Quillomar on it, sign in there with your account, and turn on “Allow remote control”.",
         u"要添加电脑，请在那台电脑上安装 Quillomar，用你的账号登录，然后打开“允许远程控制”。",
         u"若要新增電腦，請在那台電腦上安裝 Quillomar，以你的帳號登入，然後開啟「允許遠端控制」。"},
    .button = kRetry};

/// Shows why this computer can't control others.
class ProblemNote : public Label {
 public:
    ProblemNote() : Label("controller-unavailable-banner", {}, kCaption, &AppPalette::danger) {
        setContentsMargins(12, 12, 12, 12);
    }

 protected:
    void paintEvent(QPaintEvent* event) override {
        {
            QPainter painter(this);
            draw_box(painter, rect(), 10, faded(app_palette().danger, 0.1));
        }
        Label::paintEvent(event);
    }
};

std::vector<std::pair<DeviceOs, PlatformFilterChip*>> make_chips() {
    const auto chip = [](const char* name, const LocalizedText& label, DeviceOs platform) {
        return std::pair(platform, new PlatformFilterChip(name, label, platform));
    };
    return {chip("home-os-filter-all", kAllPlatforms, DeviceOs::All),
            chip("home-os-filter-macOS", LocalizedText(QStringLiteral("macOS")), DeviceOs::MacOS),
            chip("home-os-filter-windows", LocalizedText(QStringLiteral("Windows")), DeviceOs::Windows),
            chip("home-os-filter-linux", LocalizedText(QStringLiteral("Linux")), DeviceOs::Linux)};
}

}  // namespace

DevicesPage::DevicesPage(App& app)
    : Card(column({}), 0),
      app_(app),
      problem_(new ProblemNote),
      target_(new MacTextField("home-target", kTarget, kMono)),
      connect_(new MacButton("home-connect-button", kConnect, MacButtonVariant::Accent)),
      target_row_(row({stretched(target_), connect_})),
      group_(new SegmentedControl("home-group", kGroups)),
      chips_(make_chips()),
      loading_(make_widget(column({centred(new Spinner("home-devices-loading"))}, {32, 32, 32, 32}))),
      empty_title_(new Label("home-empty", {}, kTitle)),
      empty_text_(new Label("home-empty-text", {}, kBody, &AppPalette::label_secondary)),
      empty_button_(
          new MacButton("home-empty-button", {}, MacButtonVariant::Secondary, MacButtonSize::Small)),
      empty_(
          make_widget(column({empty_title_, 5, empty_text_, 12, centred(empty_button_)}, {40, 48, 40, 52}))),
      grid_(new DeviceGrid(app)) {
    setObjectName("home-devices");
    for (Label* const text : {empty_title_, empty_text_}) text->setAlignment(Qt::AlignHCenter);
    QHBoxLayout* const chips = row({});
    for (const auto& [platform, chip] : chips_) {
        add(*chips, {chip, 4});
        connect(chip, &PlatformFilterChip::clicked, this, [this, platform = platform] {
            filter_.platform = platform;
            refresh();
        });
    }
    target_row_->setSpacing(8);
    auto* const reload = new IconButton("home-refresh", "arrow-clockwise", kRefresh);
    constexpr int kMargin = HorizontalScrollArea::kMargin;
    QVBoxLayout* const choices = column(
        {column({row({stretched(new Label(kTitleText, kTitle)), 8, reload}), 12, problem_, 12, target_row_},
                {kMargin, 0, kMargin, 0}),
         16 - kMargin, new HorizontalScrollArea(group_), 12 - 2 * kMargin,
         new HorizontalScrollArea(make_widget(chips))},
        {20 - kMargin, 16, 20 - kMargin, 0});
    add(*static_cast<QVBoxLayout*>(layout()), {choices, loading_, empty_, grid_});

    connect(reload, &IconButton::clicked, &app.device_list, &DeviceList::load_device_list);
    connect(connect_, &MacButton::clicked, this, &DevicesPage::connect_typed);
    connect(target_, &MacTextField::returnPressed, this, &DevicesPage::connect_typed);
    connect(group_, &SegmentedControl::chosen, this, [this](const QVariant& group) {
        filter_.group = group.value<HomeDeviceTab>();
        refresh();
    });
    connect(empty_button_, &MacButton::clicked, this, &DevicesPage::leave_empty_list);
    connect(&app.device_list, &DeviceList::changed, this, &DevicesPage::refresh);
    connect(&app.favourites, &FavouritesStore::changed, this, &DevicesPage::refresh);
    connect(&app.controller_capability, &ControllerCapabilityStore::changed, this, &DevicesPage::refresh);
    connect(&app.sessions, &SessionRegistry::changed, this, &DevicesPage::refresh);
    refresh();
}

void DevicesPage::resizeEvent(QResizeEvent*) {
    constexpr int kWideFrom = 340;  // leaves room for the field's placeholder
    const bool wide = width() >= kWideFrom;
    target_row_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    connect_->setSizePolicy(wide ? QSizePolicy::Fixed : QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void DevicesPage::refresh() {
    const auto& hardware = app_.controller_capability.check();
    const bool can_control = hardware && hardware->available;
    problem_->set_text(hardware && !can_control ? controller_hardware_reason_text(hardware->reason)
                                                : LocalizedText());
    connect_->set_busy(connecting_typed_.isRunning());
    connect_->set_ready(can_control && !app_.sessions.is_connecting());
    show_devices();
}

void DevicesPage::show_devices() {
    const DeviceList& list = app_.device_list;
    const auto* const profile = app_.account.profile();
    const FilteredDevices found = filter_devices(list.known().devices, filter_, app_.favourites.favourites(),
                                                 profile ? profile->id : "");
    filter_.platform = found.filter.platform;
    show_choices(found);

    const bool failed = !list.error().empty();
    const bool empty = failed || found.shown.empty();
    loading_->setVisible(list.loading());
    empty_->setVisible(!list.loading() && empty);
    grid_->setVisible(!list.loading() && !empty);
    grid_->show_devices(found.shown);

    const bool favourites = found.filter.group == HomeDeviceTab::Favourites;
    const EmptyState& state = failed ? kLoadFailed : favourites ? kNoFavourites : kNoDevices;
    empty_title_->set_text(state.title);
    const bool is_outdated = failed && app_.account.required_update.upgrade_required();
    empty_text_->set_text(is_outdated ? kVersionNoLongerSupported : state.text);
    empty_button_->set_text(state.button);
}

void DevicesPage::show_choices(const FilteredDevices& found) {
    if (offers_all_ != found.offers_all) {
        std::vector<PopoverMenuOption> groups{{HomeDeviceTab::Mine, kMyDevices},
                                              {HomeDeviceTab::Favourites, kFavourites}};
        if (found.offers_all) groups.insert(groups.begin(), {HomeDeviceTab::All, kAllDevices});
        group_->set_options(std::move(groups));
        offers_all_ = found.offers_all;
    }
    group_->set_current(found.filter.group);

    for (const auto& [platform, chip] : chips_) {
        const auto offer = std::ranges::find(found.platforms, platform, &FilteredDevices::Platform::platform);
        chip->setVisible(offer != found.platforms.end());
        if (offer != found.platforms.end()) chip->set_count(offer->count);
        chip->set_chosen(platform == found.filter.platform);
    }
}

void DevicesPage::leave_empty_list() {
    if (filter_.group != HomeDeviceTab::Favourites || !app_.device_list.error().empty()) {
        app_.device_list.load_device_list();
        return;
    }
    filter_.group = HomeDeviceTab::All;
    refresh();
}

void DevicesPage::connect_typed() {
    const QString target = target_->text().trimmed();
    if (target.isEmpty() || !connect_->isEnabled()) return;
    connecting_typed_ = app_.connector.connect_to_target(target);
    connecting_typed_.then(this, [this](ConnectOutcome) { refresh(); });
    refresh();
}

}  // namespace quillomar::app
