#include "host/files/file_digest.h"

#include <unistd.h>

#include <algorithm>
#include <memory>
#include <semaphore>
#include <utility>

#include "base/system_call.h"
#include "base/thread.h"
#include "crypto/sha256.h"
#include "protocol/files/file_refusals.h"

namespace quillomar::host {
namespace {

constexpr int kMaxWorkers = 8;
constexpr std::size_t kReadBytes = 262'144;

using Workers = std::counting_semaphore<kMaxWorkers>;
Workers free_workers(kMaxWorkers);

struct ReleaseWorker {
    void operator()(Workers* workers) const { workers->release(); }
};
/// Permits a worker to run.
using WorkerSlot = std::unique_ptr<Workers, ReleaseWorker>;

FileDigestJob::Outcome digest(SharedFile file, const std::atomic<bool>& cancelled) {
    crypto::Sha256 hasher;
    Bytes piece(kReadBytes);
    std::uint64_t total = 0;
    while (total < file.size) {
        if (cancelled) return fail(std::string("file digest cancelled"));
        const std::size_t length = std::min<std::uint64_t>(piece.size(), file.size - total);
        const auto count = base::retry_interrupted(
            [&] { return ::pread(file.file.get(), piece.data(), length, static_cast<off_t>(total)); });
        if (!count) return fail("digest opened file: " + count.error().message());
        if (*count == 0) return fail(std::string("file changed size while its digest was computed"));
        hasher.update(ByteView(piece).first(*count));
        total += *count;
    }
    return DigestedFile{std::move(file), hasher.finish()};
}

}  // namespace

std::expected<FileDigestJob, FileRefusal> FileDigestJob::start(SharedFile file,
                                                               std::move_only_function<void(Outcome)> done) {
    WorkerSlot slot(free_workers.try_acquire() ? &free_workers : nullptr);
    if (!slot) return fail(FileRefusal{std::string(protocol::kFileDigestWorkersBusy)});
    auto cancelled = std::make_shared<std::atomic<bool>>(false);
    auto body = [file = std::move(file), done = std::move(done), slot = std::move(slot),
                 cancelled]() mutable {
        Outcome outcome = digest(std::move(file), *cancelled);
        if (!*cancelled) done(std::move(outcome));
    };
    auto thread = base::Thread::start("zqw-file-digest", std::move(body));
    if (!thread) return fail(FileRefusal{"start file digest worker: " + thread.error().message()});
    thread->detach();  // an unresponsive disk can block it forever
    return FileDigestJob(std::move(cancelled));
}

}  // namespace quillomar::host
