#pragma once

#include <vector>

#include "app/core/common/words.h"
#include "app/core/session/display_resolution_request.h"

/// The modes of a remote display that people are offered, by names that they know.
namespace quillomar::app {

struct ResolutionOffer {
    QString name;  ///< such as "4K"; empty if the size only comes close to one with a name
    ResolutionChoice choice;
    int sent_width = 0;  ///< the size that the host will stream
    int sent_height = 0;
    bool approximate = false;   ///< that size is an estimate
    bool show_variant = false;  ///< this size is offered in both variants
};
/// At most two for each name, in the order of the names.
std::vector<ResolutionOffer> build_resolution_offers(const bridge::SupportedResolutions& report);

bool is_current_mode(const ResolutionOffer& offer, const DisplayModeSnapshot& current);
/// Whether the display runs in another mode than it did before anybody switched it.
bool can_restore_original(const bridge::SupportedResolutions& report);

QString format_resolution(int width, int height, bool approximate = false);
QString variant_name(ResolutionVariant variant);
Words offer_label(const ResolutionOffer& offer);
Words current_mode_label(const DisplayModeSnapshot& current, const std::vector<ResolutionOffer>& offers);

}  // namespace quillomar::app
