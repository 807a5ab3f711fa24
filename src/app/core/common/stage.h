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

#include "app/core/common/words.h"

namespace quillomar::app {

enum class Page {
    // Roots take the place of everything that is shown.
    Start,
    Connect,
    SignIn,
    Home,
    // All others lie on top.
    Sessions,
    TrustCenter,
    HostSettings,
    Settings,
};

/// What a person is asked in a dialog.
struct Question {
    Words title = {};
    Words text = {};
    Words yes = {};
    Words no = {};  ///< without these words the dialog has one button
    bool destructive = false;
    bool selectable = false;              ///< the text can be marked and copied
    bool dismissible = true;              ///< by a click beside the dialog, and by Escape if there's no `no`
    bool enter_activates_primary = true;  ///< false for what can't be taken back
    /// A yes that comes so soon was meant for the question before, and doesn't count.
    std::chrono::milliseconds deaf_for{0};
    /// For experts, to be read and copied: behind a button "Details", or all there is when there is no text.
    QString details = {};
};

/// A bar at the window's edge that goes by itself.
struct Notice {
    Words text;
    std::chrono::seconds time{4};
    Words action = {};  ///< a button's words
    std::function<void()> run = {};
};

/// What the window shows: pages, a question, a notice. Logic speaks to people through it and never meets a
/// window.
class Stage : public QObject {
    Q_OBJECT
 public:
    /// From the root to the one on top.
    const std::vector<Page>& pages() const { return pages_; }
    /// A root replaces all pages. Any other page comes on top; one that is open already comes forward.
    void show(Page page);
    /// Closes the page with all that lies on it. A root stays.
    void leave(Page page);

    /// False when the person dismisses it. Further questions wait for their turn.
    QFuture<bool> ask(Question question);
    const Question* question() const { return asked_.empty() ? nullptr : &asked_.front().question; }
    void answer(bool yes);
    /// While a yes wouldn't count yet.
    bool is_deaf() const;

    /// Shows a text for some seconds, in place of the one before.
    void tell(Words text) { tell(Notice{std::move(text)}); }
    void tell(Notice notice);
    /// For ten seconds, with a button "Details" for the text that experts want.
    void tell_failure(Words text, QString details);
    const std::optional<Notice>& notice() const { return notice_; }
    /// So many have been told so far: a new number is a new notice.
    int notices() const { return notices_; }
    void dismiss_notice();

 Q_SIGNALS:
    void changed();

 private:
    struct Asked {
        Question question;
        QPromise<bool> promise;
        QElapsedTimer shown = {};
    };
    void show_question();

    std::vector<Page> pages_;
    std::deque<Asked> asked_;
    std::optional<Notice> notice_;
    int notices_ = 0;
};

}  // namespace quillomar::app
