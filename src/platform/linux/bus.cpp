#include "platform/linux/bus.h"

#include <cerrno>

#include "base/result.h"

namespace quillomar::platform {
namespace {

std::uint64_t microseconds(Duration timeout) { return static_cast<std::uint64_t>(timeout / 1us); }
BusError connection_lost() { return {ENOTCONN, "the message bus is gone"}; }

}  // namespace

std::optional<Bus> Bus::open(int (*open)(sd_bus**)) {
    sd_bus* bus = nullptr;
    if (open(&bus) < 0) return std::nullopt;
    return Bus(bus);
}

std::expected<BusMessage, BusError> Bus::send(sd_bus_message* message, Start start, Duration timeout) {
    if (!message) return fail(connection_lost());
    sd_bus_message_set_auto_start(message, start == Start::Yes);
    sd_bus_error error = SD_BUS_ERROR_NULL;
    sd_bus_message* reply = nullptr;
    const int status = sd_bus_call(bus_.get(), message, microseconds(timeout), &error, &reply);
    if (status >= 0) return BusMessage(reply);
    BusError failure{-status, error.message ? error.message : ""};
    sd_bus_error_free(&error);
    return fail(std::move(failure));
}

std::unique_ptr<PendingCall> Bus::start_sending(sd_bus_message* message, Duration timeout) {
    const auto on_answer = [](sd_bus_message* reply, void* call, sd_bus_error*) {
        auto& answer = static_cast<PendingCall*>(call)->answer;
        const sd_bus_error* const error = sd_bus_message_get_error(reply);
        if (error) {
            answer = fail(BusError{sd_bus_error_get_errno(error), error->message ? error->message : ""});
        } else {
            answer = BusMessage(sd_bus_message_ref(reply));
        }
        return 0;
    };
    auto call = std::make_unique<PendingCall>();
    if (message) sd_bus_message_set_auto_start(message, false);
    const int status = message ? sd_bus_call_async(bus_.get(), &call->slot_, message, on_answer, call.get(),
                                                   microseconds(timeout))
                               : -ENOTCONN;
    if (status < 0) call->answer = fail(connection_lost());
    return call;
}

void Bus::watch(const char* service, std::function<void()> started) {
    const auto on_change = [](sd_bus_message* message, void* watcher, sd_bus_error*) {
        const char *name = "", *old_owner = "", *new_owner = "";
        sd_bus_message_read(message, "sss", &name, &old_owner, &new_owner);
        if (*new_owner != '\0') (*static_cast<std::function<void()>*>(watcher))();
        return 0;
    };
    const std::string match =
        std::string("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='") +
        service + "'";
    sd_bus_add_match(bus_.get(), nullptr, match.c_str(), on_change,
                     &watchers_.emplace_back(std::move(started)));
}

void Bus::on_signal(const BusObject& object, const char* signal,
                    std::function<void(sd_bus_message*)> received) {
    const auto on_message = [](sd_bus_message* message, void* listener, sd_bus_error*) {
        (*static_cast<std::function<void(sd_bus_message*)>*>(listener))(message);
        return 0;
    };
    sd_bus_match_signal(bus_.get(), nullptr, object.service, object.path, object.interface, signal,
                        on_message, &listeners_.emplace_back(std::move(received)));
}

bool Bus::process_events() {
    int progress = 0;
    do {
        progress = sd_bus_process(bus_.get(), nullptr);
    } while (progress > 0);
    return progress == 0;
}

}  // namespace quillomar::platform
