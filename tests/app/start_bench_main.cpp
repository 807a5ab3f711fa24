/*
 * Prints the median and maximum of two times over several starts of the app on a virtual display.
 * A first run with the watched program finds out where to click and which colour a pixel has once
 * the sign-in page is open. The measured runs use the normal program and look only at the screen,
 * so no questions to the app add to the times. Before each run, the previous window must have
 * disappeared.
 */
#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <thread>

#include "base/strings.h"
#include "base/testing/temporary_folder.h"
#include "platform/testing/virtual_display.h"

// After all other headers, because the macros of X would break them.
#include "simulated_user.h"

#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

/// quillomar-start-bench [TIMES]: measures how long the app takes from the start of its process until it is
/// visible, and until it reacts. Clicks on "Sign in" until the sign-in page is there.
namespace quillomar::e2e {
namespace {

constexpr Duration kTimeout = 10s;
constexpr Duration kClickInterval = 10ms;

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

struct Point {
    int x = 0, y = 0;
};

class Screen {
 public:
    Screen() : display_(XOpenDisplay(nullptr)) {}
    ~Screen() { XCloseDisplay(display_); }

    unsigned long colour(Point at) { return *colours(at, 1, 1).begin(); }
    /// Returns true if something is drawn in the middle, not only an empty window.
    bool shows_something() {
        // On a screen of 1600 by 1000, this strip starts at 796, 300. More than three colours in
        // it count as content.
        constexpr int kWidth = 8, kHeight = 400;
        const Point middle{DisplayWidth(display_, 0) / 2, DisplayHeight(display_, 0) / 2};
        return colours({middle.x - kWidth / 2, middle.y - kHeight / 2}, kWidth, kHeight).size() > 3;
    }
    void click(Point at) {
        // CurrentTime is 0 and means no delay here. SimulatedUser::click_at has delays and a
        // pause, which would distort the measurement.
        XTestFakeMotionEvent(display_, -1, at.x, at.y, CurrentTime);
        XTestFakeButtonEvent(display_, 1, True, CurrentTime);
        XTestFakeButtonEvent(display_, 1, False, CurrentTime);
        XSync(display_, False);
    }

 private:
    // The area must lie within the screen, otherwise XGetImage fails.
    std::set<unsigned long> colours(Point corner, int width, int height) {
        XImage* const image =
            XGetImage(display_, DefaultRootWindow(display_), corner.x, corner.y, static_cast<unsigned>(width),
                      static_cast<unsigned>(height), AllPlanes, ZPixmap);
        std::set<unsigned long> found;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) found.insert(XGetPixel(image, x, y));
        XDestroyImage(image);
        return found;
    }

    ::Display* const display_;
};

/// The position of "Sign in", and a pixel by which the page behind it can be recognized.
struct ClickTarget {
    Point sign_in;
    Point mark;
    unsigned long colour = 0;
};

ClickTarget find_click_target(Screen& screen) {
    SimulatedUser guide(WATCHED_PROGRAM);
    // The position is taken before the click, which opens another page.
    const auto sign_in = guide.see("account-pill");
    const auto card = guide.click("account-pill") ? guide.see("console-card") : std::nullopt;
    if (!sign_in || !card)
        throw std::runtime_error("the sign-in page doesn't open; visible controls: " +
                                 guide.visible_controls());
    // The mark lies 12 pixels inside the card's left edge, at half its height. Before the page
    // opens, this pixel must have another colour, otherwise measure() would end at once.
    ClickTarget target{.sign_in = {sign_in->x + sign_in->width / 2, sign_in->y + sign_in->height / 2},
                       .mark = {card->x + 12, card->y + card->height / 2}};
    guide.wait(1s);  // until the page is painted
    target.colour = screen.colour(target.mark);
    return target;
}

template <typename Happened>
void wait_for(const Happened& happened, const Program& app) {
    const Instant end = base::monotonic_now() + kTimeout;
    while (!happened()) {
        if (base::monotonic_now() > end)
            throw std::runtime_error("timeout; output of the program:\n" + app.transcript());
        // A short pause, because the measured time can be too long by one pause and one check.
        std::this_thread::sleep_for(500us);
    }
}

struct Times {
    double seen, used;
};

Times measure(Screen& screen, const ClickTarget& target) {
    // The clock starts before the process, so that loading the program is included.
    const Instant start = base::monotonic_now();
    const Program app({APP_PROGRAM});
    wait_for([&] { return screen.shows_something(); }, app);
    const double seen = milliseconds(base::monotonic_now() - start);
    Instant next_click = base::monotonic_now();
    wait_for(
        [&] {
            // Looks before it clicks, so that no click follows once the page is there. The check
            // runs about every 500 µs, but a click is sent at most every 10 ms. Clicks are
            // repeated because the app may not react to the first ones yet.
            if (screen.colour(target.mark) == target.colour) return true;
            if (base::monotonic_now() < next_click) return false;
            screen.click(target.sign_in);
            next_click = base::monotonic_now() + kClickInterval;
            return false;
        },
        app);
    return {seen, milliseconds(base::monotonic_now() - start)};
}

void print_times(const char* what, std::vector<double> times) {
    std::ranges::sort(times);
    // For ten times this is index 5, the sixth smallest. The list must not be empty, which run()
    // ensures by refusing 0.
    fmt::print("{:14} {:.0f} ms (median), {:.0f} ms (maximum)\n", what, times[times.size() / 2],
               times.back());
}

int run(int count, char** arguments) {
    // Ten runs without an argument. Text that isn't a number becomes 0 and ends with code 2, like
    // 0 itself.
    const auto times = count > 1 ? base::parse_u64(arguments[1]).value_or(0) : 10;
    if (times == 0) return 2;
    const testing::TemporaryFolder home;
    testing::ScopedEnvironment environment;
    environment.set("HOME", home.path());
    // Otherwise, the search for a message bus would be measured, too.
    environment.set("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    const testing::VirtualDisplay display("1600x1000x24");
    const Program window_manager({"openbox"});
    SimulatedUser::wait_for_window_manager();
    // Connects to the display that DISPLAY names, so the virtual display must exist by now.
    Screen screen;
    const ClickTarget target = find_click_target(screen);
    std::vector<double> seen, used;
    for (std::uint64_t i = 0; i < times; ++i) {
        // A window left from the guide or the previous run would otherwise be taken for the new
        // one, and the time would be far too short.
        wait_for([&] { return !screen.shows_something(); }, window_manager);
        const Times one = measure(screen, target);
        seen.push_back(one.seen);
        used.push_back(one.used);
    }
    print_times("window visible", seen);
    print_times("first reaction", used);
    return 0;
}

}  // namespace
}  // namespace quillomar::e2e

int main(int count, char** arguments) { return quillomar::e2e::run(count, arguments); }
