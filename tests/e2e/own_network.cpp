#include "own_network.h"

#include <fcntl.h>
#include <sched.h>

#include "base/child_process.h"
#include "base/end_process.h"

namespace quillomar::e2e {
namespace {

void ip(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "ip");
    auto program = base::ChildProcess::start(arguments);
    if (!program || program->wait().code() != 0) base::end_process("ip has failed");
}

}  // namespace

OwnNetwork::OwnNetwork(const std::vector<std::string>& addresses)
    : before_(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)) {
    if (::unshare(CLONE_NEWNET) != 0) base::end_process("a network of one's own takes root");
    ip({"link", "set", "lo", "up"});
    for (const std::string& address : addresses) ip({"address", "add", address + "/32", "dev", "lo"});
}

OwnNetwork::~OwnNetwork() {
    if (::setns(before_.get(), CLONE_NEWNET) != 0)
        base::end_process("the thread can't go back to its network");
}

}  // namespace quillomar::e2e
