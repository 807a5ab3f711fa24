#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <set>

#include "app/core/common/library.h"
#include "app/core/common/words.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// What people are told where this version of the app is refused.
extern const Text kVersionNoLongerSupported;

/// The dialog about a new version, while there is one: whoever finds the need for an update, one dialog asks
/// for it, once for each version since the app started, and once more when that becomes required. One that is
/// required takes the place of one that isn't.
class RequiredUpdate : public QObject {
    Q_OBJECT
 public:
    struct Prompt {
        std::optional<bridge::UpdateCheckResult> result = {};  ///< nothing when the check has failed
        bool required = true;
        bool back_to_sign_in = false;  ///< offered in place of "Not now"
    };

    explicit RequiredUpdate(Library& library) : library_(library) {}

    /// The account service takes this version no more.
    bool upgrade_required() const { return upgrade_required_; }
    /// What the dialog is to show.
    const std::optional<Prompt>& prompt() const { return prompt_; }

    /// The service has refused this version: looks for a newer one and opens the dialog.
    QFuture<void> prompt_required_update(bridge::AccountSession session);
    /// Opens the dialog for what a check has found, unless one is open or has been for this version.
    void offer(Prompt prompt);
    /// The person has dismissed it.
    void close();
    /// The service has answered as it should.
    void version_accepted();
    /// Whoever the service has refused is signed out.
    void session_ended();

 Q_SIGNALS:
    void changed();

 private:
    bool is_open_for(bool required) const { return prompt_ && (prompt_->required || !required); }

    Library& library_;
    bool upgrade_required_ = false;
    std::optional<Prompt> prompt_;
    std::set<std::pair<std::string, bool>> asked_;  // by latest version, and whether it was required
    int sessions_ended_ = 0;
    std::optional<int> checking_;  // since so many sessions have ended
};

}  // namespace quillomar::app
