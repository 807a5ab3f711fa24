#include "host/build_info.h"

namespace quillomar::host {

const std::string_view kSourceCommit = SOURCE_COMMIT;

}  // namespace quillomar::host
