#include "pop/admission/admission_queries.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

class AdmissionQueriesTest : public ::testing::Test {
 protected:
    std::optional<QueryRefusal> start(std::uint64_t connection_id, std::uint32_t source,
                                      bool published = false) {
        AdmissionRequest request;
        request.connection_id = connection_id;
        request.source.ip = base::IpAddress::v4(10, static_cast<std::uint8_t>(source >> 8),
                                                static_cast<std::uint8_t>(source), 1);
        request.registration = protocol::RegistrationV5();
        return queries_.start(std::move(request), published, now_);
    }

    Instant now_ = Instant() + 1h;
    bool workers_have_room_ = true;
    std::vector<std::uint64_t> submitted_;
    AdmissionQueries queries_{[this](const AdmissionQueries::Query& query) {
                                  submitted_.push_back(query.number);
                                  return workers_have_room_;
                              },
                              now_};
};

TEST_F(AdmissionQueriesTest, LimitsQueriesPerSourceAndInTotal) {
    for (std::uint64_t i = 0; i < 8; ++i) EXPECT_FALSE(start(i, 1));
    EXPECT_EQ(start(8, 1), QueryRefusal::RateLimited);
    EXPECT_FALSE(start(8, 1, true)) << "vouched hosts aren't limited per address, because offices share one";
    now_ += 250ms;
    EXPECT_FALSE(start(8, 1));
    EXPECT_EQ(start(9, 1), QueryRefusal::RateLimited);

    now_ += 10s;
    for (std::uint32_t i = 0; i < 64; ++i) EXPECT_FALSE(start(i, 100 + i));
    EXPECT_EQ(start(64, 164), QueryRefusal::RateLimited);
}

TEST_F(AdmissionQueriesTest, HostsOfAnOfficeDontWaitForTheirNextRegistration) {
    constexpr std::size_t kHosts = 40;
    for (std::uint64_t i = 0; i < kHosts; ++i) start(i, 1);
    for (int i = 0; i < 9; ++i) {
        now_ += 1s;
        queries_.update(now_);
    }
    EXPECT_EQ(submitted_.size(), kHosts);
}

TEST_F(AdmissionQueriesTest, ForgedHostsDontExhaustTheQueryLimit) {
    const auto made_up = [&](std::uint8_t network, std::uint8_t number, auto registration) {
        AdmissionRequest request;
        request.connection_id = 1000 * network + number;
        request.source.ip = base::IpAddress::v4(192, 0, network, number);
        request.registration = registration;
        return queries_.start(std::move(request), false, now_);
    };
    for (int second = 0; second < 10; ++second) {
        for (std::uint8_t number = 0; number < 250; ++number) {
            made_up(number, 1, protocol::RelayRegistrationV4());  // any sender can forge such an address
            made_up(number % 16, number, protocol::RegistrationV5());
        }
        EXPECT_FALSE(start(second, 1));
        now_ += 1s;
    }
}

TEST_F(AdmissionQueriesTest, NewQueryReplacesTheHostsPreviousOne) {
    start(7, 1);
    start(7, 1);
    EXPECT_EQ(queries_.pending(), 1u);
    EXPECT_FALSE(queries_.settle(submitted_[0]));
    const auto settled = queries_.settle(submitted_[1]);
    ASSERT_TRUE(settled);
    EXPECT_EQ(settled->request.connection_id, 7u);
    EXPECT_EQ(settled->deadline, now_ + 8s);

    workers_have_room_ = false;
    EXPECT_EQ(start(7, 1), QueryRefusal::WorkerQueueFull);
    EXPECT_EQ(queries_.pending(), 0u);
}

TEST_F(AdmissionQueriesTest, IsBoundedAndDropsExpiredQueries) {
    for (std::uint32_t i = 0; i < 512; ++i) {
        now_ += 32ms;
        ASSERT_FALSE(start(i, i)) << i;
    }
    now_ += 200ms;
    EXPECT_EQ(start(600, 600), QueryRefusal::PendingFull);
    EXPECT_FALSE(start(511, 601));
    now_ += 8s;
    queries_.update(now_);
    EXPECT_EQ(queries_.pending(), 0u);
}

TEST_F(AdmissionQueriesTest, DenialSupersedesEarlierQueries) {
    start(7, 1);
    queries_.record_denial(7);
    EXPECT_TRUE(queries_.superseded(7, submitted_[0]));
    EXPECT_FALSE(queries_.superseded(8, submitted_[0]));
    start(7, 1);
    EXPECT_FALSE(queries_.superseded(7, submitted_[1]));
}

}  // namespace
}  // namespace quillomar::pop
