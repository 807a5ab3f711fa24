#pragma once

#include <bitset>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/linux/bus.h"
#include "platform/screens.h"

namespace quillomar::platform {

struct GnomeDisplay {
    Display display;
    std::string connector;

    /// Returns the number of pixels per point.
    double scale() const { return static_cast<double>(display.pixel_width) / display.width; }
    bool operator==(const GnomeDisplay&) const = default;
};

/// Returns all displays, starting with the primary one.
std::expected<std::vector<GnomeDisplay>, CaptureError> gnome_displays(Bus& bus);

/// Returns false if GNOME isn't running.
bool turn_on_gnome_displays();

/// Shows the desktop again if GNOME has blanked the screen of an idle computer. GNOME allows no session then,
/// even if the screen isn't locked. Does nothing if the screen could be locked.
void end_blank_gnome_screen();

/// A session in which GNOME lets this process capture and control the desktop. GNOME shows an icon in its top
/// bar as long as the session exists. Thread-safe.
class GnomeSession {
 public:
    /// Returns true if GNOME is running.
    static bool available();
    /// Returns PermissionDenied while the screen is locked.
    static std::expected<std::shared_ptr<GnomeSession>, CaptureError> start();
    /// Blocks until GNOME has processed all input.
    ~GnomeSession();
    GnomeSession(const GnomeSession&) = delete;
    GnomeSession& operator=(const GnomeSession&) = delete;

    /// Returns all displays, starting with the primary one. Only waits for GNOME if they may have changed
    /// since the last call.
    std::expected<std::vector<GnomeDisplay>, CaptureError> displays();

    struct Recording {
        GnomeDisplay display;
        std::string path;                 ///< of the D-Bus object
        std::uint32_t pipewire_node = 0;  ///< provides the frames
    };
    /// Records a display until the session is closed. Only one stream can use the recording at a time. When
    /// the caller has released it, later calls return it again, because GNOME can't end a single recording.
    std::expected<std::shared_ptr<const Recording>, CaptureError> record(std::uint32_t display);

    /// Returns std::nullopt as long as the session can be used, and then the reason why it has ended:
    /// StoppedByUser if the user has clicked the icon, PermissionDenied if the screen was locked, or
    /// DeviceUnavailable if a recorded display has changed or the user has logged out.
    std::optional<CaptureError> end();

    /// Calls a method that simulates input. Doesn't wait for GNOME, which can be busy with drawing. Returns
    /// false if the session is closed.
    template <typename... Arguments>
    bool notify(const char* method, const char* types, Arguments... arguments) {
        if (end()) return false;
        std::lock_guard lock(bus_lock_);
        return bus_.post(remote_desktop(), method, types, arguments...);
    }

    /// Moves the pointer. Display::x explains the position. Returns false if no display is being recorded.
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

    explicit GnomeSession(Bus bus) : bus_(std::move(bus)) {}
    BusObject remote_desktop() const {
        return {"org.gnome.Mutter.RemoteDesktop", path_.c_str(), "org.gnome.Mutter.RemoteDesktop.Session"};
    }
    Outcome<CaptureError> open();
    void read_properties(sd_bus_message* message);
    CaptureError reason_for_closing();
    bool displays_are_unchanged();

    std::mutex bus_lock_;  ///< guards the fields below
    Bus bus_;
    std::string path_;
    std::string screen_cast_path_;
    std::string id_;
    std::vector<std::shared_ptr<const Recording>> recordings_;
    std::map<std::string, std::uint32_t> pipewire_nodes_;  ///< by the path of the recording
    std::optional<std::vector<GnomeDisplay>> displays_;    ///< std::nullopt if they may have changed
    std::bitset<256> pressed_keys_;
    Lock caps_lock_;
    Lock num_lock_;
    bool displays_changed_ = false;
    bool closed_ = false;
    std::optional<CaptureError> end_;
};

}  // namespace quillomar::platform
