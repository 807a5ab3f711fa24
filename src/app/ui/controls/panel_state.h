#pragma once

#include <QWidget>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// Shown instead of an empty list: an icon, a title and, optionally, a message and a widget such as a button.
class PanelStateView : public QWidget {
    Q_OBJECT
 public:
    PanelStateView(const char* icon, LocalizedText title, LocalizedText message = {},
                   QWidget* element = nullptr);
};

/// Shown instead of a list while it is being loaded.
class PanelLoadingView : public QWidget {
    Q_OBJECT
 public:
    explicit PanelLoadingView(LocalizedText text);
};

}  // namespace quillomar::app
