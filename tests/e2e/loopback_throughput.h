#pragma once

namespace quillomar::e2e {

/// The throughput between two threads over this machine's network, in megabytes per second. Only the
/// datagrams of a file transfer are sent, without files, requests or acknowledgements.
struct LoopbackThroughput {
    double plain;      ///< datagrams without encryption
    double encrypted;  ///< encrypted and decrypted like in a session
};
LoopbackThroughput measure_loopback_throughput();

}  // namespace quillomar::e2e
