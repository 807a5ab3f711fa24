#pragma once

#include <QBoxLayout>
#include <array>

#include "app/core/app/app.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/trust/trust_widgets.h"

namespace quillomar::app {

/// Shows whether the account allows this device to control others, and what the user can do about it.
class DeviceGrantPanel : public QWidget {
    Q_OBJECT
 public:
    explicit DeviceGrantPanel(App& app);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    void refresh();
    void show_details(DeviceGrantState state);
    void show_notices(DeviceGrantState state);
    void show_answer();
    QWidget* make_details();
    QWidget* make_approval();
    void decide(GrantDecision decision);

    struct Detail {
        QWidget* row;
        Label* value;
    };

    App& app_;
    QBoxLayout* const header_;
    StatusPill* const pill_;
    MacButton* const refresh_;
    Label* const description_;
    std::array<Detail, 6> details_{};
    Label* const governance_note_;

    MacButton* const recover_;
    MacButton* const request_;
    Label* const approval_title_;
    MacTextField* const code_;
    MacButton* const approve_;
    MacButton* const reject_;
    QWidget* const approval_;

    NoticeBox* const load_error_;
    NoticeBox* const not_configured_;
    NoticeBox* const approval_notice_;
    Label* const how_to_revoke_;
    NoticeBox* const action_error_;
    NoticeBox* const approval_status_;
};

}  // namespace quillomar::app
