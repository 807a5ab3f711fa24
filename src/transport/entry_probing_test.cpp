#include "transport/entry_probing.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "base/testing/loopback.h"
#include "base/testing/scoped_descriptor_exhaustion.h"
#include "base/thread.h"

namespace quillomar::transport {
namespace {

/// A relay that answers some of the probes, each after an invalid byte.
class Answering {
 public:
    explicit Answering(std::uint32_t answers) {
        thread_ = base::Thread::start("relay", [this, answers](const std::stop_token& stop) {
                      std::array<std::uint8_t, 8> datagram;
                      for (std::uint32_t i = 0; !stop.stop_requested();) {
                          if (!base::wait_for_input({socket_.fd()}, {}, stop).value_or(false)) return;
                          const auto probe = socket_.try_receive_from(datagram);
                          if (!probe || i++ >= answers) continue;
                          for (const std::uint8_t byte : {0x00, 0xF2}) {
                              (void)socket_.send_to({&byte, 1}, probe->source);
                          }
                      }
                  }).value();
    }
    protocol::PopEndpoint entry(std::string region) const {
        protocol::PopEndpoint entry;
        entry.region = std::move(region);
        entry.tcp_addr = socket_.local_address()->text();
        return entry;
    }

 private:
    base::UdpSocket socket_ = testing::loopback_socket();
    base::Thread thread_;
};

TEST(EntryProbing, MeasuresAllRelaysInParallel) {
    const Answering good(5), bad(2), silent(0);
    protocol::PopEndpoint unknown = silent.entry("unknown");
    unknown.tcp_addr = "[::1]:9";
    PopSelectorConfig config{.samples_per_pop = 5, .sample_timeout = 1s};
    const auto outcomes =
        probe_entry_round({good.entry("good"), bad.entry("bad"), silent.entry("silent"), unknown}, config,
                          {.interval = 1ms, .window = 10s});
    ASSERT_EQ(outcomes.size(), 4u);
    EXPECT_EQ(outcomes[0].loss, 0);
    EXPECT_LT(outcomes[0].rtt.value(), config.sample_timeout);
    EXPECT_EQ(outcomes[1].loss, 0.6);
    EXPECT_TRUE(outcomes[1].rtt);
    EXPECT_EQ(outcomes[2].error, "no_reply");
    EXPECT_EQ(outcomes[2].loss, 1);
    EXPECT_EQ(outcomes[3].error, "resolve: no IPv4 address resolved for [::1]:9");
}

TEST(EntryProbing, ReportsThatNoDescriptorIsFree) {
    const Answering relay(100);
    const std::vector<protocol::PopEndpoint> entries = {relay.entry("near")};
    ASSERT_FALSE(probe_entry_round(entries, {})[0].error);
    const std::string why = "probe: " + base::IoError::os(EMFILE).message();
    std::optional<testing::ScopedDescriptorExhaustion> none;
    const auto outcomes = probe_entry_round(entries, {}, {}, [&](const std::string& name) {
        auto address = base::look_up_ipv4(name);
        none.emplace();
        return address;
    });
    none.reset();
    EXPECT_EQ(outcomes[0].error, why);
}

TEST(EntryProbing, DoesntWaitForSlowNameLookups) {
    const Answering good(5);
    std::vector<protocol::PopEndpoint> entries = {good.entry("good"), good.entry("slow")};
    entries[1].tcp_addr = "slow.example:1";
    const auto resolve = [](const std::string& name) {
        if (name.starts_with("slow")) std::this_thread::sleep_for(300ms);
        return base::look_up_ipv4(name.starts_with("slow") ? "127.0.0.1:9" : name);
    };
    const auto outcomes = probe_entry_round(entries, {}, {.interval = 1ms, .window = 200ms}, resolve);
    EXPECT_EQ(outcomes[0].loss, 0);
    EXPECT_EQ(outcomes[1].error, "window_elapsed");
}

}  // namespace
}  // namespace quillomar::transport
