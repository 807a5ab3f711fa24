#pragma once

#include <QSize>
#include <vector>

#include "app/core/common/localized_text.h"
#include "app/core/session/display_mode.h"
#include "app/core/session/remote_session.h"

namespace quillomar::app {

/// A session's diagnostics, as shown to the user.
struct DiagnosticsReport {
    struct Row {
        LocalizedText label;
        QString value;
    };
    struct Notice {
        QString text;
        bool is_warning = false;
        bool operator==(const Notice&) const = default;
    };
    std::vector<Row> rows;
    std::vector<Notice> notices;
};

/// The data that a report is generated from.
struct DiagnosticsSources {
    bridge::VideoReceiveStats stats = {};
    std::optional<FrameRates> rates = {};
    DisplayPathSnapshot path = {};
    TransmitResolutionMode transmit_mode{};
    int requested_dimension = 0;
    std::optional<QSize> view_pixels = {};
    std::optional<DisplayModeSnapshot> display_mode = {};
};
DiagnosticsReport diagnostics_report(const DiagnosticsSources& sources);

}  // namespace quillomar::app
