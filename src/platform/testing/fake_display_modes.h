#pragma once

#include <algorithm>
#include <map>

#include "base/guarded.h"
#include "platform/display_modes.h"

namespace quillomar::testing {

/// Simulated displays. Each starts with its first mode. Thread-safe.
class FakeDisplayModes : public platform::DisplayModes {
 public:
    struct Display {
        std::vector<platform::DisplayMode> modes;
        std::size_t current = 0;
        bool stuck = false;  ///< true if mode changes fail
    };
    using Displays = std::map<std::uint32_t, Display>;
    base::Guarded<Displays> displays;

    std::optional<platform::DisplayMode> current(std::uint32_t display) override {
        const Displays now = displays.get();
        const auto found = now.find(display);
        if (found == now.end()) return std::nullopt;
        return found->second.modes.at(found->second.current);
    }
    std::vector<platform::DisplayMode> available(std::uint32_t display) override {
        return displays.get()[display].modes;
    }
    bool set(std::uint32_t display, const platform::DisplayMode& mode) override {
        return displays.change([&](Displays& now) {
            const auto found = now.find(display);
            if (found == now.end() || found->second.stuck) return false;
            const auto requested = std::ranges::find(found->second.modes, mode);
            if (requested == found->second.modes.end()) return false;
            found->second.current = static_cast<std::size_t>(requested - found->second.modes.begin());
            return true;
        });
    }
};

}  // namespace quillomar::testing
