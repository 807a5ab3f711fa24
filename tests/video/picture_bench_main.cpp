#include <unistd.h>

#include <QApplication>
#include <QEventLoop>
#include <QTimer>
#include <algorithm>
#include <fstream>
#include <list>
#include <thread>

#include "app/core/common/client_library.h"
#include "app/core/testing/fake_library.h"
#include "app/shell/key_store.h"
#include "app/shell/video_textures.h"
#include "app/ui/session/remote_video_view.h"
#include "app/ui/window/main_window.h"
#include "base/heap.h"
#include "remote_computer.h"
#include "scene_player.h"

#include <X11/Xutil.h>  // last, because its macros conflict with names of Qt

/// Measures how long video frames take from the client library to the screen, and the app's processor and
/// memory usage with open sessions. The argument selects a single part: view, scrolling, still, tabs or
/// memory.
namespace quillomar::app {
namespace {

using quillomar::testing::Activity;
using quillomar::testing::VirtualDisplay;
using testing::RemoteComputer;

constexpr std::uint32_t kWidth = RemoteComputer::kWidth, kHeight = RemoteComputer::kHeight;
constexpr QSize kWindows[] = {{kWidth, kHeight}, {1440, 810}, {1000, 700}};
constexpr Duration kWarmUp = 4s, kMeasured = 8s;
constexpr std::size_t kMaxTabs = 8;

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

void run_for(Duration time) {
    QEventLoop loop;
    QTimer::singleShot(std::chrono::duration_cast<std::chrono::milliseconds>(time), &loop, &QEventLoop::quit);
    loop.exec();
}

struct Paints : QObject {
    explicit Paints(QWidget* widget) { widget->installEventFilter(this); }
    int count = 0;
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Paint) ++count;
        return false;
    }
};

// From the texture to the screen, with video frames of the benchmark itself

/// Returns a dark and a bright frame. They are reused alternately, like the buffers of a decoder.
std::array<platform::PixelBuffer, 2> two_images() {
    const auto filled = [](std::uint8_t grey) {
        return platform::PixelBuffer{std::make_shared<const Bytes>(std::size_t{4} * kWidth * kHeight, grey),
                                     kWidth, kHeight};
    };
    return {filled(60), filled(200)};
}

/// Presents frames like the client library does, and measures when another program can see their last pixel
/// on the X server.
std::vector<double> times_to_screen(const RemoteSession& session, const QRect& placed) {
    ::Display* const display = XOpenDisplay(nullptr);
    const auto pictures = two_images();
    std::vector<double> times;
    for (int i = 0; i < 120; ++i) {
        std::this_thread::sleep_for(16ms);
        const Instant start = base::monotonic_now();
        zq_vtex_present(session.texture(), &pictures[i % 2]);
        while (base::monotonic_now() - start < 1s) {
            XImage* const pixel = XGetImage(display, DefaultRootWindow(display), placed.right() - 1,
                                            placed.bottom() - 1, 1, 1, AllPlanes, ZPixmap);
            // This is a threshold, because scaling changes the colour slightly.
            const bool is_bright = (XGetPixel(pixel, 0, 0) & 255) > 128;
            XDestroyImage(pixel);
            if (is_bright == (i % 2 == 1)) break;
        }
        times.push_back(milliseconds(base::monotonic_now() - start));
    }
    XCloseDisplay(display);
    std::ranges::sort(times);
    return times;
}

/// Presents 60 frames per second, without checking whether they are shown.
void present_for(const RemoteSession& session, Duration time) {
    const auto pictures = two_images();
    const Instant start = base::monotonic_now();
    for (int i = 0; i * 1s / 60 < time; ++i) {
        std::this_thread::sleep_until(start + i * Duration(1s) / 60);
        zq_vtex_present(session.texture(), &pictures[i % 2]);
    }
}

void measure_view(QSize size) {
    testing::FakeLibrary library;
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    RemoteSession session(library, navigator, transmit_resolution,
                          {.session = 1, .label = "bench", .target = ""}, nullptr);
    RemoteVideoView view(session);
    view.setWindowFlag(Qt::FramelessWindowHint);
    view.setGeometry(QRect(QPoint(), size));
    view.show();
    library.answer<call::session_receive_video_frame>(
        {.frame = bridge::VideoFrame{
             .width = kWidth, .height = kHeight, .display_path = bridge::DisplayPathDto::Texture}});
    run_for(500ms);
    const QRect placed = view.placed_frame();
    const auto while_the_window_works = [](auto work) {
        QEventLoop loop;
        std::thread library_thread([&] {
            work();
            QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
        loop.exec();
        library_thread.join();
    };

    std::vector<double> times;
    while_the_window_works([&] { times = times_to_screen(session, placed); });
    const Paints paints(&view);
    const Duration before = e2e::processor_time(::getpid());
    while_the_window_works([&] { present_for(session, 5s); });
    const double busy = milliseconds(e2e::processor_time(::getpid()) - before);
    fmt::print(
        "{:4}x{:<4}  on the screen after {:.2f} ms (median), {:.2f} ms (90 %); {:.1f} of 60 frames per "
        "second shown, {:.2f} ms of processor time per frame\n",
        size.width(), size.height(), times[times.size() / 2], times[times.size() * 9 / 10],
        paints.count / 5.0, busy / std::max(paints.count, 1));
}

// Sessions with real hosts, in the app's window

struct OpenApp {
    /// Opens a tab, waits for its first video frame, and returns its id. The tab is active.
    std::int64_t open(const RemoteComputer& computer) {
        const std::int64_t tab = computer.connect(library);
        app.sessions.open_session_tab(
            {.session = tab, .label = "bench", .target = QString::fromStdString(computer.id())});
        app.navigator.show(Page::Sessions);
        if (!testing::wait_until([&] { return app.remote_sessions.of(tab).frame().has_value(); }))
            qFatal("No video frame received");
        return tab;
    }
    void close(std::int64_t tab) { testing::result(app.sessions.close_session_tab(tab)); }

    ClientLibrary library{CLIENT_LIBRARY};
    App app{library};
    MainWindow window{app};
};

/// Measures the processor time of this process, including the client library, in percent of one core.
double percent_of_a_core() {
    const Duration before = e2e::processor_time(::getpid());
    run_for(kMeasured);
    return 100 * milliseconds(e2e::processor_time(::getpid()) - before) / milliseconds(kMeasured);
}

/// Measures how long after a change on the remote screen the app draws it. Only works with frames of the full
/// size.
struct Delays : QObject {
    Delays(QWidget* view, std::int64_t texture) : texture_(texture) { view->installEventFilter(this); }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Paint) return false;
        const auto picture = shell::take_newest(texture_);
        const auto changed = picture.width == kWidth ? e2e::time_shown_in(picture) : std::nullopt;
        if (changed && std::exchange(last_, *changed) != *changed)
            all_.push_back(milliseconds(base::monotonic_now() - *changed));
        return false;
    }
    std::string median() {
        if (all_.empty()) return "";
        std::ranges::sort(all_);
        return fmt::format(", {:.1f} ms after the change", all_[all_.size() / 2]);
    }

 private:
    const std::int64_t texture_;
    Instant last_;
    std::vector<double> all_;
};

void measure_session(OpenApp& open, RemoteComputer& computer, const char* scene) {
    computer.play(scene);
    const std::int64_t tab = open.open(computer);
    for (const QSize size : kWindows) {
        open.window.resize(size);
        run_for(kWarmUp);
        const auto stats = [&] {
            return testing::result(open.library.ask<call::session_stats>(tab)).value();
        };
        const auto before = stats();
        auto* const view = open.window.findChild<QWidget*>("remote-video");
        const Paints paints(view);
        Delays delays(view, open.app.remote_sessions.of(tab).texture());
        const double percent = percent_of_a_core();
        const auto after = stats();
        constexpr double kSeconds = kMeasured / 1s;
        fmt::print(
            "{:4}x{:<4}  {:9}  {:.1f} frames per second received ({}x{}, {}), {:.1f} shown{}; {:.1f} % of a "
            "core\n",
            size.width(), size.height(), scene,
            static_cast<double>(after.frames_decoded - before.frames_decoded) / kSeconds, after.width,
            after.height, after.codec, paints.count / kSeconds, delays.median(), percent);
    }
    open.close(tab);
}

void measure_tabs(OpenApp& open, std::list<RemoteComputer>& computers) {
    std::vector<std::int64_t> tabs;
    for (RemoteComputer& computer : computers) {
        computer.play("still");
        tabs.push_back(open.open(computer));
    }
    open.app.remote_sessions.set_full_view(false);  // shows the tabs
    run_for(kWarmUp);
    fmt::print("{} tabs without changes  {:.1f} % of a core\n", tabs.size(), percent_of_a_core());
    for (const std::int64_t tab : tabs) open.close(tab);
}

double resident_megabytes() {
    std::size_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return static_cast<double>(resident * static_cast<std::size_t>(::getpagesize())) / 1e6;
}

void measure_memory(OpenApp& open, const RemoteComputer& computer) {
    for (int sessions = 1; sessions <= 100; ++sessions) {
        open.close(open.open(computer));
        if (sessions % 20 == 0)
            fmt::print("after {:3} sessions  {:.1f} MB\n", sessions, resident_megabytes());
    }
}

int run(int count, char** arguments) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    base::use_single_malloc_arena();  // as in the app
    const std::string_view part = count > 1 ? arguments[1] : "all";
    if (part == "scene" && count > 2) {
        const bool scrolls = std::string_view(arguments[2]) == "scrolling";
        e2e::play_scene(kWidth, kHeight, scrolls ? Activity::Scrolling : Activity::Typing, scrolls ? 60 : 2);
    }
    const auto is_wanted = [&](std::string_view name) { return part == "all" || part == name; };

    std::list<RemoteComputer> computers(is_wanted("tabs") ? kMaxTabs : 1);
    const quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("HOME", home.path());
    const VirtualDisplay here("1920x1080x24");
    QApplication application(count, arguments);
    if (is_wanted("view"))
        for (const QSize size : kWindows) measure_view(size);

    shell::log_key_protection();  // makes the linker include the app's key store, which the library needs
    OpenApp open;
    open.window.show();
    for (const char* const scene : {"scrolling", "still"})
        if (is_wanted(scene)) measure_session(open, computers.front(), scene);
    if (is_wanted("tabs")) measure_tabs(open, computers);
    if (is_wanted("memory")) measure_memory(open, computers.front());
    return 0;
}

}  // namespace
}  // namespace quillomar::app

int main(int count, char** arguments) { return quillomar::app::run(count, arguments); }
