#include "app/ui/start/start_page.h"

#include <utility>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kName{u"Quillomar"};
constexpr Text kTagline{u"Remote work, encrypted end to end", u"远程办公,加密直达", u"遠端辦公，加密直達"};
constexpr Text kInitializing{u"Starting…", u"初始化中…", u"初始化中…"};
constexpr Text kRestoring{u"Restoring your sign-in…", u"恢复会话…", u"正在恢復登入…"};
constexpr Text kFailed{u"Could not start", u"启动失败", u"啟動失敗"};
constexpr Text kUnknownError{u"Unknown error", u"未知错误", u"未知的錯誤"};
constexpr Text kSlow{u"This is taking a while. Please check your network", u"初始化耗时较长,请检查网络",
                     u"初始化時間較長，請檢查網路"};
constexpr Text kContinueSignedOut{u"Continue without the saved login", u"不使用已保存的登录，继续",
                                  u"不使用已儲存的登入，繼續"};

constexpr int kLinesOfAdvice = 12, kLinesOfError = 2;

Text label_for(Start::Phase phase) {
    switch (phase) {
        case Start::Phase::InitBridge: return kInitializing;
        case Start::Phase::Error: return kFailed;
        case Start::Phase::RestoreSession:
        case Start::Phase::Navigating: return kRestoring;
    }
    std::unreachable();
}

}  // namespace

StartPage::StartPage(App& app)
    : app_(app),
      phase_(new Label("start-phase")),
      details_(new Label("start-details", {}, kSmall, &AppPalette::label_secondary)),
      retry_(new MacButton("start-retry", kRetry)),
      continue_(new MacButton("start-continue", kContinueSignedOut)),
      version_(new Label("start-version", {}, kCaption, &AppPalette::label_tertiary)) {
    for (Label* const label : {phase_, details_, version_}) label->setAlignment(Qt::AlignCenter);
    setLayout(column({kStretch, centred(new AppLogo(96)), 16, centred(new Label(kName, kHeading)), 4,
                      centred(new Label(kTagline, kBody, &AppPalette::label_secondary)), 24, phase_, 6,
                      details_, 12, centred(retry_), 8, centred(continue_), kStretch, version_},
                     {24, 24, 24, 16}));
    connect(retry_, &MacButton::clicked, &app.start, &Start::run);
    connect(continue_, &MacButton::clicked, &app.start, &Start::continue_signed_out);
    connect(&app.start, &Start::changed, this, &StartPage::refresh);
    refresh();
}

void StartPage::refresh() {
    const Start& start = app_.start;
    const bool failed = start.phase() == Start::Phase::Error;
    phase_->set_text(label_for(start.phase()));
    if (failed) {
        const auto& [text, gives_advice] = start.failure();
        details_->set_lines(gives_advice ? kLinesOfAdvice : kLinesOfError);
        details_->set_text(text.empty() ? LocalizedText(kUnknownError) : text);
    } else {
        details_->set_text(start.slow() ? LocalizedText(kSlow) : LocalizedText());
    }
    retry_->setVisible(failed || start.slow());
    // Without advice, the client library is missing, and the app can't continue.
    continue_->setVisible(failed && start.failure().gives_advice);
    // Reserves the line for the version until the version is known.
    const bool version_known = start.phase() != Start::Phase::InitBridge;
    version_->set_text(
        LocalizedText(version_known ? "Quillomar v" + start.app_version() : QStringLiteral(" ")));
}

}  // namespace quillomar::app
