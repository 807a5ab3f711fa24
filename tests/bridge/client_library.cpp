#include "client_library.h"

#include <dlfcn.h>
#include <fmt/format.h>

#include <atomic>
#include <cstdlib>

#include "base/make_leaked.h"

namespace quillomar::testing {
namespace {

using Answers = std::map<std::int64_t, Bytes>;
auto& answers = base::make_leaked<base::Guarded<Answers>>();

void keep_answer(std::int64_t port, const std::uint8_t* answer, std::size_t length) {
    answers.change([&](Answers& kept) { kept.emplace(port, to_bytes({answer, length})); });
}

[[noreturn]] void give_up(std::string_view why) {
    fmt::print(stderr, "quillomar_client_ui: {}\n", why);
    std::exit(1);
}

void* load(const char* file, int scope) {
    void* const library = ::dlopen(file, RTLD_NOW | scope);
    return library ? library : (give_up(::dlerror()), nullptr);
}

template <typename Function>
Function* find(void* library, const char* name) {
    auto* const function = reinterpret_cast<Function*>(::dlsym(library, name));
    return function ? function : (give_up(::dlerror()), nullptr);
}

std::expected<Bytes, std::string> opened(ByteView answer) {
    if (answer[0] != 0) return fail(std::string(text_of(answer.subspan(1))));
    return to_bytes(answer.subspan(1));
}

}  // namespace

ClientLibrary& ClientLibrary::loaded() {
    static ClientLibrary library((load(KEY_STORE, RTLD_GLOBAL), load(CLIENT_LIBRARY, RTLD_LOCAL)));
    return library;
}

ClientLibrary::ClientLibrary(void* library)
    : acquire_frame(find<decltype(quillomar_frame_acquire)>(library, "quillomar_frame_acquire")),
      release_frame(find<decltype(quillomar_frame_release)>(library, "quillomar_frame_release")),
      call_(find<decltype(quillomar_call)>(library, "quillomar_call")),
      call_sync_(find<decltype(quillomar_call_sync)>(library, "quillomar_call_sync")),
      free_(find<decltype(quillomar_free)>(library, "quillomar_free")) {
    const auto hash = find<decltype(quillomar_interface_hash)>(library, "quillomar_interface_hash");
    if (hash() != bridge::interface_hash()) give_up("the library was built with another interface");
    find<decltype(quillomar_set_poster)>(library, "quillomar_set_poster")(keep_answer);
}

std::int64_t ClientLibrary::begin(std::int32_t function, ByteView arguments) const {
    static std::atomic<std::int64_t> last_port = 0;
    const std::int64_t port = ++last_port;
    call_(function, port, arguments.data(), arguments.size());
    return port;
}

std::expected<Bytes, std::string> ClientLibrary::finish(std::int64_t port) const {
    const auto answer = answers.wait_until(base::monotonic_now() + 90s, [&](Answers& kept) {
        const auto node = kept.extract(port);
        return node ? std::optional(node.mapped()) : std::nullopt;
    });
    return answer ? opened(*answer) : fail("no answer");
}

std::expected<Bytes, std::string> ClientLibrary::ask(std::int32_t function, bridge::CallMode mode,
                                                     ByteView arguments) const {
    if (mode != bridge::CallMode::Sync) return finish(begin(function, arguments));
    std::size_t length = 0;
    std::uint8_t* const answer = call_sync_(function, arguments.data(), arguments.size(), &length);
    auto result = opened({answer, length});
    free_(answer, length);
    return result;
}

}  // namespace quillomar::testing
