#include "app/ui/trust/controller_key_card.h"

#include "app/core/account/key_storage_texts.h"
#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kKeyId{u"Key ID", u"密钥 ID", u"金鑰 ID"};
constexpr Text kStorage{u"Stored as", u"安全存储", u"儲存方式"};
constexpr Text kFingerprint{u"Fingerprint", u"公钥指纹", u"公開金鑰指紋"};
constexpr Text kPublicOnly{u"SHA-256 · public part", u"SHA-256 · 仅公开材料", u"SHA-256 · 僅公開資料"};

}  // namespace

ControllerKeyCard::ControllerKeyCard()
    : id_(new Label("trust-key-id", {}, kMono)), fingerprint_(new CopyableText("trust-key-fingerprint")) {
    id_->set_lines(2);
    const KeyStorageTexts& texts = key_storage_texts();
    auto* const storage = new Label("trust-key-storage", texts.storage);
    auto* const badge =
        new StatusPill("trust-key-badge", texts.badge,
                       shell::key_guard() == shell::KeyGuard::Hardware ? Tone::Positive : Tone::Caution);
    setLayout(column({detail_row(kKeyId, id_),
                      detail_row(kStorage, make_widget(row({storage, 8, badge, kStretch}))),
                      detail_row(kFingerprint, fingerprint_, kPublicOnly)}));
}

void ControllerKeyCard::show_key(const bridge::ControllerKeySummary& key) {
    constexpr int kGroup = 8;
    id_->set_text(LocalizedText(QString::fromStdString(key.controller_key_id)));
    fingerprint_->set_text(QString::fromStdString(key.controller_pubkey_digest), kGroup);
}

}  // namespace quillomar::app
