#include "app/ui/controls/dialog.h"

#include <QKeyEvent>
#include <QLineEdit>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/scroll_page.h"

namespace quillomar::app {
namespace {

constexpr int kMaxWidth = 420;
constexpr int kPadding = 20;
constexpr int kWindowEdge = 24;
constexpr GlassStyle kGlass{kDialogRadius, kDialogShadow, &AppPalette::window_background, 0.96, 20};

class DialogLayer : public Overlay {
 public:
    DialogLayer(QWidget* context, AppDialog dialog)
        : Overlay(context, kGlass, 140, 0.98), dialog_(std::move(dialog)) {
        setObjectName("dialog");
        setAccessibleName(dialog_.title.to_string());
        if (dialog_.secondary) {
            auto* const secondary = new MacButton("dialog-secondary", dialog_.secondary->label);
            connect(secondary, &QAbstractButton::clicked, this, &DialogLayer::run_secondary);
            add(*buttons_, {secondary, 10});
        }
        auto* const primary = new MacButton(
            "dialog-primary", dialog_.primary.label,
            dialog_.primary.destructive ? MacButtonVariant::Destructive : MacButtonVariant::Accent);
        connect(primary, &QAbstractButton::clicked, this, &DialogLayer::run_primary);
        if (!dialog_.enter_activates_primary) primary->installEventFilter(this);
        add(*buttons_, {primary});

        QVBoxLayout* const all =
            column({new Label(dialog_.title, kHeading)}, {kPadding, kPadding, kPadding, kPadding});
        if (dialog_.content) add(*all, {12, stretched(new ScrollArea(dialog_.content))});
        add(*all, {20, buttons_});
        open(all);
        // Screen readers read out the title, then the visible texts below it.
        QStringList texts;
        for (const QLabel* const label : panel()->findChildren<QLabel*>())
            if (label->isVisibleTo(panel())) texts += label->text();
        setAccessibleDescription(texts.mid(1).join(u' '));
    }

 protected:
    QRect panel_geometry(QSize window) const override {
        // Wider than usual only if a button's label would be cut off otherwise.
        const int preferred_width = std::max(kMaxWidth, buttons_->sizeHint().width() + 2 * kPadding);
        const int width = std::min(preferred_width, window.width() - 2 * kWindowEdge);
        const int height = std::min(panel()->heightForWidth(width), window.height() - 2 * kWindowEdge);
        return {(window.width() - width) / 2, (window.height() - height) / 2, width, height};
    }

    QColor dimming_colour() const override { return {0, 0, 0, 0x33}; }

    void dismiss() override {
        if (dialog_.dismissible) close_with();
    }

    void keyPressEvent(QKeyEvent* event) override {
        const bool is_enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        const bool enter = is_enter && !event->isAutoRepeat();
        if (enter && focus_next_empty_field()) return;
        if (enter && dialog_.enter_activates_primary) return run_primary();
        const auto& secondary = dialog_.secondary;
        const bool escapes = secondary && (dialog_.dismissible || !secondary->run);
        if (event->key() == Qt::Key_Escape && escapes) return run_secondary();
        Overlay::keyPressEvent(event);
    }

    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != window() && event->type() == QEvent::KeyPress) {
            // An action that can't be undone is confirmed only by a click or the space bar.
            const int key = static_cast<QKeyEvent*>(event)->key();
            return key == Qt::Key_Return || key == Qt::Key_Enter;
        }
        return Overlay::eventFilter(watched, event);
    }

 private:
    /// Moves the focus from one field to the next empty one, and from the last field back to the first.
    /// Returns false if no field has the focus, or if the others are filled in.
    bool focus_next_empty_field() {
        auto fields = panel()->findChildren<QLineEdit*>();
        const auto focused = std::ranges::find_if(fields, &QWidget::hasFocus);
        if (focused == fields.end()) return false;
        std::ranges::rotate(fields, focused);
        const auto empty = std::find_if(fields.begin() + 1, fields.end(), [](const QLineEdit* field) {
            return field->isVisible() && field->isEnabled() && field->text().isEmpty();
        });
        if (empty == fields.end()) return false;
        (*empty)->setFocus();
        return true;
    }
    void run_primary() {
        if (!panel()->findChild<MacButton*>("dialog-primary")->isEnabled()) return;
        run(dialog_.primary, true);
    }
    void run_secondary() {
        if (panel()->findChild<MacButton*>("dialog-secondary")->isEnabled()) run(*dialog_.secondary, false);
    }
    void run(const DialogAction& action, bool value) {
        if (action.run)
            action.run();
        else
            close_with(value);
    }

    const AppDialog dialog_;
    QHBoxLayout* const buttons_ = row({kStretch});
};

}  // namespace

QFuture<QVariant> show_app_dialog(QWidget* context, AppDialog dialog) {
    return (new DialogLayer(context, std::move(dialog)))->closed();
}

void set_dialog_busy(QWidget* inside, bool busy) {
    for (QWidget* widget = inside; widget; widget = widget->parentWidget())
        if (auto* const primary = widget->findChild<MacButton*>("dialog-primary"))
            return primary->set_busy(busy);
}

}  // namespace quillomar::app
