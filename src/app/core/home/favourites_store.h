#pragma once

#include <QObject>
#include <set>

#include "app/core/common/settings_file.h"

namespace quillomar::app {

/// The devices that the user has marked as favourites. Stored on this computer, for all accounts together.
class FavouritesStore : public QObject {
    Q_OBJECT
 public:
    FavouritesStore();

    /// Returns the ids of the devices.
    const std::set<std::string>& favourites() const { return favourites_; }
    void toggle_favourite(const std::string& id);

 Q_SIGNALS:
    void changed();

 private:
    struct Saved {
        std::vector<std::string> device_ids;  // sorted
        JSON_RECORD(Saved, or_default(device_ids))
    };

    SettingsFile<Saved> file_{"home-favourites.json"};
    std::set<std::string> favourites_;
};

}  // namespace quillomar::app
