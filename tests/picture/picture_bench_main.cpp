#include <fmt/format.h>
#include <unistd.h>

#include <QApplication>
#include <QEventLoop>
#include <QTimer>
#include <algorithm>
#include <thread>

#include "app/core/common/client_library.h"
#include "app/core/common/coroutine.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "app/shell/key_store.h"
#include "app/shell/video_textures.h"
#include "app/ui/session/remote_video_view.h"
#include "base/hex.h"
#include "base/testing/temporary_folder.h"
#include "crypto/suite.h"
#include "platform/testing/virtual_display.h"
#include "program.h"
#include "scene_player.h"

#include <X11/Xutil.h>  // the last one, since its macros have names of Qt's

/// Measures the last part of a picture's way, from the client library to the screen, and what an open session
/// costs the app.
namespace quillomar::app {
namespace {

using e2e::Program;
using quillomar::testing::Activity;
using quillomar::testing::ScopedEnvironment;
using quillomar::testing::TemporaryFolder;
using quillomar::testing::VirtualDisplay;

constexpr std::uint32_t kWidth = 1920, kHeight = 1080;
constexpr QSize kWindows[] = {{kWidth, kHeight}, {1440, 810}, {1000, 700}};
constexpr Duration kWarmUp = 4s, kMeasured = 8s;

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

void run_for(Duration time) {
    QEventLoop loop;
    QTimer::singleShot(std::chrono::duration_cast<std::chrono::milliseconds>(time), &loop, &QEventLoop::quit);
    loop.exec();
}

std::unique_ptr<RemoteVideoView> shown_at(QSize size, RemoteSession& session) {
    auto view = std::make_unique<RemoteVideoView>(session);
    view->setWindowFlag(Qt::FramelessWindowHint);
    view->setGeometry(QRect(QPoint(), size));
    view->show();
    return view;
}

struct Paints : QObject {
    int count = 0;
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Paint) ++count;
        return false;
    }
};

/// Shows pictures as the library does it, and waits until the X server shows their last pixel, as another
/// program sees it.
std::vector<double> times_to_screen(const RemoteSession& session, const QRect& placed) {
    ::Display* const display = XOpenDisplay(nullptr);
    std::vector<double> times;
    for (int i = 0; i < 120; ++i) {
        const auto grey = static_cast<std::uint8_t>(i % 2 ? 200 : 60);
        const platform::PixelBuffer picture{
            std::make_shared<const Bytes>(std::size_t{4} * kWidth * kHeight, grey), kWidth, kHeight};
        std::this_thread::sleep_for(16ms);
        const Instant start = base::monotonic_now();
        zq_vtex_present(session.texture(), &picture);
        while (base::monotonic_now() - start < 1s) {
            XImage* const pixel = XGetImage(display, DefaultRootWindow(display), placed.right() - 1,
                                            placed.bottom() - 1, 1, 1, AllPlanes, ZPixmap);
            const bool is_bright = (XGetPixel(pixel, 0, 0) & 255) > 128;  // scaling isn't exact
            XDestroyImage(pixel);
            if (is_bright == (grey > 128)) break;
        }
        times.push_back(milliseconds(base::monotonic_now() - start));
    }
    XCloseDisplay(display);
    std::ranges::sort(times);
    return times;
}

/// 60 pictures a second, whatever becomes of them.
void present_for(const RemoteSession& session, Duration time) {
    const platform::PixelBuffer pictures[] = {
        {std::make_shared<const Bytes>(std::size_t{4} * kWidth * kHeight, 60), kWidth, kHeight},
        {std::make_shared<const Bytes>(std::size_t{4} * kWidth * kHeight, 200), kWidth, kHeight}};
    const Instant start = base::monotonic_now();
    for (int i = 0; i * 1s / 60 < time; ++i) {
        std::this_thread::sleep_until(start + i * Duration(1s) / 60);
        zq_vtex_present(session.texture(), &pictures[i % 2]);
    }
}

void measure_view(QSize size) {
    testing::FakeLibrary library;
    Stage stage;
    TransmitResolutionStore transmit_resolution;
    RemoteSession session(library, stage, transmit_resolution, {.session = 1, .label = "bench", .target = ""},
                          nullptr);
    const auto view = shown_at(size, session);
    library.answer<call::session_receive_video_frame>(
        {.frame = bridge::VideoFrame{
             .width = kWidth, .height = kHeight, .display_path = bridge::DisplayPathDto::Texture}});
    run_for(500ms);
    const QRect placed = view->placed_frame().toRect();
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
    Paints paints;
    view->installEventFilter(&paints);
    const Duration before = e2e::processor_time(::getpid());
    while_the_window_works([&] { present_for(session, 5s); });
    const double busy = milliseconds(e2e::processor_time(::getpid()) - before);
    fmt::print(
        "{:4}x{:<4}  on the screen after {:.2f} ms (median), {:.2f} ms (9 of 10); of 60 a second {:.1f} "
        "were shown, for {:.2f} ms of processor time each\n",
        size.width(), size.height(), times[times.size() / 2], times[times.size() * 9 / 10],
        paints.count / 5.0, busy / std::max(paints.count, 1));
}

/// What is shown each second, and the processor time of this process with the client library in it.
void measure_session(Library& library, RemoteSession& session, QSize size, const char* scene) {
    Paints paints;
    const auto view = shown_at(size, session);
    view->installEventFilter(&paints);
    run_for(kWarmUp);
    const auto received = [&] {
        const auto stats = testing::result(library.ask<call::session_stats>(session.session()));
        return stats ? stats->frames_received : 0;
    };
    const std::int64_t received_before = received();
    paints.count = 0;
    const Duration before = e2e::processor_time(::getpid());
    run_for(kMeasured);
    const double share = milliseconds(e2e::processor_time(::getpid()) - before) / milliseconds(kMeasured);
    const double seconds = milliseconds(kMeasured) / 1000;
    fmt::print("{:4}x{:<4}  {:9}  {:.1f} pictures a second came, {:.1f} were shown; {:.1f} % of a core\n",
               size.width(), size.height(), scene,
               static_cast<double>(received() - received_before) / seconds, paints.count / seconds,
               100 * share);
}

std::int64_t connect(Library& library, const std::string& address, const std::string& host_id,
                     const crypto::Secret32& secret) {
    bridge::ConnectParams params;
    params.host_id = host_id;
    params.identity = {.secret_key = crypto::SecretBuffer(32, 1),
                       .public_key = to_bytes(crypto::default_suite().ed25519_public_from_secret(secret)),
                       .device_id = "",
                       .key_path = ""};
    params.direct_addr = address;
    const auto keys = library.ask<call::trust_controller_key_session>();
    const auto answer = testing::result(library.ask<call::connect_v2>(params, keys.value()));
    if (!answer.session) qFatal("%s", answer.error->message.c_str());
    return answer.session->id;
}

int run(int count, char** arguments) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    if (count > 1) {
        const bool scrolls = std::string_view(arguments[1]) == "scrolling";
        e2e::play_scene(kWidth, kHeight, scrolls ? Activity::Scrolling : Activity::Still, 60);
    }
    const TemporaryFolder home;
    ScopedEnvironment environment;
    const crypto::Secret32 secret(std::span<const std::uint8_t, 32>(Bytes(32, 1)));
    environment.set("HOME", home.path());
    environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
    environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX",
                    base::to_hex(crypto::default_suite().ed25519_public_from_secret(secret)));

    const VirtualDisplay remote(fmt::format("{}x{}x24", kWidth, kHeight));
    const std::string remote_name = ::getenv("DISPLAY");
    Program host({HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
    const std::string line = host.line_with("listening=").value_or("");

    const VirtualDisplay here("1920x1080x24");
    const std::string here_name = ::getenv("DISPLAY");
    QApplication application(count, arguments);
    for (const QSize size : kWindows) measure_view(size);

    shell::tell_how_keys_are_held();  // the library looks for the app's key store
    ClientLibrary library(CLIENT_LIBRARY);
    Stage stage;
    TransmitResolutionStore transmit_resolution;
    const std::int64_t number =
        connect(library, e2e::word_after("listening=", line), e2e::word_after("host_id=", line), secret);
    RemoteSession session(library, stage, transmit_resolution,
                          {.session = number, .label = "bench", .target = ""},
                          [] { return QtFuture::makeReadyFuture(false); });
    for (const char* const scene : {"scrolling", "still"}) {
        environment.set("DISPLAY", remote_name);
        const Program player({"/proc/self/exe", scene});
        environment.set("DISPLAY", here_name);
        for (const QSize size : kWindows) measure_session(library, session, size, scene);
    }
    session.end();
    testing::result(library.ask<call::session_disconnect>(number));
    return 0;
}

}  // namespace
}  // namespace quillomar::app

int main(int count, char** arguments) { return quillomar::app::run(count, arguments); }
