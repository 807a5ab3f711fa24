#include "app/ui/start/start_page.h"

#include "app/ui/controls/layout.h"
#include "app/ui/controls/small_parts.h"

namespace quillomar::app {
namespace {

constexpr Text kName{u"Quillomar"};
constexpr Text kTagline{u"远程办公,加密直达"};
constexpr Text kInitialising{u"初始化中…"};
constexpr Text kRestoring{u"恢复会话…"};
constexpr Text kFailed{u"启动失败"};
constexpr Text kUnknownError{u"未知错误"};
constexpr Text kSlow{u"初始化耗时较长,请检查网络"};
constexpr Text kRetry{u"重试"};

constexpr int kLinesOfAdvice = 8, kLinesOfError = 2;

Text words_of(Start::Phase phase) {
    switch (phase) {
        case Start::Phase::InitBridge: return kInitialising;
        case Start::Phase::Error: return kFailed;
        default: return kRestoring;
    }
}

}  // namespace

StartPage::StartPage(App& app)
    : app_(app),
      phase_(new Label("start-phase")),
      details_(new Label("start-details", {}, kSmall, &AppPalette::label_secondary)),
      retry_(new MacButton("start-retry", kRetry)),
      version_(new Label("start-version", {}, kCaption, &AppPalette::label_tertiary)) {
    for (Label* const label : {phase_, details_, version_}) label->setAlignment(Qt::AlignCenter);
    setLayout(column({kStretch, centred(new BrandMark(96)), 16, centred(new Label(kName, kHeading)), 4,
                      centred(new Label(kTagline, kBody, &AppPalette::label_secondary)), 24, phase_, 6,
                      details_, 12, centred(retry_), kStretch, version_},
                     {24, 24, 24, 16}));
    connect(retry_, &MacButton::clicked, &app.start, &Start::run);
    connect(&app.start, &Start::changed, this, &StartPage::refresh);
    refresh();
}

void StartPage::refresh() {
    const Start& start = app_.start;
    const bool failed = start.phase() == Start::Phase::Error;
    phase_->say(words_of(start.phase()));
    if (failed) {
        const auto& [text, gives_advice] = start.failure();
        details_->set_lines(gives_advice ? kLinesOfAdvice : kLinesOfError);
        details_->say(text.isEmpty() ? Words(kUnknownError) : Words(text));
    } else {
        details_->say(start.slow() ? Words(kSlow) : Words());
    }
    retry_->setVisible(failed || start.slow());
    version_->say(Words("Quillomar v" + start.app_version()));
}

}  // namespace quillomar::app
