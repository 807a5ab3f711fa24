#pragma once

#include <systemd/sd-bus.h>

#include <deque>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"

namespace quillomar::platform {

struct BusDeleter {
    void operator()(sd_bus* bus) const { sd_bus_close_unref(bus); }
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using BusMessage = std::unique_ptr<sd_bus_message, BusDeleter>;

struct BusError {
    int code;  ///< errno value
    std::string reason;
};

struct BusObject {
    const char* service;
    const char* path;
    const char* interface;
};

/// A call that was started with Bus::start_call(). Must be destroyed before the bus.
class PendingCall {
 public:
    PendingCall() = default;
    ~PendingCall() { sd_bus_slot_unref(slot_); }
    PendingCall(const PendingCall&) = delete;
    PendingCall& operator=(const PendingCall&) = delete;

    /// std::nullopt until Bus::process_events() has received it.
    std::optional<std::expected<BusMessage, BusError>> answer;

 private:
    friend class Bus;
    sd_bus_slot* slot_ = nullptr;
};

/// A connection to a D-Bus message bus. Not thread-safe.
class Bus {
 public:
    /// Connects to the bus of the user's desktop. Returns std::nullopt if there is no desktop.
    static std::optional<Bus> session() { return open(sd_bus_open_user); }
    static std::optional<Bus> system() { return open(sd_bus_open_system); }

    enum class Start { No, Yes };
    /// Calls a method and blocks until the service answers, for up to `timeout`. With Start::Yes, the bus
    /// starts the service if necessary.
    template <typename... Arguments>
    std::expected<BusMessage, BusError> call(const BusObject& object, const char* method, Start start,
                                             Duration timeout, const char* types, Arguments... arguments) {
        return send(create_call(object, method, types, arguments...).get(), start, timeout);
    }
    /// Like call(), but doesn't block and doesn't start the service.
    template <typename... Arguments>
    std::unique_ptr<PendingCall> start_call(const BusObject& object, const char* method, Duration timeout,
                                            const char* types, Arguments... arguments) {
        return start_sending(create_call(object, method, types, arguments...).get(), timeout);
    }

    /// Calls a method without waiting for the answer. Returns false if the connection is lost.
    template <typename... Arguments>
    bool post(const BusObject& object, const char* method, const char* types, Arguments... arguments) {
        return sd_bus_call_method_async(bus_.get(), nullptr, object.service, object.path, object.interface,
                                        method, nullptr, nullptr, types, arguments...) >= 0;
    }

    /// Registers a callback. process_events() calls it with each message of this signal.
    void on_signal(const BusObject& object, const char* signal,
                   std::function<void(sd_bus_message*)> received);
    /// Registers a callback. process_events() calls it each time the service has been started.
    void watch(const char* service, std::function<void()> started);
    /// Becomes readable when process_events() must be called.
    int descriptor() const { return sd_bus_get_fd(bus_.get()); }
    /// Processes received messages. Returns false if the connection is lost.
    bool process_events();

 private:
    explicit Bus(sd_bus* bus) : bus_(bus) {}
    static std::optional<Bus> open(int (*open)(sd_bus**));
    template <typename... Arguments>
    BusMessage create_call(const BusObject& object, const char* method, const char* types,
                           Arguments... arguments) {
        sd_bus_message* created = nullptr;
        const int status = sd_bus_message_new_method_call(bus_.get(), &created, object.service, object.path,
                                                          object.interface, method);
        if (status >= 0) sd_bus_message_append(created, types, arguments...);
        return BusMessage(created);
    }
    std::expected<BusMessage, BusError> send(sd_bus_message* message, Start start, Duration timeout);
    std::unique_ptr<PendingCall> start_sending(sd_bus_message* message, Duration timeout);

    std::unique_ptr<sd_bus, BusDeleter> bus_;
    // deques, because the bus keeps pointers to the elements
    std::deque<std::function<void()>> watchers_;
    std::deque<std::function<void(sd_bus_message*)>> listeners_;
};

}  // namespace quillomar::platform
