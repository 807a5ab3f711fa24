#include "platform/linux/x_capture.h"

#include "base/result.h"
#include "platform/linux/x_film.h"

namespace quillomar::platform {

std::expected<std::unique_ptr<ScreenCapture>, CaptureError> XCapture::start(
    std::uint32_t display, const Screens::Settings& settings, std::shared_ptr<FrameQueue> frames) {
    TRY(auto film, XFilm::of(display, settings.include_cursor));
    std::unique_ptr<XCapture> capture(new XCapture(settings.frame_rate));
    auto body = [capture = capture.get(), film = std::move(film),
                 frames = std::move(frames)](const std::stop_token& stop) {
        if (auto end = capture->run(*film, *frames, stop); !end) {
            frames->try_send(fail(std::move(end).error()));
        }
        frames->close();
    };
    auto thread = base::Thread::start("screen-capture", std::move(body));
    if (!thread) return fail(capture_error::OsError{-1, "capture thread: " + thread.error().message()});
    capture->thread_ = *std::move(thread);
    return capture;
}

Outcome<CaptureError> XCapture::run(XFilm& film, FrameQueue& frames, const std::stop_token& stop) {
    Instant next = base::monotonic_now();
    while (!stop.stop_requested()) {
        TRY_DO(film.follow());
        const bool due = film.may_have_changed();
        if (const Instant now = base::monotonic_now(); due && now >= next) {
            next = now + interval_.load();
            if (auto frame = film.shoot(); frame && frames.try_send(*std::move(frame)) == base::Sent::Ok) {
                film.shown();
            }
            continue;  // the server may have told news along with the picture
        }
        (void)base::wait_for_input({film.descriptor()}, due ? std::optional(next) : std::nullopt, stop);
    }
    return {};
}

}  // namespace quillomar::platform
