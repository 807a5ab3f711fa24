#include "pop/peer_log.h"

namespace quillomar::pop {

base::PeerLog granted_log("relay", 1000);
base::PeerLog refused_log("relay", 200);

}  // namespace quillomar::pop
