#include "app/core/settings/transmit_resolution_store.h"

namespace quillomar::app {

void TransmitResolutionStore::set_transmit_resolution_mode(TransmitResolutionMode mode) {
    const bool changes = mode != file_.get().mode;
    file_.set({mode});
    if (changes) Q_EMIT changed();
}

}  // namespace quillomar::app
