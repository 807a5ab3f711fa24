#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/file_descriptor.h"

namespace quillomar::e2e {

/// A network without a name: it is gone with the last object and the last program that use it. Needs root.
class Network {
 public:
    static bool available();
    Network();

    /// The calling thread is there, with the programs and sockets that it makes, until this goes.
    class Visit {
     public:
        explicit Visit(const Network& network);
        ~Visit();

     private:
        base::FileDescriptor home_;
    };

    /// Runs "ip" and "nft" there, with arguments as one would type them.
    void ip(const std::string& arguments) const;
    void nft(const std::string& rules) const;
    void connect(const std::string& link, const Network& other, const std::string& other_link) const;

 private:
    base::FileDescriptor network_;
};

class LongRoad;

/// Servers with public addresses, and homes behind routers.
class SmallInternet {
 public:
    SmallInternet();

    /// Gives it these addresses, each with the length of its network: "192.88.99.1/24".
    void attach(const Network& server, const std::vector<std::string>& addresses) const;
    /// The same over a road that can be made long.
    std::unique_ptr<LongRoad> attach_far_away(const Network& server,
                                              const std::vector<std::string>& addresses) const;

    /// What a router makes of ports: the same one for all whom a computer talks to, or another one for each,
    /// which nobody can guess.
    enum class Nat { SamePort, PortForEach };

    /// A computer at 192.168.N.2, behind a router at 192.88.99.100 + N.
    class Home {
     public:
        Home(const SmallInternet& internet, int number, Nat nat = Nat::SamePort);
        const Network& computer() const { return computer_; }
        /// Takes the place of this home's own computer, with all that runs there.
        void take_in(const Home& other) const;
        std::string public_address() const { return "192.88.99." + std::to_string(100 + number_); }

        /// What the router doesn't let out, as nft says it: "udp dport != 21230".
        void block(const std::string& traffic) const;

     private:
        void plug_in(const Network& computer) const;

        int number_;
        Network router_, computer_;
    };

 private:
    /// The link to it is called "wan" there.
    void plug_in(const Network& network) const;
    /// Gives the name of a new link of the exchange.
    std::string next_link() const { return "link" + std::to_string(links_++); }

    Network exchange_;
    mutable int links_ = 0;
};

}  // namespace quillomar::e2e
