#pragma once

#include "app/core/account/registration.h"
#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/scroll_page.h"

/// Widgets of the hosting page that show the state of this computer's daemon.
namespace quillomar::app {

/// A short status text, with an icon in an outlined box or with a dot.
struct StatusChip {
    const char* icon = nullptr;  ///< if nullptr, a dot is shown
    ThemeColor colour;
    LocalizedText text;
};
/// Status chips side by side, in as many lines as necessary.
class StatusChipRow : public QWidget {
    Q_OBJECT
 public:
    explicit StatusChipRow(const char* name);

    void set_chips(std::vector<StatusChip> chips);

    QSize sizeHint() const override;
    int heightForWidth(int width) const override;

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    std::vector<QRectF> chip_rects(double width) const;

    std::vector<StatusChip> chips_;
};

/// Returns chips that show whether the daemon is running, has all permissions, and starts at login.
std::vector<StatusChip> host_status_chips(const HelperServiceStatus& service,
                                          const std::optional<HostPermissionProbe>& permissions);

/// Shows what the daemon reports: its relays, the trusted controllers, its uptime and its address.
class RuntimeStatusCard : public QWidget {
    Q_OBJECT
 public:
    RuntimeStatusCard();

    void show_status(const std::optional<HostRuntimeStatus>& status, std::int64_t now_ms);

 private:
    Label* const no_data_text_;
    QWidget* const no_data_;
    Label* const version_;
    StatusChipRow* const pops_;
    IconView* const shield_;
    Label* const verified_;
    Label* const trust_;
    Label* const uptime_;
    QWidget* const data_;
};

/// The latest lines of the daemon's log, with the newest at the bottom.
class DaemonLogBox : public QWidget {
    Q_OBJECT
 public:
    DaemonLogBox();

    void set_lines(const QStringList& lines);
    bool empty() const { return lines_.isEmpty(); }

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    QStringList lines_;
    CopyIconButton* const copy_;
    Label* const text_;
    Label* const empty_;
    ScrollArea* const scroll_;
    bool at_end_ = true;  // if true, it stays at the end when lines are added
};

/// Shows the state of this computer's registration with the account.
class RegistrationStatusRow : public QWidget {
    Q_OBJECT
 public:
    /// `hint` explains what the user has to do first. It is shown while the computer can't be registered.
    RegistrationStatusRow(LocalizedText label, LocalizedText hint);

    void show_registration(const HostRegistration& registration);

 private:
    const LocalizedText hint_;
    Label* const state_;
    Label* const error_;
};

}  // namespace quillomar::app
