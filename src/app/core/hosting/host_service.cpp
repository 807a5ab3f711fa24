#include "app/core/hosting/host_service.h"

#include <unistd.h>

#include "app/core/hosting/host_helper.h"
#include "platform/launchctl.h"

namespace quillomar::app {

QString host_service_name() { return QString("gui/%1/com.quillomar.host").arg(::getuid()); }

void start_allowed_host() {
    run_host_helper(QString::fromStdString(platform::launchctl_program()), {"kickstart", host_service_name()},
                    {});
}

}  // namespace quillomar::app
