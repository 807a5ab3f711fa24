#pragma once

#include <deque>

#include "base/channel.h"
#include "base/http.h"
#include "base/thread.h"
#include "pop/report/report_documents.h"
#include "pop/reporting_settings.h"

namespace quillomar::pop {

/// Sends reports to the reporting API on a separate thread. Sessions are sent in batches, and again until the
/// API has accepted them. A heartbeat that can't be sent is dropped.
class ApiReporter final : public Reporter {
 public:
    static std::expected<std::unique_ptr<ApiReporter>, base::IoError> start(const ApiReporting& settings,
                                                                            std::string region);

    bool enabled() const override { return true; }
    void send(Report&& report) override;
    void shut_down() override;

 private:
    struct SessionEvent {
        std::string session_key;
        std::string document;
        int errors = 0;
    };

    ApiReporter(const ApiReporting& settings, std::string region);
    void run(const std::stop_token& stop);
    void process(Report&& report, const std::stop_token& stop);
    void post_heartbeat(const Heartbeat& heartbeat, const std::stop_token& stop);
    bool post_sessions(const std::stop_token& stop);
    void settle(const SessionResults& answer);
    /// Returns the body of the answer if the API has accepted the document. Otherwise starts a pause, which
    /// is longer after each failure.
    std::optional<std::string> post(std::string_view what, std::string document, const std::stop_token& stop);
    void back_off();
    Instant next_post() const;

    static constexpr std::size_t kMaxReports = 4096;

    const std::string url_;
    const ReportingRelay relay_;
    base::HttpClient http_;
    base::Channel<Report> reports_{kMaxReports};
    std::atomic<std::uint64_t> drops_ = 0;

    // Used only by the thread
    std::string token_;
    std::deque<SessionEvent> events_;
    Instant last_post_;
    Instant paused_until_;
    int failures_ = 0;  // since the last success

    base::Thread thread_;
};

}  // namespace quillomar::pop
