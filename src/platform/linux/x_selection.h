#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "platform/linux/x_connection.h"

/// Both ends of copy and paste between X programs: the owner of the selection gives its text to whoever asks
/// for it, a long one piece by piece.
namespace quillomar::platform {

struct XSelectionAtoms {
    explicit XSelectionAtoms(const XConnection& connection);
    Atom clipboard, targets, utf8, incremental, property;
};

/// A window that is never shown; it stands for one party of an exchange.
class XHiddenWindow {
 public:
    explicit XHiddenWindow(const XConnection& connection);
    XHiddenWindow(const XHiddenWindow&) = delete;
    XHiddenWindow& operator=(const XHiddenWindow&) = delete;
    ~XHiddenWindow() { XDestroyWindow(display_, id_); }
    Window id() const { return id_; }

 private:
    ::Display* const display_;
    Window id_;
};

/// Asks the owner of the clipboard for its text.
class XTextRequest {
 public:
    XTextRequest(const XConnection& connection, const XSelectionAtoms& atoms);

    /// Whether the event was for this request.
    bool take(const XEvent& event);
    bool finished() const { return finished_; }
    /// None when the owner has no text to give.
    std::optional<std::string>& text() { return text_; }

 private:
    void finish(bool with_text);

    ::Display* const display_;
    const XSelectionAtoms& atoms_;
    const XHiddenWindow window_;
    std::optional<std::string> text_;
    bool in_pieces_ = false;
    bool finished_ = false;
};

/// Gives a text to all programs that ask for it.
class XTextOffer {
 public:
    XTextOffer(const XConnection& connection, const XSelectionAtoms& atoms)
        : display_(connection.get()), atoms_(atoms), window_(connection) {}

    /// False when the server doesn't make this the clipboard's owner.
    bool make(std::string text);
    /// Whether nobody else has copied anything since.
    bool stands() const { return XGetSelectionOwner(display_, atoms_.clipboard) == window_.id(); }
    void take(const XEvent& event);

 private:
    struct Delivery {
        Window to;
        Atom property;
        std::shared_ptr<const std::string> text;
        std::size_t sent = 0;
    };

    bool answer(const XSelectionRequestEvent& request, Atom property);
    void go_on(const XPropertyEvent& taken);

    ::Display* const display_;
    const XSelectionAtoms& atoms_;
    const XHiddenWindow window_;
    std::shared_ptr<const std::string> text_;
    std::deque<Delivery> deliveries_;
};

}  // namespace quillomar::platform
