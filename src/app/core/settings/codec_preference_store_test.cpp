#include "app/core/settings/codec_preference_store.h"

#include <gmock/gmock.h>

#include <fstream>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/files.h"

namespace quillomar::app::testing {
namespace {

using enum VideoCodec;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct CodecPreferenceStoreTest : ::testing::Test {
    CodecPreferenceStoreTest() { write(""); }

    void write(const std::string& text) const {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::trunc) << text;
    }
    std::string saved() const { return base::read_text_file(path, 100).value_or("nothing"); }
    void end_probe(bool h264, bool h265) {
        library.answer<call::hardware_h264_supported>(h264);
        library.answer<call::hardware_h265_supported>(h265);
        result(hardware.probe_hardware_decode_once());
        QCoreApplication::processEvents();
    }
    std::vector<std::int32_t> sent() const {
        std::vector<std::int32_t> codes;
        for (const auto& [code] : library.calls<call::set_codec_preference>()) codes.push_back(code);
        return codes;
    }

    const std::filesystem::path path = base::application_support_folder() / "codec.json";
    FakeLibrary library;
    HardwareDecodeSupport hardware{library};
};

TEST_F(CodecPreferenceStoreTest, LoadsTheSavedChoice) {
    const std::pair<const char*, std::optional<VideoCodec>> cases[] = {
        {R"({"codec":3})", Vp8},
        {R"({"codec":4})", std::nullopt},
        {R"({"codec":7})", std::nullopt},
        {R"({"codec":"2"})", std::nullopt},
        {"{}", std::nullopt},
        {"[3]", std::nullopt},
    };
    for (const auto& [text, choice] : cases) {
        write(text);
        CodecPreferenceStore store(library, hardware);
        store.load_codec_preference();
        EXPECT_EQ(store.choice(), choice) << text;
        EXPECT_EQ(sent().back(), choice ? 3 : 0) << text;
    }
}

TEST_F(CodecPreferenceStoreTest, HardwareCodecWaitsForTheProbe) {
    write(R"({"codec":5})");
    CodecPreferenceStore store(library, hardware);
    store.load_codec_preference();
    EXPECT_EQ(store.choice(), H265);
    EXPECT_THAT(store.offered(), ElementsAre(std::nullopt, H265, Vp9, Vp8));
    EXPECT_THAT(sent(), IsEmpty());

    end_probe(true, false);
    EXPECT_EQ(store.choice(), std::nullopt);
    EXPECT_THAT(store.offered(), ElementsAre(std::nullopt, H264, Vp9, Vp8));
    EXPECT_THAT(sent(), ElementsAre(0));
    EXPECT_EQ(saved(), R"({"codec":5})");

    result(store.select_codec_choice(H264));
    EXPECT_THAT(sent(), ElementsAre(0, 1));
    EXPECT_TRUE(wait_until([&] { return saved() == R"({"codec":1})"; }));
}

TEST_F(CodecPreferenceStoreTest, LastChoiceWins) {
    CodecPreferenceStore store(library, hardware);
    store.select_codec_choice(H264);
    result(store.select_codec_choice(Vp9));
    end_probe(true, true);
    EXPECT_EQ(store.choice(), Vp9);
    EXPECT_THAT(sent(), ElementsAre(2));
    EXPECT_TRUE(wait_until([&] { return saved() == R"({"codec":2})"; }));
}

TEST_F(CodecPreferenceStoreTest, ProbesTheHardwareOnce) {
    const auto first = hardware.probe_hardware_decode_once(), second = hardware.probe_hardware_decode_once();
    library.answer<call::hardware_h264_supported>(true);
    library.fail_call<call::hardware_h265_supported>("no such codec");
    EXPECT_TRUE(result(first).h264_supported);
    EXPECT_FALSE(result(second).h265_supported);
    EXPECT_EQ(library.calls<call::hardware_h264_supported>().size(), 1U);
}

}  // namespace
}  // namespace quillomar::app::testing
