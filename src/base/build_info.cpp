/*
 * Provides the macros VERSION and SOURCE_COMMIT to the program as typed constants.
 */
#include "base/build_info.h"

namespace quillomar::base {

const std::string_view kVersion = VERSION;
const std::string_view kSourceCommit = SOURCE_COMMIT;

}  // namespace quillomar::base
