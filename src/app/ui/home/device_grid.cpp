#include "app/ui/home/device_grid.h"

#include <QEvent>
#include <map>

#include "app/ui/theme/animated_value.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kGap = 12;

int room_for_cards(int width) { return width - DeviceGrid::kMargins.left() - DeviceGrid::kMargins.right(); }
int columns_in(int room) {
    if (room >= 860) return 3;
    return room >= 560 ? 2 : 1;
}

}  // namespace

/// The larger shadow of the card under the pointer. It is below all cards.
class DeviceGrid::HoverShadow : public QWidget {
 public:
    explicit HoverShadow(QWidget* grid) : QWidget(grid), strength_(this, 90) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    void fade_in_below(const QWidget& card) {
        place_below(card);
        lower();
        strength_.jump_to(0);
        strength_.animate_to(1);
    }
    void place_below(const QWidget& card) {
        setGeometry(card.geometry().marginsAdded({kReach, kReach, kReach, kReach}));
    }
    void fade_out() { strength_.animate_to(0); }

 protected:
    void paintEvent(QPaintEvent*) override {
        if (strength_ == 0) return;
        QPainter painter(this);
        painter.setOpacity(strength_);
        draw_shadow(painter, QRectF(rect()).adjusted(kReach, kReach, -kReach, -kReach), DeviceCard::kRadius,
                    kRaisedShadow);
    }

 private:
    static constexpr int kReach = 36;
    AnimatedValue strength_;
};

DeviceGrid::DeviceGrid(App& app) : app_(app), hover_shadow_(new HoverShadow(this)) {
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
}

void DeviceGrid::show_devices(const std::vector<const bridge::DeviceListItem*>& devices) {
    std::multimap<std::string, DeviceCard*> before;
    for (DeviceCard* const card : cards_) before.emplace(card->device().id, card);
    cards_.clear();
    for (const bridge::DeviceListItem* const device : devices) {
        const auto known = before.extract(device->id);
        auto* const card = known ? known.mapped() : new DeviceCard(app_);
        if (!known) {
            card->setParent(this);
            card->installEventFilter(this);
        }
        card->show_device(*device);
        card->show();
        if (!cards_.empty()) setTabOrder(cards_.back()->menu_button(), card);
        setTabOrder(card, card->menu_button());
        cards_.push_back(card);
    }
    for (const auto& [id, card] : before) {
        card->hide();
        card->deleteLater();
    }
    arrange();
    updateGeometry();
    update();
}

int DeviceGrid::heightForWidth(int width) const {
    const int columns = columns_in(room_for_cards(width));
    const int rows = (static_cast<int>(cards_.size()) + columns - 1) / columns;
    return rows * (DeviceCard::kHeight + kGap) - kGap + kMargins.top() + kMargins.bottom();
}

void DeviceGrid::arrange() {
    const int room = room_for_cards(width());
    const int columns = columns_in(room);
    const double step = (room + kGap) / static_cast<double>(columns);
    for (int i = 0; i < static_cast<int>(cards_.size()); ++i) {
        const int left = qRound(i % columns * step);
        const int right = qRound((i % columns + 1) * step) - kGap;
        const int top = i / columns * (DeviceCard::kHeight + kGap);
        cards_[static_cast<std::size_t>(i)]->setGeometry(kMargins.left() + left, kMargins.top() + top,
                                                         right - left, DeviceCard::kHeight);
    }
    for (const DeviceCard* const card : cards_)
        if (card->underMouse()) hover_shadow_->place_below(*card);
}

bool DeviceGrid::eventFilter(QObject* watched, QEvent* event) {
    const auto* const card = static_cast<QWidget*>(watched);
    if (event->type() == QEvent::Enter && card->isEnabled()) hover_shadow_->fade_in_below(*card);
    if (event->type() == QEvent::Leave || event->type() == QEvent::Hide) hover_shadow_->fade_out();
    return QWidget::eventFilter(watched, event);
}

void DeviceGrid::resizeEvent(QResizeEvent*) { arrange(); }

void DeviceGrid::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    for (const DeviceCard* const card : cards_)
        draw_shadow(painter, card->geometry(), DeviceCard::kRadius, kCardShadow);
}

}  // namespace quillomar::app
