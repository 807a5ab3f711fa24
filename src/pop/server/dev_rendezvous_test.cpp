/*
 * Tests the parsing of arguments and the answers without opening a socket.
 */
#include "pop/server/dev_rendezvous.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

// Returns an empty string if parsing succeeds, so a comparison with an expected message fails in
// that case too.
std::string error(std::vector<std::string> arguments) {
    const auto rendezvous = DevRendezvous::parse(arguments);
    return rendezvous ? "" : rendezvous.error();
}

TEST(DevRendezvous, AnswersForTheListedHosts) {
    // The argument without dashes is the bind address, --new is skipped as unknown, and the second
    // mapping of a replaces the first, hence port 3 below.
    const std::vector<std::string> arguments = {"127.0.0.1:1", "--host", "a=10.0.0.1:2", "--new",
                                                "--region",    "HERE",   "--host",       "a=10.0.0.1:3"};
    const auto rendezvous = DevRendezvous::parse(arguments).value();
    EXPECT_EQ(rendezvous.answer(bytes_of("ZQ-RV1 REQUEST host_id=a\n")),
              "ZQ-RV1 RELAY addr=10.0.0.1:3 region=HERE\n");
    // This request has no newline at the end and is still parsed, otherwise the reason would be
    // bad_request.
    EXPECT_EQ(rendezvous.answer(bytes_of("ZQ-RV1 REQUEST host_id=b")), "ZQ-RV1 ERROR reason=unknown_host\n");
    EXPECT_EQ(rendezvous.answer(bytes_of("hello")), "ZQ-RV1 ERROR reason=bad_request\n");
}

TEST(DevRendezvous, ReportsInvalidArguments) {
    EXPECT_EQ(error({}), "rendezvous requires at least one --host HOST_ID=ADDR mapping");
    EXPECT_EQ(error({"--host"}), "rendezvous requires at least one --host HOST_ID=ADDR mapping");
    EXPECT_EQ(error({"--host", "a"}), "bad --host mapping a; expected HOST_ID=ADDR");
    EXPECT_EQ(error({"--host", "a=b"}), "bad --host addr for a: invalid socket address syntax");
    // The bind address is checked before the mappings, so the valid mapping doesn't matter.
    EXPECT_EQ(error({"here", "--host", "a=1.1.1.1:1"}), "bad bind addr: invalid socket address syntax");
}

}  // namespace
}  // namespace quillomar::pop
