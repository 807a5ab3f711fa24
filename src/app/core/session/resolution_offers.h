#pragma once

#include <vector>

#include "app/core/common/localized_text.h"
#include "app/core/session/display_resolution_request.h"

/// Selects the modes of a remote display that the user can choose from, and names them.
namespace quillomar::app {

struct ResolutionOffer {
    QString name;  ///< such as "4K"; empty if the size is only similar to a named one
    ResolutionChoice choice;
    int sent_width = 0;  ///< size of the resulting stream
    int sent_height = 0;
    bool approximate = false;   ///< true if that size is an estimate
    bool show_variant = false;  ///< true if both variants of this size are offered
};
/// Returns up to two offers per named size, in the order of the names.
std::vector<ResolutionOffer> build_resolution_offers(const bridge::SupportedResolutions& report);

bool is_current_mode(const ResolutionOffer& offer, const DisplayModeSnapshot& current);
/// Returns true if the display isn't in its original mode.
bool can_restore_original(const bridge::SupportedResolutions& report);

QString format_resolution(int width, int height, bool approximate = false);
QString variant_name(ResolutionVariant variant);
LocalizedText offer_label(const ResolutionOffer& offer);
LocalizedText current_mode_label(const DisplayModeSnapshot& current,
                                 const std::vector<ResolutionOffer>& offers);

}  // namespace quillomar::app
