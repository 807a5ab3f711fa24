#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class RemoteVideoView;

/// All that a tab shows of its remote desktop: the picture with what lies around and above it.
class RemoteSessionView : public QWidget {
    Q_OBJECT
 public:
    RemoteSessionView(App& app, std::int64_t tab);

 private:
    RemoteVideoView* const video_;
};

}  // namespace quillomar::app
