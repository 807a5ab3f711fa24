#include "client/video/frame_slots.h"

#include <algorithm>

#include "base/make_leaked.h"
#include "base/result.h"

namespace quillomar::client {
namespace {

constexpr std::uint32_t kMaxSide = 16384;
constexpr std::uint32_t kPixel = 4;

Outcome<FrameRejected> check(const platform::PixelBuffer& frame) {
    if (frame.width == 0 || frame.height == 0) return fail(FrameRejected::ZeroSize);
    if (std::max(frame.width, frame.height) > kMaxSide) return fail(FrameRejected::TooLarge);
    const std::size_t length = std::size_t{frame.width} * frame.height * kPixel;
    if (!frame.bgra || frame.bgra->size() != length) return fail(FrameRejected::LengthMismatch);
    return {};
}

}  // namespace

FrameSlots& FrameSlots::instance() {
    static auto& slots = base::make_leaked<FrameSlots>();
    return slots;
}

void FrameSlots::open(std::int64_t session_id) {
    std::lock_guard lock(slots_lock_);
    slots_.try_emplace(session_id);
}

void FrameSlots::close(std::int64_t session_id) {
    std::lock_guard lock(slots_lock_);
    slots_.erase(session_id);
}

std::expected<std::uint64_t, FrameRejected> FrameSlots::store(std::int64_t session_id,
                                                              platform::PixelBuffer frame) {
    TRY_DO(check(frame));
    std::lock_guard lock(slots_lock_);
    const auto slot = slots_.find(session_id);
    if (slot == slots_.end()) return 0;
    slot->second.latest = std::move(frame);
    return ++slot->second.stored;
}

FrameLoanStatus FrameSlots::acquire(std::int64_t session_id, LentFrameInfo& frame) {
    std::lock_guard lock(slots_lock_);
    const auto found = slots_.find(session_id);
    if (found == slots_.end()) return kLoanUnknownSession;
    Slot& slot = found->second;
    if (slot.lease_key) return kLoanAlreadyAcquired;
    if (!slot.latest) return kLoanNoNewFrame;
    const std::uint64_t key = ++last_lease_key_;
    const platform::PixelBuffer& lent =
        loans_.emplace(key, Loan{session_id, *std::exchange(slot.latest, std::nullopt)}).first->second.frame;
    slot.lease_key = key;
    frame = {.data = lent.bgra->data(),
             .length = lent.bgra->size(),
             .width = lent.width,
             .height = lent.height,
             .stride = lent.width * kPixel,
             .reserved = 0,
             .sequence = slot.stored,
             .lease_key = key};
    return kLoanDone;
}

FrameLoanStatus FrameSlots::release(std::int64_t session_id, std::uint64_t lease_key) {
    std::lock_guard lock(slots_lock_);
    const auto loan = loans_.find(lease_key);
    if (loan == loans_.end() || loan->second.session_id != session_id) return kLoanUnknownLease;
    loans_.erase(loan);
    const auto slot = slots_.find(session_id);
    if (slot != slots_.end() && slot->second.lease_key == lease_key) slot->second.lease_key.reset();
    return kLoanDone;
}

}  // namespace quillomar::client

std::int32_t quillomar_frame_acquire(std::int64_t session_id, LentFrameInfo* frame) {
    using quillomar::client::FrameSlots;
    return frame ? FrameSlots::instance().acquire(session_id, *frame) : kLoanInvalidArgument;
}

std::int32_t quillomar_frame_release(std::int64_t session_id, std::uint64_t lease_key) {
    return quillomar::client::FrameSlots::instance().release(session_id, lease_key);
}
