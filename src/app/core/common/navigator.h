#pragma once

#include <QElapsedTimer>
#include <QFuture>
#include <QObject>
#include <QPromise>
#include <chrono>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

enum class Page {
    // Root pages. They replace all open pages.
    Start,
    Connect,
    SignIn,
    Home,
    // Other pages. They open on top.
    Sessions,
    TrustCenter,
    HostSettings,
    Settings,
};

/// The content of a dialog.
struct Question {
    LocalizedText title = {};
    LocalizedText text = {};
    LocalizedText yes = {};
    LocalizedText no = {};  ///< if empty, the dialog has only one button
    bool destructive = false;
    bool selectable = false;  ///< true if the text can be selected and copied
    bool dismissible = true;  ///< true if a click next to the dialog closes it, and Escape if `no` is empty
    bool enter_activates_primary = true;  ///< false for actions that can't be undone
    /// Ignores a confirmation within this time after the dialog has opened. The click was probably meant for
    /// the previous dialog.
    std::chrono::milliseconds ignore_clicks_for{0};
    /// Technical details. The dialog shows them after a click on "Details", or immediately if `text` is
    /// empty.
    QString details = {};
};

/// A bar at the window's edge that closes automatically.
struct Notice {
    LocalizedText text;
    std::chrono::seconds time{4};
    LocalizedText action = {};  ///< label of its button; without it, there is none
    std::function<void()> run = {};
};

/// Controls what the app's window shows: pages, dialogs and notices. Lets the app's logic interact with the
/// user without depending on widgets.
class Navigator : public QObject {
    Q_OBJECT
 public:
    /// Returns the open pages, from the root page to the top one.
    const std::vector<Page>& pages() const { return pages_; }
    /// Opens a page. A root page replaces all others. Any other page opens on top; if it is already open, the
    /// pages above it are closed.
    void show(Page page);
    /// Closes the page and all pages above it. Has no effect on a root page.
    void leave(Page page);

    /// Shows a dialog, after earlier ones have been answered. Returns false if the user declines or dismisses
    /// it.
    QFuture<bool> ask(Question question);
    const Question* question() const { return pending_.empty() ? nullptr : &pending_.front().question; }
    void answer(bool yes);
    /// Returns true as long as answer(true) has no effect; see Question::ignore_clicks_for.
    bool ignores_clicks() const;

    /// Shows a notice for some seconds. Replaces the previous one.
    void show_notice(LocalizedText text) { show_notice(Notice{std::move(text)}); }
    void show_notice(Notice notice);
    /// Shows a notice for ten seconds, with a button "Details" that opens the technical details.
    void show_error(LocalizedText text, QString details);
    const std::optional<Notice>& notice() const { return notice_; }
    /// Returns the number of notices so far, so that callers can detect a new one.
    int notices() const { return notices_; }
    void dismiss_notice();

 Q_SIGNALS:
    void changed();

 private:
    struct PendingQuestion {
        Question question;
        QPromise<bool> promise;
        QElapsedTimer shown = {};
    };
    void show_question();

    std::vector<Page> pages_;
    std::deque<PendingQuestion> pending_;
    std::optional<Notice> notice_;
    int notices_ = 0;
};

}  // namespace quillomar::app
