#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/popover_menu.h"

namespace quillomar::app {

/// The section of the settings in which users choose their preferred video codec.
class VideoCodecPage : public QWidget {
    Q_OBJECT
 public:
    explicit VideoCodecPage(App& app);

 private:
    void refresh();

    App& app_;
    Label* const subtitle_;
    PopoverMenuButton* const codec_;
};

}  // namespace quillomar::app
