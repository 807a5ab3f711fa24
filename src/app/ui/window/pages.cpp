#include "app/ui/window/pages.h"

#include "app/ui/start/start_page.h"

namespace quillomar::app {

QWidget* make_page(Page page, App& app) {
    switch (page) {
        case Page::Start: return new StartPage(app);
        default: return new QWidget;
    }
}

}  // namespace quillomar::app
