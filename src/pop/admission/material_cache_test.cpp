#include "pop/admission/material_cache.h"

#include <gtest/gtest.h>

#include "pop/admission/testing/numbered_host.h"

namespace quillomar::pop {
namespace {

using testing::numbered_host;

const Instant kStart = Instant() + 1h;

class MaterialCacheTest : public ::testing::Test {
 protected:
    void push(std::uint64_t of, std::uint8_t digest, Instant now, std::size_t bytes = 100) {
        protocol::AdmissionMaterial material;
        material.snapshot.resize(bytes);
        cache_.insert(numbered_host(of), {digest},
                      std::make_shared<const protocol::AdmissionMaterial>(material), now);
    }
    bool has(std::uint64_t of, std::uint8_t digest, Instant now) {
        return cache_.use(numbered_host(of), {digest}, now) != nullptr;
    }

    AdmissionMaterialCache cache_;
};

TEST_F(MaterialCacheTest, KeepsTheNewestFourPerHost) {
    for (std::uint8_t digest = 0; digest < 4; ++digest) push(1, digest, kStart + digest * 1s);
    push(1, 2, kStart + 5s);
    EXPECT_EQ(cache_.size(), 4u) << "pushing again replaces the same entry";
    push(1, 9, kStart + 6s);
    EXPECT_FALSE(has(1, 0, kStart + 6s));
    EXPECT_TRUE(has(1, 9, kStart + 6s));
    EXPECT_FALSE(has(2, 9, kStart + 6s)) << "material isn't shared between hosts";
}

TEST_F(MaterialCacheTest, UseExtendsTheLifetimeAndRetiringRemoves) {
    push(1, 1, kStart);
    EXPECT_TRUE(has(1, 1, kStart + 299s));
    EXPECT_TRUE(has(1, 1, kStart + 598s));
    EXPECT_FALSE(has(1, 1, kStart + 898s));

    push(2, 1, kStart);
    EXPECT_TRUE(cache_.retire(numbered_host(2), {1}));
    EXPECT_FALSE(cache_.retire(numbered_host(2), {1}));
    EXPECT_FALSE(has(2, 1, kStart));
    EXPECT_TRUE(cache_.knows(numbered_host(2), kStart + 299s));
    EXPECT_FALSE(cache_.knows(numbered_host(2), kStart + 300s));
    push(2, 1, kStart);
    EXPECT_TRUE(has(2, 1, kStart));
}

TEST_F(MaterialCacheTest, IsBoundedInCountAndBytes) {
    for (std::uint64_t i = 0; i < AdmissionMaterialCache::kMaxEntries + 1; ++i)
        push(i, 1, kStart + Duration(i));
    EXPECT_EQ(cache_.size(), AdmissionMaterialCache::kMaxEntries);
    EXPECT_FALSE(has(0, 1, kStart + 1s));
    push(9999, 1, kStart + 1s, AdmissionMaterialCache::kMaxBytes - 188);
    EXPECT_EQ(cache_.size(), 1u);
}

}  // namespace
}  // namespace quillomar::pop
