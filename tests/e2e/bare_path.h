#pragma once

namespace quillomar::e2e {

/// How many megabytes of blocks a second get through this machine's network from one thread to another, when
/// nothing is read or written, asked for or acknowledged.
struct BarePath {
    double plain;      ///< only datagrams of that size
    double encrypted;  ///< as a session sends and receives them
};
BarePath measure_bare_path();

}  // namespace quillomar::e2e
