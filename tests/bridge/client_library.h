#pragma once

#include <map>

#include "base/guarded.h"
#include "client/bridge/calls.h"

namespace quillomar::testing {

namespace bridge = client::bridge;

/// The client library `quillomar_client_ui`, loaded and called like in the app.
class ClientLibrary {
 public:
    /// Loads the library with the app's key store. Ends the process if the library is missing or was built
    /// for a different set of calls.
    static ClientLibrary& loaded();

    /// Returns the call's answer, or its error message.
    template <typename Call, typename... Given>
    std::expected<typename Call::Answer, std::string> ask(Given&&... given) const {
        Bytes packed;
        base::pack(packed, typename Call::Arguments(std::forward<Given>(given)...));
        TRY(const Bytes answer, ask(Call::kNumber, Call::kMode, packed));
        if constexpr (!std::is_void_v<typename Call::Answer>) {
            typename Call::Answer value{};
            base::ByteReader reader(answer);
            if (!base::unpack(reader, value) || !reader.finished()) return fail("the answer can't be read");
            return value;
        } else {
            return {};
        }
    }
    std::expected<Bytes, std::string> ask(std::int32_t function, bridge::CallMode mode,
                                          ByteView arguments) const;

    /// Starts a call. Pass the result to finish() to wait for the answer.
    std::int64_t begin(std::int32_t function, ByteView arguments) const;
    std::expected<Bytes, std::string> finish(std::int64_t port) const;

    decltype(quillomar_frame_acquire)* const acquire_frame;
    decltype(quillomar_frame_release)* const release_frame;

 private:
    explicit ClientLibrary(void* library);

    decltype(quillomar_call)* const call_;
    decltype(quillomar_call_sync)* const call_sync_;
    decltype(quillomar_free)* const free_;
};

}  // namespace quillomar::testing
