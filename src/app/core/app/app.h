#pragma once

#include "app/core/account/account_questions.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/registration.h"
#include "app/core/app/start.h"
#include "app/core/common/stage.h"

namespace quillomar::app {

/// All that the app knows and does, in parts that live as long as it does. What follows in one part from a
/// change in another stands in the constructor.
class App : public QObject {
 public:
    explicit App(Library& library_);

    Library& library;
    Stage stage;
    AccountSessionManager account{library};
    AccountQuestions account_questions{account, stage};
    Registration registration{library, account};
    ControllerCapabilityStore controller_capability{library};
    Start start;
};

}  // namespace quillomar::app
