#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <variant>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/files/file_dispatcher.h"
#include "host/link/channel_link.h"

namespace quillomar::host {

/// Serves a session's file channel on a thread of its own, so that neither a slow disk nor a large file holds
/// up the picture. The stream loop hands it the frames of that channel, and says how much the road can take.
class FileService {
 public:
    /// From now on the link neither seals nor opens frames of the file channel. The error is a text.
    static std::expected<std::unique_ptr<FileService>, std::string> start(SessionLink& link,
                                                                          FileAccess access);
    /// Leaves the thread alone that hangs in a disk that is gone.
    ~FileService();

    /// A frame of the file channel. When too many wait, it is dropped like one that the road has lost.
    void receive(protocol::Frame frame);
    /// How many bytes may go out in one go; 0 while everything else needs the road. On a slow road, whose
    /// speed is given, files only fill what everything else leaves free.
    void allow(std::uint64_t bytes, std::uint64_t road_bytes_per_second) {
        shared_->allowance = bytes;
        shared_->road_bytes_per_second = road_bytes_per_second;
    }
    /// The controller has connected anew: the link has other keys, and perhaps another address.
    void restart(SessionLink& link);

 private:
    struct Digest {
        std::uint64_t job;
        FileDigestJob::Outcome outcome;
    };
    using Event = std::variant<protocol::Frame, Digest>;
    struct Shared {
        base::Channel<Event> events{2048};  ///< more than the acknowledgements that can be on their way
        std::atomic<std::uint64_t> allowance = 0;
        std::atomic<std::uint64_t> road_bytes_per_second = 0;  ///< 0: it is quick
        base::Guarded<std::optional<ChannelLink>> next_link;   ///< once the controller has connected anew
    };
    class Worker;

    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
    base::Thread thread_;
    base::Thread cleaner_;  ///< of a folder that can be written to
};

}  // namespace quillomar::host
