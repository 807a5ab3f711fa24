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
class Desk {
 public:
    explicit Desk(XConnection opened)
        : connection_(std::move(opened)), atoms_(connection_), offer_(connection_, atoms_) {}

    std::mutex lock;
    base::Waker waker;

    Outcome<CaptureError> start() {
        int errors = 0;
        if (!XFixesQueryExtension(connection_.get(), &copy_events_, &errors)) {
            return fail(capture_error::OsError{-1, "the X server doesn't tell what is copied"});
        }
        XFixesSelectSelectionInput(connection_.get(), connection_.root(), atoms_.clipboard,
                                   XFixesSetSelectionOwnerNotifyMask);
        request_.emplace(connection_, atoms_);
        if (connection_.done()) return {};
        return fail(capture_error::OsError{-1, "the X server refuses a clipboard"});
    }

    int descriptor() const { return connection_.descriptor(); }
    bool lost() const { return connection_.lost(); }
    bool offers_text() const { return offer_.stands(); }
    std::int64_t changes() const { return changes_; }
    const std::optional<std::string>& text() const { return text_; }

    /// Processes all events from the server. Afterwards, make no Xlib call before waiting for the
    /// connection's descriptor: the call could read further events, which wouldn't wake up the wait.
    void follow() {
        while (XPending(connection_.get()) > 0) {
            XEvent event;
            XNextEvent(connection_.get(), &event);
            if (event.type == copy_events_ + XFixesSelectionNotify) {
                if (!offer_.stands()) ask_for_news();
            } else if (!request_ || !request_->take(event)) {
                offer_.take(event);
            }
            if (request_ && request_->finished()) {
                text_ = std::move(request_->text());
                if (text_ && !base::is_utf8(*text_)) text_.reset();
                changes_ += asked_for_news_;
                request_.reset();
            }
        }
    }

    bool set_text(std::string text) {
        request_.reset();
        text_ = text;
        ++changes_;
        return offer_.make(std::move(text));
    }

 private:
    void ask_for_news() {
        asked_for_news_ = true;
        request_.emplace(connection_, atoms_);
    }

    XConnection connection_;
    const XSelectionAtoms atoms_;
    int copy_events_ = 0;
    XTextOffer offer_;
    std::optional<XTextRequest> request_;
    /// true if a program has copied something; false for the content at startup
    bool asked_for_news_ = false;
    std::int64_t changes_ = 0;
    std::optional<std::string> text_;
};

/// Processes events until `stop`, and afterwards as long as other programs may request the text that was
/// copied here.
void serve(Desk& desk, const std::stop_token& stop) {
    while (true) {
        const bool stopped = stop.stop_requested();
        {
            std::lock_guard lock(desk.lock);
            if (desk.lost() || (stopped && !desk.offers_text())) return;
            desk.waker.clear();
            desk.follow();
        }
        (void)base::wait_for_input({desk.descriptor(), desk.waker.fd()}, std::nullopt,
                                   stopped ? std::stop_token() : stop);
    }
}

class XClipboard : public Clipboard {
 public:
    XClipboard(std::shared_ptr<Desk> desk, base::Thread server)
        : desk_(std::move(desk)), server_(std::move(server)) {}
    ~XClipboard() override {
        server_.request_stop();
        server_.detach();
    }

    std::int64_t change_count() override {
        std::lock_guard lock(desk_->lock);
        return desk_->changes();
    }
    std::optional<std::string> text() override {
        std::lock_guard lock(desk_->lock);
        return desk_->text();
    }
    bool set_text(std::string text) override {
        std::lock_guard lock(desk_->lock);
        const bool set = desk_->set_text(std::move(text));
        desk_->waker.wake();  // set_text() may have read events that the thread must process
        return set;
    }

 private:
    const std::shared_ptr<Desk> desk_;
    base::Thread server_;
};

}  // namespace

std::expected<std::unique_ptr<Clipboard>, CaptureError> open_clipboard() {
    TRY(XConnection connection, XConnection::open());
    const auto desk = std::make_shared<Desk>(std::move(connection));
    TRY_DO(desk->start());
    auto server = base::Thread::start("clipboard", [desk](std::stop_token stop) { serve(*desk, stop); });
    if (!server) return fail(capture_error::OsError{-1, "clipboard thread: " + server.error().message()});
    return std::make_unique<XClipboard>(desk, *std::move(server));
}

}  // namespace quillomar::platform
