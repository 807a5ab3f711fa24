#pragma once

#include <QFuture>
#include <QObject>
#include <optional>
#include <set>

#include "app/core/common/library.h"
#include "app/core/common/localized_text.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// Shown if the account service rejects this version of the app.
extern const Text kVersionNoLongerSupported;

/// Decides when to show the dialog about a new version. It is shown once per version while the app runs, and
/// once more if that version becomes required. A required update replaces the dialog of an optional one, and
/// is offered again if the user repeats a request that needs it.
class RequiredUpdate : public QObject {
    Q_OBJECT
 public:
    struct Prompt {
        std::optional<bridge::UpdateCheckResult> result = {};  ///< std::nullopt if the check has failed
        bool required = true;
        /// True if the dialog offers to return to the sign-in page instead of "Not now".
        bool back_to_sign_in = false;
    };

    explicit RequiredUpdate(Library& library) : library_(library) {}

    /// Returns true if the account service rejects this version of the app.
    bool upgrade_required() const { return upgrade_required_; }
    /// Returns the content of the dialog, or std::nullopt if it is closed.
    const std::optional<Prompt>& prompt() const { return prompt_; }

    /// Checks for a newer version and opens the dialog. Call it if the service has rejected this version.
    QFuture<void> prompt_required_update(bridge::AccountSession session);
    /// Opens the dialog, unless one is open or this version has already been offered.
    void offer(Prompt prompt);
    /// Allows the dialog of a required update to be shown once more. Call before requests of the user, but
    /// not before those that the app repeats on its own.
    void offer_again();
    /// Call when the user has dismissed the dialog.
    void close();
    /// Call when the service has accepted a request.
    void version_accepted();
    /// Call when the user has been signed out.
    void session_ended();

 Q_SIGNALS:
    void changed();

 private:
    /// Returns true if a dialog is open that an update of this kind doesn't replace.
    bool is_open_for(bool required) const { return prompt_ && (prompt_->required || !required); }

    Library& library_;
    bool upgrade_required_ = false;
    std::optional<Prompt> prompt_;
    std::set<std::pair<std::string, bool>> offered_;  // latest version, and whether it was required
    int sessions_ended_ = 0;
    std::optional<int> check_in_progress_;  // value of sessions_ended_ when the check was started
};

}  // namespace quillomar::app
