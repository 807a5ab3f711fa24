#include "base/parallel_for.h"

#include <algorithm>
#include <atomic>
#include <latch>
#include <memory>
#include <thread>

#include "base/channel.h"
#include "base/make_leaked.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kMaxThreads = 4;

std::size_t bands(std::size_t count, std::size_t min_rows_per_thread) {
    const std::size_t useful = std::min(count / std::max<std::size_t>(min_rows_per_thread, 1), kMaxThreads);
    return std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, std::max<std::size_t>(useful, 1));
}

/// Work that is split into bands. The caller and the helper threads process them.
class Job {
 public:
    using Work = std::function<void(std::size_t, std::size_t)>;

    Job(std::size_t count, std::size_t bands, const Work& work)
        : count_(count), bands_(bands), work_(work), unfinished_(static_cast<std::ptrdiff_t>(bands)) {}

    /// Processes bands until all of them are taken.
    void help() {
        for (std::size_t band; (band = next_band_++) < bands_;) {
            work_(count_ * band / bands_, count_ * (band + 1) / bands_);
            unfinished_.count_down();
        }
    }
    /// Blocks until the other threads have finished their bands.
    void wait() { unfinished_.wait(); }

 private:
    const std::size_t count_;
    const std::size_t bands_;
    const Work& work_;  ///< owned by the caller, which waits until all bands are done
    std::atomic<std::size_t> next_band_ = 0;
    std::latch unfinished_;
};

/// Threads that wait for jobs. Starting a thread per band would take as long as the band itself.
class Helpers {
 public:
    Helpers() {
        for (std::size_t i = 1; i < kMaxThreads; ++i) {
            auto help = [this] {
                while (const auto job = jobs_.recv()) (*job)->help();
            };
            if (auto thread = Thread::start("quillomar-bands", help)) thread->detach();
        }
    }
    void call(std::shared_ptr<Job> job) { jobs_.send(std::move(job)); }

 private:
    Channel<std::shared_ptr<Job>> jobs_;
};

}  // namespace

std::size_t min_rows_per_thread(std::size_t width) {
    constexpr std::size_t kPixels = 300'000;
    return kPixels / std::max<std::size_t>(width, 1) + 1;
}

void parallel_for(std::size_t count, std::size_t min_rows_per_thread, const Job::Work& work) {
    const std::size_t all = bands(count, min_rows_per_thread);
    if (all == 1) return work(0, count);
    static auto& helpers = make_leaked<Helpers>();
    const auto job = std::make_shared<Job>(count, all, work);
    for (std::size_t helper = 1; helper < all; ++helper) helpers.call(job);
    job->help();
    job->wait();
}

}  // namespace quillomar::base
