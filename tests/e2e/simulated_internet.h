#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/file_descriptor.h"

namespace quillomar::e2e {

/// A network namespace. It exists until no object and no program uses it any longer. Requires root.
class Network {
 public:
    static bool available();
    Network();

    /// Moves the calling thread to the network during the object's lifetime, with the programs and sockets
    /// that it creates.
    class ScopedEntry {
     public:
        explicit ScopedEntry(const Network& network);
        ~ScopedEntry();

     private:
        base::FileDescriptor home_;
    };

    /// These functions run "ip" and "nft" in the network, with arguments as on the command line.
    void ip(const std::string& arguments) const;
    void nft(const std::string& rules) const;
    void connect(const std::string& link, const Network& other, const std::string& other_link) const;

 private:
    base::FileDescriptor network_;
};

class DelayedLink;

/// Simulates the internet: servers with public addresses, and homes behind routers.
class SimulatedInternet {
 public:
    SimulatedInternet();

    /// Connects a server with these addresses, including the length of the network prefix: "192.88.99.1/24".
    void attach(const Network& server, const std::vector<std::string>& addresses) const;
    /// Like attach(), but over a link that can be delayed.
    std::unique_ptr<DelayedLink> attach_far_away(const Network& server,
                                                 const std::vector<std::string>& addresses) const;

    /// The port translation of a router. SamePort: a computer's port has the same number for all
    /// destinations. PortPerDestination: each destination sees a different port, which can't be predicted.
    enum class Nat { SamePort, PortPerDestination };

    /// A computer at 192.168.N.2, behind a router at 192.88.99.100 + N. N is `number`.
    class Home {
     public:
        Home(const SimulatedInternet& internet, int number, Nat nat = Nat::SamePort);
        const Network& computer() const { return computer_; }
        /// Moves the other home's computer to this one, with all its running programs. It replaces this
        /// home's own computer.
        void take_computer_from(const Home& other) const;
        std::string public_address() const { return "192.88.99." + std::to_string(100 + number_); }

        /// Makes the router drop outgoing traffic. `traffic` is an nft expression: "udp dport != 21230".
        void block(const std::string& traffic) const;

     private:
        void plug_in(const Network& computer) const;

        int number_;
        Network router_, computer_;
    };

 private:
    /// Connects the network to the exchange. The link is called "wan" in the network.
    void plug_in(const Network& network) const;
    /// Returns a name for a new link of the exchange.
    std::string next_link() const { return "link" + std::to_string(links_++); }

    Network exchange_;
    mutable int links_ = 0;
};

}  // namespace quillomar::e2e
