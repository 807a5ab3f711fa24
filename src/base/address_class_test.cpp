#include "base/address_class.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

enum class Class { Public, Lan, Neither };

TEST(AddressClass, ClassifiesTheBoundariesOfEachRange) {
    struct Case {
        const char* ip;
        Class expected;
    };
    static constexpr Case kCases[] = {{"8.8.8.8", Class::Public},
                                      {"0.0.0.0", Class::Neither},
                                      {"0.1.2.3", Class::Public},
                                      {"10.255.255.255", Class::Lan},
                                      {"11.0.0.0", Class::Public},
                                      {"100.63.255.255", Class::Public},
                                      {"100.64.0.0", Class::Lan},
                                      {"100.127.255.255", Class::Lan},
                                      {"100.128.0.0", Class::Public},
                                      {"127.0.0.1", Class::Neither},
                                      {"169.254.1.1", Class::Neither},
                                      {"172.15.255.255", Class::Public},
                                      {"172.31.255.255", Class::Lan},
                                      {"172.32.0.0", Class::Public},
                                      {"192.0.0.9", Class::Neither},
                                      {"192.0.1.0", Class::Public},
                                      {"192.0.2.1", Class::Neither},
                                      {"192.168.0.1", Class::Lan},
                                      {"198.19.255.255", Class::Neither},
                                      {"198.20.0.0", Class::Public},
                                      {"198.51.100.7", Class::Neither},
                                      {"203.0.113.7", Class::Neither},
                                      {"223.255.255.255", Class::Public},
                                      {"224.0.0.1", Class::Neither},
                                      {"255.255.255.255", Class::Neither},
                                      {"::", Class::Neither},
                                      {"::1", Class::Neither},
                                      {"2001:db9::1", Class::Public},
                                      {"2001:db8::1", Class::Neither},
                                      {"2002::1", Class::Neither},
                                      {"fd00::1", Class::Lan},
                                      {"fe80::1", Class::Neither},
                                      {"fec0::1", Class::Public},
                                      {"ff02::1", Class::Neither},
                                      {"::ffff:8.8.8.8", Class::Public},
                                      {"::ffff:10.0.0.1", Class::Lan},
                                      {"::ffff:127.0.0.1", Class::Neither}};
    for (const Case& one : kCases) {
        IpAddress ip = IpAddress::parse(one.ip).value();
        EXPECT_EQ(is_public_ip(ip), one.expected == Class::Public) << one.ip;
        EXPECT_EQ(is_private_lan_ip(ip), one.expected == Class::Lan) << one.ip;
    }
}

}  // namespace
}  // namespace quillomar::base
