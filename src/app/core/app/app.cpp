#include "app/core/app/app.h"

namespace quillomar::app {

App::App(Library& library_) : library(library_), start(library, account, stage) {
    stage.show(Page::Start);
    connect(&account, &AccountSessionManager::signed_out, this, [this] { stage.show(Page::SignIn); });
}

}  // namespace quillomar::app
