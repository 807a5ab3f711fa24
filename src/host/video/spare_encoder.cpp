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
        base::prefault_memory(std::size_t{target.size.width} * target.size.height * kBytesPerPixel);
    return build_video_encoder(target);
}

void SpareEncoder::prepare(const RebuildTarget& target, Instant now) {
    pending_.change([&](std::optional<PendingEncoder>& pending) {
        if (pending) return;
        pending = PendingEncoder{target, now};
        auto work = [build = build_, target, result = pending->result] { result->send(build(target)); };
        auto thread = base::Thread::start("spare-encoder", std::move(work));
        if (thread) return thread->detach();
        pending.reset();
    });
}

void SpareEncoder::release_expired(Instant now) {
    std::optional<PendingEncoder> expired;  // released outside the lock
    pending_.change([&](std::optional<PendingEncoder>& pending) {
        if (pending && now - pending->since >= kLifetime) expired = std::exchange(pending, std::nullopt);
    });
    expired.reset();
    const bool memory_expired = ended_at_.change([&](std::optional<Instant>& ended_at) {
        return ended_at && now - *ended_at >= kLifetime && std::exchange(ended_at, std::nullopt);
    });
    if (memory_expired) base::trim_heap();
}

SpareEncoder::Built SpareEncoder::take(const RebuildTarget& target) {
    const auto pending = pending_.change([&](std::optional<PendingEncoder>& spare) {
        return spare && spare->target.same_picture(target) ? std::exchange(spare, std::nullopt)
                                                           : std::nullopt;
    });
    return pending ? *pending->result->recv() : build_(target);
}

}  // namespace quillomar::host
