/*
 * Splits a range into nearly equal bands, runs the first on the calling thread and starts a thread
 * for each of the others.
 */
#include "base/bands.h"

#include <algorithm>
#include <array>
#include <thread>

#include "base/thread.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kMostBands = 4;

std::size_t bands(std::size_t count, std::size_t least) {
    // Rounding down keeps bands from getting smaller than `least`: 250 rows with a `least` of 100
    // give at most 2.
    const std::size_t useful = std::min(count / std::max<std::size_t>(least, 1), kMostBands);
    return std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, std::max<std::size_t>(useful, 1));
}

}  // namespace

std::size_t least_rows(std::size_t width) {
    constexpr std::size_t kPixels = 2'000'000;
    return kPixels / std::max<std::size_t>(width, 1) + 1;
}

void in_bands(std::size_t count, std::size_t least,
              const std::function<void(std::size_t, std::size_t)>& work) {
    const std::size_t all = bands(count, least);
    std::array<Thread, kMostBands> threads;
    for (std::size_t band = 1; band < all; ++band) {
        // Each band ends where the next one starts: 1003 rows in 4 bands split at 250, 501 and
        // 752.
        auto part = [&, first = count * band / all, last = count * (band + 1) / all] { work(first, last); };
        if (auto thread = Thread::start("band", part)) {
            threads[band] = *std::move(thread);
        } else {
            part();
        }
    }
    work(0, count / all);
}

}  // namespace quillomar::base
