#include "app/core/hosting/host_service.h"

#include <unistd.h>

#include "app/core/hosting/host_helper.h"
#include "base/environment.h"
#include "platform/launchctl.h"

namespace quillomar::app {

QString host_service_name() { return QString("gui/%1/com.quillomar.host").arg(::getuid()); }

std::filesystem::path host_service_file() {
    const std::filesystem::path home = base::state_folder().value_or("./.quillomar").parent_path();
    return home / "Library/LaunchAgents/com.quillomar.host.plist";
}

void start_allowed_host() {
    run_host_helper(QString::fromStdString(platform::launchctl_program()), {"kickstart", host_service_name()},
                    {});
}

}  // namespace quillomar::app
