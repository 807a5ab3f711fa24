#include "client/files/file_channel_client.h"

#include <future>

#include "base/testing/eventually.h"
#include "client/testing/scripted_file_host.h"

namespace quillomar::client {
namespace {

using namespace protocol;

struct FileChannel : ::testing::Test {
    testing::ScriptedFileHost host;
    const FileChannelClient client{host.transfers};

    static std::string text(const auto& answer) {
        return answer ? base::debug(*answer) : transport::message(answer.error());
    }
    /// Returns the client's result if the host answers a listing with this message.
    std::string list(PayloadType type, Bytes body) {
        auto listing = std::async(std::launch::async, [&] {
            return text(client.list_file_directory({.root = "shared", .path = "a", .page_size = 64}, 7));
        });
        const auto request = FileListDir::decode_body(host.receive()->body).value();
        EXPECT_EQ(request.path, "a");
        host.send(type, 7, std::move(body));
        return listing.get();
    }
};

TEST_F(FileChannel, RequestsTheSharedFiles) {
    auto granted = std::async(std::launch::async, [&] { return text(client.open_file_channel(5)); });
    const auto request = host.receive().value();
    EXPECT_EQ(request.payload_type, PayloadType::FileOpen);
    const FileOpen grant{.capabilities = FileOpen::kRead, .jobs = 1, .file_bytes = 2, .queued_bytes = 3};
    host.send(PayloadType::FileOpenAck, 5, grant.encode_body());
    EXPECT_EQ(granted.get(), base::debug(grant));

    FileListDirResult listing{
        .root = "shared", .path = "a", .entries = {{.name = "x", .path = "a/x"}, {.name = "y", .path = ""}}};
    const Bytes listed = listing.encode_body().value();
    listing.entries[1].path = "y";
    EXPECT_EQ(list(PayloadType::FileListDirResult, listed), base::debug(listing));
    EXPECT_EQ(list(PayloadType::FileListDirResult, {1}), "protocol: file list result decode failed");
    EXPECT_EQ(list(PayloadType::FileOpenAck, {}), "protocol: expected file list result");
    EXPECT_EQ(list(PayloadType::FileError, {'q', 'u', 'o', 't', 'a', '\n'}), "protocol: quota");
    EXPECT_EQ(list(PayloadType::FileError, {'x'}), "protocol: file list rejected by host");
}

TEST_F(FileChannel, RepeatsALostRequest) {
    auto listing = std::async(std::launch::async, [&] {
        return text(client.list_file_directory({.root = "shared", .path = ""}, 7));
    });
    const auto lost = host.receive().value();
    ASSERT_EQ(host.receive(), lost);
    host.refuse(7, "path_denied");
    EXPECT_EQ(listing.get(), "protocol: path_denied");
}

TEST_F(FileChannel, RoutesEachMessageToItsTransfer) {
    const auto first = host.transfers->register_transfer(1).value();
    EXPECT_EQ(transport::message(host.transfers->register_transfer(1).error()),
              "protocol: duplicate file transfer id");
    host.send(PayloadType::FileCancel, 2, {});
    EXPECT_EQ(host.transfers->unrouted_payloads(), 1u);
    host.transfers->on_payload(PayloadType::FileBlock, Bytes{1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0});
    EXPECT_EQ(
        transport::message(first.receive_file_payload_by(base::monotonic_now() + testing::kTimeout).error()),
        "protocol: file block decode failed");
    for (int i = 0; i < 1030; ++i) host.send(PayloadType::FileCancel, 1, {});
    EXPECT_EQ(host.transfers->dropped_payloads(), 6u);

    auto opening = std::async(std::launch::async, [&] { return text(client.open_file_channel(9)); });
    ASSERT_TRUE(host.receive());
    host.transfers->end_session();
    EXPECT_EQ(opening.get(), "protocol: file payload timeout");
    EXPECT_EQ(text(client.open_file_channel(9)), "protocol: session disconnected");
}

}  // namespace
}  // namespace quillomar::client
