#include "platform/linux/x_selection.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <array>
#include <span>

#include "platform/clipboard.h"

namespace quillomar::platform {
namespace {

constexpr std::size_t kPiece = 64 * 1024;
/// maximum number of simultaneous deliveries, including those to programs that have crashed
constexpr std::size_t kMaxDeliveries = 64;
constexpr std::size_t kMaxTextSize = 16 * 1024 * 1024;

struct Property {
    Atom type = 0;
    std::string bytes;
};

/// Reads and deletes the property. The deletion notifies the other program that the data was read.
Property take_property(::Display* display, Window window, Atom name) {
    Property property;
    int format = 0;
    unsigned long size = 0, left = 0;
    unsigned char* data = nullptr;
    const int status = XGetWindowProperty(display, window, name, 0, kMaxTextSize / 4, True, AnyPropertyType,
                                          &property.type, &format, &size, &left, &data);
    if (status == Success && format == 8 && left == 0) {
        property.bytes.assign(reinterpret_cast<const char*>(data), size);
    }
    if (data) XFree(data);
    return property;
}

/// Reads the property, which the owner of the clipboard has filled with the names of its formats.
bool lists_format(::Display* display, Window window, Atom name, Atom wanted) {
    constexpr long kMaxFormats = 1024;
    Atom type = 0;
    int format = 0;
    unsigned long size = 0, left = 0;
    unsigned char* data = nullptr;
    const int status = XGetWindowProperty(display, window, name, 0, kMaxFormats, True, XA_ATOM, &type,
                                          &format, &size, &left, &data);
    const auto* const formats = reinterpret_cast<const Atom*>(data);
    const bool listed =
        status == Success && format == 32 && std::find(formats, formats + size, wanted) != formats + size;
    if (data) XFree(data);
    return listed;
}

void put_property(::Display* display, Window window, Atom name, Atom type, std::string_view bytes) {
    XChangeProperty(display, window, name, type, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
}

/// Xlib expects 32-bit values as longs.
void put_numbers(::Display* display, Window window, Atom name, Atom type, std::span<const long> numbers) {
    XChangeProperty(display, window, name, type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(numbers.data()), static_cast<int>(numbers.size()));
}

/// Returns the offset at which the character that contains this byte begins.
std::size_t start_of_character(std::string_view text, std::size_t byte) {
    while (byte > 0 && (text[byte] & 0xC0) == 0x80) --byte;
    return byte;
}

}  // namespace

XSelectionAtoms::XSelectionAtoms(const XConnection& connection) {
    const auto atom = [&](const char* name) { return XInternAtom(connection.get(), name, False); };
    clipboard = atom("CLIPBOARD");
    clipboard_manager = atom("CLIPBOARD_MANAGER");
    targets = atom("TARGETS");
    utf8 = atom("UTF8_STRING");
    incremental = atom("INCR");
    property = atom("QUILLOMAR_TEXT");
    secret = atom(kSecretFormat);
    history_hint = atom("x-kde-passwordManagerHint");
}

XHiddenWindow::XHiddenWindow(const XConnection& connection)
    : display_(connection.get()),
      id_(XCreateSimpleWindow(display_, connection.root(), -1, -1, 1, 1, 0, 0, 0)) {
    XSelectInput(display_, id_, PropertyChangeMask);
}

XTextRequest::XTextRequest(const XConnection& connection, const XSelectionAtoms& atoms)
    : display_(connection.get()), atoms_(atoms), window_(connection) {
    XConvertSelection(display_, atoms_.clipboard, atoms_.targets, atoms_.targets, window_.id(), CurrentTime);
    XConvertSelection(display_, atoms_.clipboard, atoms_.utf8, atoms_.property, window_.id(), CurrentTime);
}

bool XTextRequest::handle_event(const XEvent& event) {
    if (event.xany.window != window_.id()) return false;
    if (event.type == SelectionNotify && event.xselection.target == atoms_.targets) {
        is_secret_ = lists_format(display_, window_.id(), atoms_.targets, atoms_.secret);
    } else if (event.type == SelectionNotify) {
        if (event.xselection.property == None) {
            finish(false);
            return true;
        }
        Property answer = take_property(display_, window_.id(), atoms_.property);
        in_pieces_ = answer.type == atoms_.incremental;
        text_ = in_pieces_ ? "" : std::move(answer.bytes);
        if (!in_pieces_) finish(answer.type == atoms_.utf8);
    } else if (event.type == PropertyNotify && event.xproperty.atom == atoms_.property &&
               event.xproperty.state == PropertyNewValue && in_pieces_) {
        const std::string piece = take_property(display_, window_.id(), atoms_.property).bytes;
        text_->append(piece);
        const bool is_cut = text_->size() > kMaxTextSize;
        if (is_cut) text_->resize(start_of_character(*text_, kMaxTextSize));
        if (piece.empty() || is_cut) finish(true);
    }
    return true;
}

void XTextRequest::finish(bool with_text) {
    if (!with_text) text_.reset();
    in_pieces_ = false;
    finished_ = true;
}

bool XClipboardOwner::take_ownership(std::string text, bool is_secret) {
    text_ = std::make_shared<const std::string>(std::move(text));
    is_secret_ = is_secret;
    XSetSelectionOwner(display_, atoms_.clipboard, window_.id(), CurrentTime);
    return owns_clipboard();
}

void XClipboardOwner::handle_event(const XEvent& event) {
    if (event.type == SelectionRequest && event.xselectionrequest.owner == window_.id()) {
        const XSelectionRequestEvent& request = event.xselectionrequest;
        // Very old programs don't specify a property.
        const Atom property = request.property != None ? request.property : request.target;
        XEvent reply{};
        reply.xselection = {.type = SelectionNotify,
                            .serial = 0,
                            .send_event = True,
                            .display = display_,
                            .requestor = request.requestor,
                            .selection = request.selection,
                            .target = request.target,
                            .property = answer(request, property) ? property : None,
                            .time = request.time};
        XSendEvent(display_, request.requestor, False, NoEventMask, &reply);
    } else if (event.type == PropertyNotify && event.xproperty.state == PropertyDelete) {
        send_next_part(event.xproperty);
    }
}

bool XClipboardOwner::answer(const XSelectionRequestEvent& request, Atom property) {
    const Window to = request.requestor;
    if (!text_) return false;
    if (request.target == atoms_.targets) {
        const std::array targets{static_cast<long>(atoms_.targets), static_cast<long>(atoms_.utf8),
                                 static_cast<long>(atoms_.secret), static_cast<long>(atoms_.history_hint)};
        put_numbers(display_, to, property, XA_ATOM, std::span(targets).first(is_secret_ ? 4 : 2));
        return true;
    }
    if (is_secret_ && (request.target == atoms_.secret || request.target == atoms_.history_hint)) {
        put_property(display_, to, property, request.target, "secret");
        return true;
    }
    if (request.target != atoms_.utf8) return false;
    if (text_->size() <= kPiece) {
        put_property(display_, to, property, atoms_.utf8, *text_);
        return true;
    }
    if (deliveries_.size() == kMaxDeliveries) deliveries_.pop_front();
    deliveries_.push_back({.to = to, .property = property, .text = text_});
    XSelectInput(display_, to, PropertyChangeMask);
    put_numbers(display_, to, property, atoms_.incremental, std::array{static_cast<long>(text_->size())});
    return true;
}

/// Sends the next piece after the other program has read the previous one. An empty piece marks the end.
void XClipboardOwner::send_next_part(const XPropertyEvent& taken) {
    const auto delivery = std::ranges::find_if(deliveries_, [&](const Delivery& candidate) {
        return candidate.to == taken.window && candidate.property == taken.atom;
    });
    if (delivery == deliveries_.end()) return;
    const std::string_view piece = std::string_view(*delivery->text).substr(delivery->sent, kPiece);
    delivery->sent += piece.size();
    put_property(display_, delivery->to, delivery->property, atoms_.utf8, piece);
    if (piece.empty()) deliveries_.erase(delivery);
}

}  // namespace quillomar::platform
