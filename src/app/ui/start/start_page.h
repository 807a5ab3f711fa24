#pragma once

#include "app/core/app/app.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"

namespace quillomar::app {

/// Shown when the app starts, until the sign-in page or the home page can be opened.
class StartPage : public QWidget {
    Q_OBJECT
 public:
    explicit StartPage(App& app);

 private:
    void refresh();

    App& app_;
    Label* const phase_;
    Label* const details_;
    MacButton* const retry_;
    MacButton* const continue_;
    Label* const version_;
};

}  // namespace quillomar::app
