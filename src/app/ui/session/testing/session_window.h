#pragma once

#include <QPainter>
#include <QTest>

#include "app/shell/video_textures.h"
#include "app/ui/testing/test_window.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app::testing {

/// The app with remote desktops. The test opens them and provides their video frames.
class SessionWindow : public TestWindow {
 public:
    using TestWindow::TestWindow;

    void open(std::int64_t session, const QString& label, const QString& platform = "unknown") {
        open_full_screen(session, label, platform);
        app.remote_sessions.set_full_view(false);
        process_pending_events();
    }
    void open_full_screen(std::int64_t session, const QString& label, const QString& platform) {
        app.sessions.open_session_tab(
            {.session = session, .label = label, .target = label, .platform = platform});
        app.navigator.show(Page::Sessions);
        process_pending_events();
    }
    /// Does the same as the client library: delivers the video frame first, and then its description.
    void receive(std::int64_t tab, QSize size = {1440, 900}) {
        present(tab, size);
        show(tab, {.frame = bridge::VideoFrame{.width = size.width(),
                                               .height = size.height(),
                                               .display_path = bridge::DisplayPathDto::Texture}});
    }
    void present(std::int64_t tab, QSize size) {
        const platform::PixelBuffer picture = desktop(size);
        zq_vtex_present(app.remote_sessions.of(tab).texture(), &picture);
    }
    /// Returns `updates` from the next poll of this session, and waits until the session has changed.
    void show(std::int64_t tab, const bridge::VideoFrameResult& updates) {
        RemoteSession& session = app.remote_sessions.of(tab);
        bool changed = false;
        const auto received = QObject::connect(&session, &RemoteSession::changed, [&] { changed = true; });
        updates_[session.session()] = updates;
        wait_until([&] {
            answer_polls();
            return changed;
        });
        QObject::disconnect(received);
        process_pending_events();
    }
    /// Moves the pointer to the widget.
    void hover(const char* name) {
        QTest::mouseMove(find(name));
        process_pending_events();
    }
    void open_toolbar() { hover(shows("toolbar-show") ? "toolbar-show" : "toolbar-sound"); }

 private:
    void answer_polls() {
        const auto polls = library.calls<call::session_receive_video_frame>();
        for (; answered_ < polls.size(); ++answered_) {
            const std::int64_t session = std::get<0>(polls[answered_]);
            library.answer<call::session_receive_video_frame>(std::exchange(updates_[session], {}));
        }
    }

    /// Returns a picture that looks like a desktop with a window.
    static platform::PixelBuffer desktop(QSize size) {
        QImage image(size, QImage::Format_RGB32);
        QPainter painter(&image);
        QLinearGradient sky(0, 0, size.width(), size.height());
        sky.setColorAt(0, QColor(0x1B, 0x2A, 0x4A));
        sky.setColorAt(0.6, QColor(0x5B, 0x84, 0xA8));
        sky.setColorAt(1, QColor(0xE2, 0x9A, 0x5F));
        painter.fillRect(image.rect(), sky);
        const QRectF page(size.width() * 0.2, size.height() * 0.2, size.width() * 0.5, size.height() * 0.6);
        draw_shadow(painter, page, kDialogRadius, kDialogShadow);
        draw_box(painter, page, kDialogRadius, QColor(0xF7, 0xF7, 0xF9));
        draw_text(painter, page.adjusted(0, 0, 0, 40 - page.height()), "notes.txt", kStrong, Qt::black,
                  Qt::AlignHCenter);
        painter.end();
        const auto* const pixels = image.constBits();
        return {std::make_shared<const Bytes>(pixels, pixels + image.sizeInBytes()),
                static_cast<std::uint32_t>(size.width()), static_cast<std::uint32_t>(size.height())};
    }

    std::map<std::int64_t, bridge::VideoFrameResult> updates_;
    std::size_t answered_ = 0;
};

}  // namespace quillomar::app::testing
