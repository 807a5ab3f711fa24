#include "host/video/spare_encoder.h"

#include <utility>

#include "base/heap.h"
#include "base/thread.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kBytesPerPixel = 100;  // memory that a VP9 encoder has allocated by its first frame

}  // namespace

SpareEncoder::Built build_with_memory(const RebuildTarget& target) {
    if (target.codec == VideoCodec::Vp9)
        base::fetch_memory(std::size_t{target.size.width} * target.size.height * kBytesPerPixel);
    return build_video_encoder(target);
}

void SpareEncoder::prepare(const RebuildTarget& target, Instant now) {
    order_.change([&](std::optional<Order>& order) {
        if (order) return;
        order = Order{target, now};
        auto work = [build = build_, target, result = order->result] { result->send(build(target)); };
        auto thread = base::Thread::start("spare-encoder", std::move(work));
        if (thread) return thread->detach();
        order.reset();
    });
}

void SpareEncoder::tidy(Instant now) {
    std::optional<Order> expired;  // released outside the lock
    order_.change([&](std::optional<Order>& order) {
        if (order && now - order->since >= kKept) expired = std::exchange(order, std::nullopt);
    });
    expired.reset();
    const bool memory_expired = ended_at_.change([&](std::optional<Instant>& ended_at) {
        return ended_at && now - *ended_at >= kKept && std::exchange(ended_at, std::nullopt);
    });
    if (memory_expired) base::give_back_memory();
}

SpareEncoder::Built SpareEncoder::take(const RebuildTarget& target) {
    const auto order = order_.change([&](std::optional<Order>& spare) {
        return spare && spare->target.same_picture(target) ? std::exchange(spare, std::nullopt)
                                                           : std::nullopt;
    });
    return order ? *order->result->recv() : build_(target);
}

}  // namespace quillomar::host
