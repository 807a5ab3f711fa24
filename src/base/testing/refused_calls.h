#pragma once

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstddef>
#include <initializer_list>
#include <thread>
#include <vector>

namespace quillomar::testing {

struct RefusedCall {
    unsigned number;
    int error;
};

/// Runs `action` on a thread on which these system calls fail. They also fail in programs that it starts.
template <typename Action>
void with_refused_calls(std::initializer_list<RefusedCall> calls, Action&& action) {
    std::vector<sock_filter> filter{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const auto& [number, error] : calls) {
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, number, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | static_cast<unsigned>(error)));
    }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    std::thread([&] {
        const sock_fprog program{static_cast<unsigned short>(filter.size()), filter.data()};
        ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
        ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
        action();
    }).join();
}

/// Runs `action` on a thread for which no file system supports locks.
template <typename Action>
void without_file_locks(Action&& action) {
    with_refused_calls({{SYS_flock, ENOLCK}}, action);
}

/// Runs `action` on a thread for which all file systems have the limits of exFAT on a USB stick: no hard
/// links, no extended attributes, no reserved space, and no way to rename a file only if the new name is
/// free.
template <typename Action>
void on_exfat(Action&& action) {
    with_refused_calls(
        {
            {SYS_renameat2, EINVAL},
            {SYS_linkat, EPERM},
            {SYS_fsetxattr, EOPNOTSUPP},
            {SYS_fgetxattr, EOPNOTSUPP},
            {SYS_fallocate, EOPNOTSUPP},
#ifdef SYS_link  // missing on newer architectures
            {SYS_link, EPERM},
#endif
        },
        action);
}

}  // namespace quillomar::testing
