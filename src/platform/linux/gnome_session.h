#pragma once

#include <bitset>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/linux/bus.h"
#include "platform/linux/gnome_displays.h"
#include "platform/linux/gnome_stream.h"

namespace quillomar::platform {

/// Returns false if GNOME isn't running.
bool turn_on_gnome_displays();

/// Shows the desktop again if GNOME has blanked the screen of an idle computer. GNOME allows no session then,
/// even if the screen isn't locked. Does nothing if the screen could be locked.
void end_blank_gnome_screen();

/// A session in which GNOME lets this process capture a display and control the desktop. GNOME shows an icon
/// in its top bar as long as the session exists. Thread-safe.
class GnomeSession {
 public:
    /// Returns true if GNOME is running.
    static bool available();
    /// Returns PermissionDenied while the screen is locked. Blocks until GNOME answers.
    static std::expected<std::shared_ptr<GnomeSession>, CaptureError> start(std::uint32_t display,
                                                                            std::uint32_t frame_rate);
    /// Blocks until GNOME has processed all input.
    ~GnomeSession();
    GnomeSession(const GnomeSession&) = delete;
    GnomeSession& operator=(const GnomeSession&) = delete;

    std::uint32_t display() const { return display_.display.number; }
    /// Returns the stream with the pictures of the display. It stays connected until the session has ended:
    /// GNOME crashes if the displays change while no program receives a recording.
    GnomeStream& stream() { return *stream_; }

    /// Returns std::nullopt as long as the session can be used, and then the reason why it has ended:
    /// StoppedByUser if the user has clicked the icon, PermissionDenied if the screen was locked, or
    /// DeviceUnavailable if the display has changed or the user has logged out. After a change, blocks until
    /// GNOME answers.
    std::optional<CaptureError> end();

    // The functions below don't wait for GNOME, which can be busy.

    bool accepts_input() {
        std::lock_guard lock(bus_lock_);
        return is_open();
    }
    /// Calls a method that simulates input. Returns false if the session is closed.
    template <typename... Arguments>
    bool notify(const char* method, const char* types, Arguments... arguments) {
        std::lock_guard lock(bus_lock_);
        return is_open() && bus_.post(remote_desktop(), method, types, arguments...);
    }

    /// Moves the pointer. Display::x explains the position, which can be on another display.
    bool move_pointer(std::int32_t x, std::int32_t y);
    /// Presses or releases a key. `key` is its code in linux/input-event-codes.h. Does nothing if the key is
    /// already pressed or released.
    bool press(std::uint16_t key, bool down);
    bool is_pressed(std::uint16_t key);
    /// Returns true if Caps Lock or Num Lock is active.
    bool is_locked(std::uint16_t key);

 private:
    /// The state of Caps Lock or Num Lock. GNOME reports a change only after a delay.
    class Lock {
     public:
        void read_report(sd_bus_message* report) { sd_bus_message_read(report, "v", "b", &reported_); }
        /// Call this when the key is pressed.
        void toggle();
        bool active() const { return base::monotonic_now() < toggled_until_ ? toggled_ : reported_ != 0; }

     private:
        int reported_ = 0;
        bool toggled_ = false;     ///< state after the last call of toggle()
        Instant toggled_until_{};  ///< until then, reports can be older than this state
    };

    GnomeSession(Bus bus, GnomeDisplay display) : display_(std::move(display)), bus_(std::move(bus)) {}
    BusObject remote_desktop() const {
        return {"org.gnome.Mutter.RemoteDesktop", path_.c_str(), "org.gnome.Mutter.RemoteDesktop.Session"};
    }
    template <typename... Arguments>
    std::expected<BusMessage, CaptureError> call(const BusObject& object, const char* method,
                                                 const char* types, Arguments... arguments);
    void wait_until(std::unique_lock<std::mutex>& lock, const std::function<bool()>& done);
    std::expected<std::string, CaptureError> create_session();
    Outcome<CaptureError> open(std::uint32_t frame_rate);
    void read_properties(sd_bus_message* message);
    CaptureError reason_for_closing();
    bool is_open();  ///< call with bus_lock_ held

    const GnomeDisplay display_;
    std::string path_;            ///< of the D-Bus object
    std::string recording_path_;  ///< of the D-Bus object
    std::string id_;
    std::unique_ptr<GnomeStream> stream_;

    std::mutex end_lock_;  ///< held while the reason for the end is determined
    std::mutex bus_lock_;  ///< guards the fields below
    Bus bus_;
    std::uint32_t pipewire_node_ = 0;  ///< provides the pictures
    std::bitset<256> pressed_keys_;
    Lock caps_lock_;
    Lock num_lock_;
    bool displays_changed_ = true;  ///< `display_` may be out of date
    bool closed_ = false;
    std::optional<CaptureError> end_;
};

}  // namespace quillomar::platform
