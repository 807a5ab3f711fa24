#include "app/ui/session/diagnostics_overlay.h"

#include <QEvent>
#include <QPainter>
#include <cmath>

#include "app/core/session/session_figures.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kTitleText{u"CLIENT STATS", u"客户端统计", u"用戶端統計"};

constexpr int kWidth = 260, kFromEdge = 12;
constexpr double kPadding = 10, kLabelWidth = 88, kRowSpacing = 2, kTileSpacing = 6, kTileHeight = 22;
constexpr TextStyle kValue{11, 400, true};
constexpr QColor kBackground{0x14, 0x14, 0x17, 0xD0}, kAmber{0xFF, 0xB3, 0x40};

struct Line {
    QString label;
    QString value;
    QColor colour;
    QPointF at = {};

    double indent() const { return kPadding + (label.isEmpty() ? 0 : kLabelWidth); }
    double width() const { return kWidth - kPadding - indent(); }
    int max_lines() const { return label.isEmpty() ? 0 : 2; }
    double height() const { return paragraph_size(value, kValue, width(), max_lines()).height(); }
};

struct Tile {
    QString value;
    QString unit;
    QPointF at = {};

    double width() const {
        const double text = text_width(value, kValue) + (unit.isEmpty() ? 0 : 4 + text_width(unit, kCaption));
        return std::ceil(text) + 2 * 8;
    }
};

std::vector<Line> lines_of(const DiagnosticsReport& report) {
    std::vector<Line> lines;
    lines.reserve(report.rows.size() + report.notices.size());
    for (const auto& row : report.rows) lines.push_back({row.label.to_string(), row.value, kMediaForeground});
    for (const auto& notice : report.notices)
        lines.push_back({{}, notice.text, notice.is_warning ? kAmber : kMediaDimForeground});
    return lines;
}

/// Places the lines below the title. Starts a new column if the height would exceed `max_height`. Returns the
/// total size.
QSizeF place_lines(std::vector<Line>& lines, double max_height) {
    const double first = kPadding + line_height(kSmall) + 4;
    QPointF at(0, first);
    double lowest = first;
    for (Line& line : lines) {
        const double height = line.height();
        if (at.y() > first && at.y() + height + kPadding > max_height) at = {at.x() + kWidth, first};
        line.at = at;
        at.ry() += height + kRowSpacing;
        lowest = std::max(lowest, at.y());
    }
    return {at.x() + kWidth, lowest - kRowSpacing + kPadding};
}

/// Creates the tiles and places them in as many rows as necessary.
std::vector<Tile> tiles_of(const RemoteSession& session) {
    const auto& stats = *session.statistics();
    std::vector<Tile> tiles{{QString::number(shown_fps(stats, session.rates()), 'f', 0), "fps"},
                            {format_latency_ms(stats.latency_us), "ms"},
                            {QString::number(stats.rx_kbps / 1000, 'f', 1), "Mbps"},
                            {QString("%1×%2").arg(stats.width).arg(stats.height), {}}};
    QPointF at;
    for (Tile& tile : tiles) {
        if (at.x() > 0 && at.x() + tile.width() > kWidth) at = {0, at.y() + kTileHeight + kTileSpacing};
        tile.at = at;
        at.rx() += tile.width() + kTileSpacing;
    }
    return tiles;
}

void draw_line(QPainter& painter, const Line& line) {
    const QPointF& at = line.at;
    if (!line.label.isEmpty())
        draw_text(painter, QRectF(at.x() + kPadding, at.y(), kLabelWidth - 4, line_height(kValue)),
                  line.label, kCaption, kMediaDimForeground);
    draw_paragraph(painter, QRectF(at.x() + line.indent(), at.y(), line.width(), line.height()), line.value,
                   kValue, line.colour, Qt::AlignLeft, line.max_lines());
}

void draw_tile(QPainter& painter, const Tile& tile) {
    const QRectF box(tile.at, QSizeF(tile.width(), kTileHeight));
    draw_box(painter, box, kControlRadius, kBackground, kMediaEdge);
    draw_text(painter, box.adjusted(8, 0, 0, 0), tile.value, kValue, kMediaAccent);
    draw_text(painter, box.adjusted(0, 0, -8, 0), tile.unit, kCaption, kMediaDimForeground, Qt::AlignRight);
}

}  // namespace

DiagnosticsOverlay::DiagnosticsOverlay(QWidget* picture, const RemoteSession& session)
    : QWidget(picture), session_(session) {
    setObjectName("diagnostics-overlay");
    setAttribute(Qt::WA_TransparentForMouseEvents);
    picture->installEventFilter(this);
    connect(&session, &RemoteSession::changed, this, &DiagnosticsOverlay::refresh);
    refresh();
}

void DiagnosticsOverlay::set_requested(bool requested) {
    requested_ = requested;
    refresh();
}

void DiagnosticsOverlay::refresh() {
    setVisible(requested_ && session_.statistics());
    if (isHidden()) return;
    const AdaptiveResolution& adaptive = session_.adaptive_resolution();
    const auto& resolutions = session_.display_resolution.supported_resolutions();
    const DiagnosticsReport report = diagnostics_report({
        .stats = *session_.statistics(),
        .rates = session_.rates(),
        .path = session_.display_path(),
        .transmit_mode = adaptive.mode(),
        .requested_dimension = session_.max_dimension(),
        .view_pixels = adaptive.view_pixels(),
        .display_mode = resolutions ? current_display_mode(*resolutions) : std::nullopt,
    });
    const std::vector<Tile> tiles = tiles_of(session_);
    const double below = kTileSpacing + tiles.back().at.y() + kTileHeight;
    std::vector<Line> lines = lines_of(report);
    const QSizeF panel = place_lines(lines, parentWidget()->height() - 2 * kFromEdge - below);

    const QSize size = QSizeF(panel.width(), std::ceil(panel.height() + below)).toSize();
    drawn_ = QPixmap(size * devicePixelRatioF());
    drawn_.setDevicePixelRatio(devicePixelRatioF());
    drawn_.fill(Qt::transparent);
    QPainter painter(&drawn_);
    draw_box(painter, QRectF({}, panel), kCardRadius, kBackground, kMediaEdge);
    draw_text(painter, QRectF(kPadding, kPadding, kWidth, line_height(kSmall)),
              LocalizedText(kTitleText).to_string(), {11, kSemibold}, kMediaForeground);
    for (const Line& line : lines) draw_line(painter, line);
    painter.translate(0, panel.height() + kTileSpacing);
    for (const Tile& tile : tiles) draw_tile(painter, tile);
    painter.end();
    setGeometry({{kFromEdge, parentWidget()->height() - kFromEdge - size.height()}, size});
    update();
}

bool DiagnosticsOverlay::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize) refresh();
    return false;
}

void DiagnosticsOverlay::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

void DiagnosticsOverlay::paintEvent(QPaintEvent*) { QPainter(this).drawPixmap(0, 0, drawn_); }

}  // namespace quillomar::app
