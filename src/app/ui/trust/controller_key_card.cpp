#include "app/ui/trust/controller_key_card.h"

#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

constexpr Text kKeyId{u"密钥 ID"};
constexpr Text kStorage{u"安全存储"};
constexpr Text kSealed{u"Hardware-sealed", u"硬件加密封存", u"硬體加密封存"};
constexpr Text kFingerprint{u"公钥指纹"};
constexpr Text kPublicOnly{u"SHA-256 · 仅公开材料"};

}  // namespace

ControllerKeyCard::ControllerKeyCard()
    : id_(new Label("trust-key-id", {}, kMono)),
      backend_(new Label("trust-key-storage")),
      fingerprint_(new CopyableText("trust-key-fingerprint")) {
    id_->set_lines(2);
    auto* const sealed = new StatusPill("trust-key-sealed", kSealed, Tone::Positive);
    setLayout(
        column({detail_row(kKeyId, id_), detail_row(kStorage, box(row({backend_, 8, sealed, kStretch}))),
                detail_row(kFingerprint, fingerprint_, kPublicOnly)}));
}

void ControllerKeyCard::show_key(const bridge::ControllerKeySummary& key) {
    constexpr int kGroup = 8;
    id_->say(Words(QString::fromStdString(key.controller_key_id)));
    backend_->say(Words(QString::fromStdString(key.key_storage_backend)));
    fingerprint_->set_text(QString::fromStdString(key.controller_pubkey_digest), kGroup);
}

}  // namespace quillomar::app
