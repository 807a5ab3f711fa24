#include "host/video/spare_encoder.h"

#include <utility>

#include "base/heap.h"
#include "base/thread.h"
#include "host/video/video_pipeline.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kBytesPerPixel = 100;  // that an encoder has taken by its first picture

}  // namespace

SpareEncoder::Built build_first_encoder(codec::Size size) {
    return build_video_encoder(protocol::VideoCodec::Vp9, size, false);
}

void SpareEncoder::prepare(codec::Size size, Instant now) {
    order_.change([&](std::optional<Order>& order) {
        if (order) return;
        order = Order{size, now};
        auto work = [build = build_, size, result = order->result] {
            base::fetch_memory(std::size_t{size.width} * size.height * kBytesPerPixel);
            result->send(build(size));
        };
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

SpareEncoder::Built SpareEncoder::take(codec::Size size) {
    const auto order = order_.change([&](std::optional<Order>& spare) {
        return spare && spare->size == size ? std::exchange(spare, std::nullopt) : std::nullopt;
    });
    return order ? *order->result->recv() : build_(size);
}

}  // namespace quillomar::host
