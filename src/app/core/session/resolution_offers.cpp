#include "app/core/session/resolution_offers.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>

namespace quillomar::app {
namespace {

using bridge::SupportedResolutionMode;

constexpr Text kSends{u"%1 · sends %2", u"%1 · 传输 %2", u"%1 · 傳輸 %2"};

struct Preset {
    const char16_t* name;
    int width, height;
};
constexpr std::array kPresets{Preset{u"4K", 3840, 2160},    Preset{u"3K", 3008, 1692},
                              Preset{u"2.5K", 2560, 1600},  Preset{u"2K", 2560, 1440},
                              Preset{u"1080P", 1920, 1080}, Preset{u"720P", 1280, 720}};
constexpr int kNearEnough = 180;  // maximum difference in height to a named size, in pixels

/// The modes that have the same size.
struct Group {
    int width, height;
    std::vector<SupportedResolutionMode> modes;

    int distance(const Preset& preset) const {
        return 10 * std::abs(height - preset.height) + std::abs(width - preset.width);
    }
};

std::vector<Group> groups_of(const std::vector<SupportedResolutionMode>& modes) {
    std::vector<Group> groups;
    for (const auto& mode : modes) {
        if (mode.width <= 0 || mode.height <= 0) continue;
        const auto same = std::ranges::find_if(groups, [&](const Group& group) {
            return group.width == mode.width && group.height == mode.height;
        });
        if (same != groups.end()) {
            same->modes.push_back(mode);
        } else {
            groups.push_back({mode.width, mode.height, {mode}});
        }
    }
    return groups;
}

const Preset* nearest_preset(int height) {
    const auto distance = [height](const Preset& preset) { return std::abs(height - preset.height); };
    const auto nearest = std::ranges::min_element(kPresets, {}, distance);
    return distance(*nearest) <= kNearEnough ? &*nearest : nullptr;
}

void add_offers(const Group& group, const Preset& preset, const bridge::SupportedResolutions& report,
                std::vector<ResolutionOffer>& offers) {
    const int width = group.width, height = group.height;
    const auto hidpi = std::ranges::find_if(group.modes, &SupportedResolutionMode::hidpi);
    const auto one_to_one = std::ranges::find_if(group.modes, [&](const auto& mode) {
        return !mode.hidpi &&
               (mode.pixel_width <= 0 || (mode.pixel_width == width && mode.pixel_height == height));
    });
    const bool has_hidpi = hidpi != group.modes.end(), has_one_to_one = one_to_one != group.modes.end();
    const auto offer = [&](ResolutionVariant variant, int scale) {
        const bool exact = width == preset.width && height == preset.height;
        return ResolutionOffer{.name = exact ? QString::fromUtf16(preset.name) : QString(),
                               .choice = {.display_index = report.display_index,
                                          .width = width,
                                          .height = height,
                                          .variant = variant},
                               .sent_width = scale * width,
                               .sent_height = scale * height,
                               .approximate = true};
    };
    if (!report.current_hidpi) {  // an older host, which selects the variant on its own
        if (has_hidpi)
            offers.push_back(offer(ResolutionVariant::Hidpi, 2));
        else if (has_one_to_one)
            offers.push_back(offer(ResolutionVariant::OneToOne, 1));
        return;
    }
    if (has_hidpi) {
        ResolutionOffer sharp = offer(ResolutionVariant::Hidpi, 2);
        if (hidpi->pixel_width >= 1 && hidpi->pixel_height >= 1) {
            sharp.sent_width = hidpi->pixel_width;
            sharp.sent_height = hidpi->pixel_height;
            sharp.approximate = false;
        }
        sharp.show_variant = has_one_to_one;
        offers.push_back(sharp);
    }
    if (has_one_to_one) {
        ResolutionOffer plain = offer(ResolutionVariant::OneToOne, 1);
        plain.approximate = false;
        plain.show_variant = has_hidpi;
        plain.choice.request_hidpi = false;
        offers.push_back(plain);
    }
}

}  // namespace

std::vector<ResolutionOffer> build_resolution_offers(const bridge::SupportedResolutions& report) {
    const std::vector<Group> groups = groups_of(report.modes);
    constexpr int kTooFar = std::numeric_limits<int>::max();
    std::vector<ResolutionOffer> offers;
    for (const Preset& preset : kPresets) {
        const auto distance = [&](const Group& group) {
            // NOLINTNEXTLINE(clang-analyzer-core.NonNullParamChecker): a reference is never null
            return nearest_preset(group.height) == &preset ? group.distance(preset) : kTooFar;
        };
        const auto best = std::ranges::min_element(groups, {}, distance);
        if (best != groups.end() && distance(*best) != kTooFar) add_offers(*best, preset, report, offers);
    }
    return offers;
}

bool is_current_mode(const ResolutionOffer& offer, const DisplayModeSnapshot& current) {
    return offer.choice.width == current.width && offer.choice.height == current.height &&
           (current.variant ? offer.choice.variant == current.variant : !offer.show_variant);
}

bool can_restore_original(const bridge::SupportedResolutions& report) {
    if (report.original_width < 1 || report.original_height < 1) return false;
    return report.original_width != report.current_width || report.original_height != report.current_height ||
           (report.current_hidpi && report.original_hidpi && report.current_hidpi != report.original_hidpi);
}

QString format_resolution(int width, int height, bool approximate) {
    return QString("%1%2×%3").arg(approximate ? "≈" : "").arg(width).arg(height);
}

QString variant_name(ResolutionVariant variant) {
    return variant == ResolutionVariant::Hidpi ? "HiDPI" : "1:1";
}

LocalizedText offer_label(const ResolutionOffer& offer) {
    QString mode = format_resolution(offer.choice.width, offer.choice.height);
    if (!offer.name.isEmpty()) mode.prepend(offer.name + " ");
    if (offer.show_variant) mode += " " + variant_name(offer.choice.variant);
    return {kSends, {mode, format_resolution(offer.sent_width, offer.sent_height, offer.approximate)}};
}

LocalizedText current_mode_label(const DisplayModeSnapshot& current,
                                 const std::vector<ResolutionOffer>& offers) {
    const auto offered =
        std::ranges::find_if(offers, [&](const auto& offer) { return is_current_mode(offer, current); });
    if (offered != offers.end()) return offer_label(*offered);
    QString mode = format_resolution(current.width, current.height);
    if (current.variant) mode += " " + variant_name(*current.variant);
    if (current.pixel_width < 1) return LocalizedText(mode);
    return {kSends, {mode, format_resolution(current.pixel_width, current.pixel_height, current.inferred)}};
}

}  // namespace quillomar::app
