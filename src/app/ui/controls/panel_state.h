#pragma once

#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// What stands where a list would be: an icon, a title, and perhaps a message and a widget such as a button.
class PanelStateView : public QWidget {
    Q_OBJECT
 public:
    PanelStateView(const char* icon, Words title, Words message = {}, QWidget* element = nullptr);
};

/// The same while the list loads.
class PanelLoadingView : public QWidget {
    Q_OBJECT
 public:
    explicit PanelLoadingView(Words text);
};

}  // namespace quillomar::app
