#include "app/ui/session/remote_session_view.h"

#include "app/ui/controls/layout.h"
#include "app/ui/session/remote_video_view.h"

namespace quillomar::app {

RemoteSessionView::RemoteSessionView(App& app, std::int64_t tab)
    : video_(new RemoteVideoView(app.remote_sessions.of(tab))) {
    setLayout(column({stretched(video_)}));
}

}  // namespace quillomar::app
