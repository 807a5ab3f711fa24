#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class DiagnosticsOverlay;
class FilePanel;
class MacButton;
class RemoteVideoView;
class RemoteViewControls;
class SessionSwitcher;
class SessionToolbar;
class StreamSettingsPanel;

/// The content of a session's tab: the remote video, and everything around and above it.
class RemoteSessionView : public QWidget {
    Q_OBJECT
 public:
    RemoteSessionView(App& app, std::int64_t tab);

 Q_SIGNALS:
    void close_pressed();

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

 private:
    /// The panel that is open. Only one can be open at a time.
    enum class Panel { None, StreamSettings, Files };
    void toggle(Panel panel);
    void show_files(bool shown);
    void refresh();
    void place_connect_again();

    App& app_;
    const std::int64_t tab_;
    RemoteSession& session_;
    RemoteVideoView* const video_;
    SessionToolbar* const toolbar_;
    SessionSwitcher* const switcher_;
    MacButton* connect_again_;
    StreamSettingsPanel* settings_;
    RemoteViewControls* controls_;
    DiagnosticsOverlay* diagnostics_;
    FilePanel* files_ = nullptr;  // nullptr while the panel is closed
    Panel panel_ = Panel::None;
    bool diagnostics_shown_ = false;
};

}  // namespace quillomar::app
