#include "host/session/controller_worker.h"

#include "base/end_process.h"
#include "host/session/session_handshake.h"

namespace quillomar::host {

SessionOutcome controller_worker(HostListener& listener, const SessionStartContext& context) {
    TRY(const std::shared_ptr<PlatformBackend> backend, context.create_backend());
    TRY(const AdmittedSession session, admit_controller(listener, context));
    return fail(std::string("not served yet"));
}

ControllerWorker ControllerWorker::spawn(HostListener listener, SessionStartContext context) {
    std::packaged_task<SessionOutcome()> session(
        [listener = std::move(listener), context = std::move(context)]() mutable {
            return controller_worker(listener, context);
        });
    auto outcome = session.get_future();
    auto thread = base::Thread::start("controller", std::move(session));
    if (!thread) base::end_process("failed to spawn thread");
    return {*std::move(thread), std::move(outcome)};
}

}  // namespace quillomar::host
