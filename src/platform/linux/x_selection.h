#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "platform/linux/x_connection.h"

/// Implements copy and paste between X programs. The owner of the clipboard sends its text to each program
/// that requests it. Long texts are sent in pieces.
namespace quillomar::platform {

struct XSelectionAtoms {
    explicit XSelectionAtoms(const XConnection& connection);
    Atom clipboard, clipboard_manager, targets, utf8, incremental, property;
    Atom secret;        ///< kSecretFormat
    Atom history_hint;  ///< asks clipboard managers not to keep the text in their history
};

/// An invisible window, which X requires as the sender or receiver of clipboard data.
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

/// Requests the clipboard's text from its owner.
class XTextRequest {
 public:
    XTextRequest(const XConnection& connection, const XSelectionAtoms& atoms);

    /// Handles the event if it belongs to this request. Returns false if it doesn't.
    bool handle_event(const XEvent& event);
    bool finished() const { return finished_; }
    /// std::nullopt if the clipboard contains no text.
    std::optional<std::string>& text() { return text_; }
    /// Returns true if the text has the format kSecretFormat.
    bool is_secret() const { return is_secret_; }

 private:
    void finish(bool with_text);

    ::Display* const display_;
    const XSelectionAtoms& atoms_;
    const XHiddenWindow window_;
    std::optional<std::string> text_;
    bool is_secret_ = false;
    bool in_pieces_ = false;
    bool finished_ = false;
};

/// Owns the clipboard and sends the text to all programs that request it.
class XClipboardOwner {
 public:
    XClipboardOwner(const XConnection& connection, const XSelectionAtoms& atoms)
        : display_(connection.get()), atoms_(atoms), window_(connection) {}

    /// Becomes the owner of the clipboard with this text. Returns false if the server refuses.
    bool take_ownership(std::string text, bool is_secret);
    /// Returns true if no other program has copied anything since.
    bool owns_clipboard() const { return XGetSelectionOwner(display_, atoms_.clipboard) == window_.id(); }
    void handle_event(const XEvent& event);

 private:
    struct Delivery {
        Window to;
        Atom property;
        std::shared_ptr<const std::string> text;
        std::size_t sent = 0;
    };

    bool answer(const XSelectionRequestEvent& request, Atom property);
    void send_next_part(const XPropertyEvent& taken);

    ::Display* const display_;
    const XSelectionAtoms& atoms_;
    const XHiddenWindow window_;
    std::shared_ptr<const std::string> text_;
    bool is_secret_ = false;
    std::deque<Delivery> deliveries_;
};

}  // namespace quillomar::platform
