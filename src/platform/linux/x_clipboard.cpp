#include <X11/extensions/Xfixes.h>

#include <mutex>

#include "base/poll.h"
#include "base/result.h"
#include "base/thread.h"
#include "base/utf8.h"
#include "platform/clipboard.h"
#include "platform/linux/x_selection.h"

namespace quillomar::platform {
namespace {

/// The state of the clipboard, shared by XClipboard and its thread. Hold `lock` while using it.
class ClipboardState {
 public:
    explicit ClipboardState(XConnection opened)
        : connection_(std::move(opened)), atoms_(connection_), owner_(connection_, atoms_) {}

    std::mutex lock;
    base::Waker waker;

    Outcome<CaptureError> start() {
        int errors = 0;
        if (!XFixesQueryExtension(connection_.get(), &copy_events_, &errors)) {
            return fail(capture_error::OsError{-1, "the X server doesn't report clipboard changes"});
        }
        XFixesSelectSelectionInput(connection_.get(), connection_.root(), atoms_.clipboard,
                                   XFixesSetSelectionOwnerNotifyMask);
        request_.emplace(connection_, atoms_);
        if (connection_.sync()) return {};
        return fail(capture_error::OsError{-1, "the X server refuses a clipboard"});
    }

    int descriptor() const { return connection_.descriptor(); }
    bool lost() const { return connection_.lost(); }
    bool owns_clipboard() const { return owner_.owns_clipboard(); }
    std::int64_t changes() const { return changes_; }
    const std::optional<std::string>& text() const { return text_; }
    bool has_secret() const { return is_secret_; }

    /// Processes all events from the server. Afterwards, make no Xlib call before waiting for the
    /// connection's descriptor: the call could read further events, which wouldn't wake up the wait.
    void process_events() {
        while (XPending(connection_.get()) > 0) {
            XEvent event;
            XNextEvent(connection_.get(), &event);
            if (event.type == copy_events_ + XFixesSelectionNotify) {
                handle_new_owner(reinterpret_cast<const XFixesSelectionNotifyEvent&>(event).owner);
            } else if (!request_ || !request_->handle_event(event)) {
                owner_.handle_event(event);
            }
            if (request_ && request_->finished()) finish_request();
        }
    }

    bool set_text(std::string text, bool is_secret) {
        request_.reset();
        text_ = text;
        is_secret_ = is_secret;
        ++changes_;
        return owner_.take_ownership(std::move(text), is_secret);
    }

 private:
    void handle_new_owner(Window owner) {
        if (owner_.owns_clipboard()) return;
        request_.reset();
        if (owner == None) {
            withdrawn_text_ = std::exchange(text_, std::nullopt);
            is_secret_ = false;
            return;
        }
        is_at_startup_ = false;
        is_from_manager_ = owner == XGetSelectionOwner(connection_.get(), atoms_.clipboard_manager);
        request_.emplace(connection_, atoms_);
    }

    void finish_request() {
        std::optional<std::string>& text = request_->text();
        if (text && !base::is_utf8(*text)) text.reset();
        const bool is_known = text && (text == withdrawn_text_ || (is_from_manager_ && text == text_));
        if (!is_known && !is_at_startup_) ++changes_;
        text_ = std::move(text);
        is_secret_ = request_->is_secret();
        withdrawn_text_.reset();
        request_.reset();
    }

    XConnection connection_;
    const XSelectionAtoms atoms_;
    int copy_events_ = 0;
    XClipboardOwner owner_;
    std::optional<XTextRequest> request_;
    bool is_at_startup_ = true;     ///< the requested text was copied before this object was created
    bool is_from_manager_ = false;  ///< the requested text is from the desktop's clipboard manager
    std::int64_t changes_ = 0;
    std::optional<std::string> text_;
    bool is_secret_ = false;
    /// KDE on Wayland empties the clipboard while no X program has the focus, and then returns the text.
    std::optional<std::string> withdrawn_text_;
};

/// Processes events until `stop`, and afterwards as long as other programs may request the text that was
/// copied here.
void serve(ClipboardState& state, const std::stop_token& stop) {
    while (true) {
        const bool stopped = stop.stop_requested();
        {
            std::lock_guard lock(state.lock);
            if (state.lost() || (stopped && !state.owns_clipboard())) return;
            state.waker.clear();
            state.process_events();
        }
        (void)base::wait_for_input({state.descriptor(), state.waker.fd()}, std::nullopt,
                                   stopped ? std::stop_token() : stop);
    }
}

class XClipboard : public Clipboard {
 public:
    XClipboard(std::shared_ptr<ClipboardState> state, base::Thread server)
        : state_(std::move(state)), server_(std::move(server)) {}
    ~XClipboard() override {
        server_.request_stop();
        server_.detach();
    }

    std::int64_t change_count() override {
        std::lock_guard lock(state_->lock);
        return state_->changes();
    }
    std::optional<std::string> text() override {
        std::lock_guard lock(state_->lock);
        return state_->text();
    }
    bool set_text(std::string text) override { return set(std::move(text), false); }
    bool set_secret(std::string text) override { return set(std::move(text), true); }
    bool has_secret() override {
        std::lock_guard lock(state_->lock);
        return state_->has_secret();
    }

 private:
    bool set(std::string text, bool is_secret) {
        std::lock_guard lock(state_->lock);
        const bool set = state_->set_text(std::move(text), is_secret);
        state_->waker.wake();  // set_text() may have read events that the thread must process
        return set;
    }

    const std::shared_ptr<ClipboardState> state_;
    base::Thread server_;
};

}  // namespace

std::expected<std::unique_ptr<Clipboard>, CaptureError> open_clipboard() {
    TRY(XConnection connection, XConnection::open());
    const auto state = std::make_shared<ClipboardState>(std::move(connection));
    TRY_DO(state->start());
    auto server =
        base::Thread::start("clipboard", [state](const std::stop_token& stop) { serve(*state, stop); });
    if (!server) return fail(capture_error::OsError{-1, "clipboard thread: " + server.error().message()});
    return std::make_unique<XClipboard>(state, *std::move(server));
}

}  // namespace quillomar::platform
