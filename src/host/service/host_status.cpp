#include "host/service/host_status.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/stored_file.h"

namespace quillomar::host {

std::optional<std::filesystem::path> host_status_path() {
    const auto folder = base::state_folder();
    return folder ? std::optional(*folder / "host_status.json") : std::nullopt;
}

void HostStatusFile::write(HostStatus status) {
    if (!path_) return;
    writer_.write([this, status = std::move(status)] {
        const auto written =
            base::store_file_without_sync(*path_, bytes_of(base::write_json(status, 2)), 0666);
        if (written || warned_) return;
        fmt::print(stderr, "[daemon][warn] host_status.json write failed (best-effort, 只报一次): {}\n",
                   written.error().message());
        warned_ = true;
    });
}

}  // namespace quillomar::host
