#pragma once

#include "app/core/account/registration.h"
#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/controls/small_parts.h"

/// What tells on the page about hosting how this computer's daemon does.
namespace quillomar::app {

/// A short state with its sign: an icon in an outlined box, or a dot.
struct StatusChip {
    const char* icon = nullptr;  ///< none: a dot
    Ink ink;
    Words text;
};
/// Some of them side by side, in as many lines as they need.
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
    std::vector<QRectF> places(double width) const;

    std::vector<StatusChip> chips_;
};

/// Whether the daemon runs, may do what it needs, and comes back with the next login.
std::vector<StatusChip> host_status_chips(const HelperServiceStatus& service,
                                          const std::optional<HostPermissionProbe>& permissions);

/// What the daemon itself tells: its relays, whom it trusts, how long it runs and where it listens.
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

/// The newest lines of the daemon's log, the newest at the bottom.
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
    bool at_end_ = true;  // then it stays there when more lines come
};

/// How far the registration with the account is.
class RegistrationStatusRow : public QWidget {
    Q_OBJECT
 public:
    /// The hint is what to do first while there is nothing to register.
    RegistrationStatusRow(Words label, Words hint);

    void show_registration(const HostRegistration& registration);

 private:
    const Words hint_;
    Label* const state_;
    Label* const error_;
};

}  // namespace quillomar::app
