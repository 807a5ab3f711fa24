/*
 * Runs saving, loading and logout against real files in a temporary folder and checks both the
 * returned error kinds and the files left behind. The login file has companions with the same name
 * plus a suffix, such as the key, the lock and the marker of a logout, and many tests change one
 * of them to see how the next load reacts. Loading can itself remove or rewrite these files, so
 * the order of the checks matters. One test forks a process and kills it between changes of file
 * names to show that an interrupted save leaves a usable state.
 */
#include "client/account/saved_login.h"

#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include "base/base64.h"
#include "base/stored_file.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/account/login_companions.h"
#include "client/account/login_file.h"
#include "crypto/aes_gcm.h"

namespace quillomar::client {
namespace {

namespace fs = std::filesystem;
using Kind = AccountError::Kind;

// The text ends up in both tokens, so "1" gives "access 1" and "refresh 1". Different texts
// therefore make sessions that compare as different.
AccountSession session_with(const std::string& token) {
    return {"https://example.com", "access " + token, "refresh " + token, {}};
}
const AccountSession kSignedOut{"https://example.com"};

/// Returns true if the system call renames, creates or removes a file name.
bool changes_names(std::uint64_t call) {
    // Writes to an open file aren't counted. What matters is when a finished file appears under
    // its name or vanishes from it.
    switch (call) {
        case SYS_renameat2:
        case SYS_linkat:
        case SYS_unlinkat:
#ifdef SYS_rename  // missing on newer architectures
        case SYS_rename:
        case SYS_link:
        case SYS_unlink:
#endif
            return true;
        default: return false;
    }
}

/// Runs `action` in a separate process, and kills it just before it changes a file name for the `change`th
/// time, counted from 0. Returns false if there are fewer changes.
bool killed_before(int change, const std::function<void()>& action) {
    // The child gets a copy of the test's memory but works on the same folder, so its changes to
    // files are all that the parent sees of the action.
    const pid_t child = ::fork();
    if (child == 0) {
        ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        ::raise(SIGSTOP);
        // The action starts only after the parent has seen the stop and set its options, so no
        // system call of the action is missed. Ending with _exit skips the destructors of the
        // fixture that fork has copied.
        action();
        ::_exit(0);
    }
    // This wait takes the SIGSTOP that the child sends to itself. The kill option set next makes
    // sure that a stopped child doesn't outlive the test process.
    int status = 0;
    ::waitpid(child, &status, 0);
    ::ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_EXITKILL | PTRACE_O_TRACESYSGOOD);
    // Each round lets the child run to its next stop, which is usually the start or the end of a
    // system call.
    while (true) {
        ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
        ::waitpid(child, &status, 0);
        // The child is gone, so the action came to its end before the wanted change was reached.
        if (!WIFSTOPPED(status)) return false;
        __ptrace_syscall_info info{};
        ::ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof info, &info);
        // A system call stops the child at its entry and again at its exit. Counting only entries
        // avoids counting a change twice, and at the entry the change hasn't happened yet.
        const bool is_change = info.op == PTRACE_SYSCALL_INFO_ENTRY && changes_names(info.entry.nr);
        // The counter goes down only for changes, because || skips the second part for other
        // stops. With 2, the first two changes are let through and the child is killed before the
        // third.
        if (!is_change || change-- > 0) continue;
        ::kill(child, SIGKILL);
        ::waitpid(child, &status, 0);
        return true;
    }
}

// Gives each test an empty folder of its own and a login path in it, with helpers to read and
// forge the files around that path.
class SavedLogin : public ::testing::Test {
 protected:
    // A key set in the environment of the test run would be used in place of the key file, which
    // these tests inspect and replace.
    SavedLogin() { environment.unset("QUILLOMAR_ACCOUNT_SESSION_KEY"); }

    // Appends to the whole file name instead of replacing the extension: ".key" gives
    // "account-session.json.key".
    fs::path beside(const char* suffix) const { return file.string() + suffix; }
    // A missing file also gives an empty text, so tests that care about the difference check
    // fs::exists as well.
    std::string content() const { return base::read_text_file(file, 1 << 16).value_or(""); }
    // A failed ASSERT_TRUE leaves only this helper. The test is marked as failed but goes on.
    void write(const fs::path& path, std::string_view text) const {
        ASSERT_TRUE(base::store_file(path, bytes_of(text)));
    }
    /// Writes a login in the format of older clients.
    void write_version_1(const std::string& plaintext) const {
        const crypto::Secret32 key;
        const crypto::Nonce nonce{};
        // The key file holds the key as Base64 text with a line break at its end.
        write(beside(".key"), base::to_base64(key.view()) + "\n");
        // The label is authenticated along with the ciphertext, so this has to be the exact text
        // that the reader of version 1 expects.
        const Bytes sealed = crypto::aes_gcm_seal(
            key, nonce, bytes_of("quillomar-client-core/account-session/v1"), bytes_of(plaintext));
        write(file, R"({"version":1,"nonce":")" + base::to_base64(nonce) + R"(","ciphertext":")" +
                        base::to_base64(sealed) + R"("})");
    }
    // Returns std::nullopt if the login could be loaded. This is more than a query: a load may
    // remove the login, so a second call can give another result.
    std::optional<Kind> load_error() const {
        const auto restored = load_session_reporting(file);
        return restored.session ? std::nullopt : std::optional(restored.session.error().kind);
    }

    // The folder has to be declared before the path, which is built from it during construction.
    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
    const fs::path file = folder / "account-session.json";
};

TEST_F(SavedLogin, IsEncryptedAndRestored) {
    EXPECT_EQ(load_error(), Kind::NoSessionFile);
    ASSERT_TRUE(save_session(session_with("1"), file));
    // Pins the start of the file byte for byte. Other tests replace parts of this text and depend
    // on its spacing.
    EXPECT_TRUE(content().starts_with("{\n  \"version\": 2,\n  \"nonce\": \""));
    EXPECT_EQ(content().find("access"), std::string::npos);
    // Saving also creates the key, the lock and the version marker, and all of them may be read
    // and written by their owner only.
    for (const fs::path& secret : {file, beside(".key"), beside(".lock"), beside(".v2-only")}) {
        EXPECT_EQ(fs::status(secret).permissions(), fs::perms(0600)) << secret;
    }
    const RestoredLogin restored = load_session_reporting(file);
    EXPECT_EQ(restored.session, session_with("1"));
    EXPECT_FALSE(restored.had_legacy_seed);

    // Being unable to open the login with the current key isn't taken as damage, so the file must
    // survive the failed load.
    environment.set("QUILLOMAR_ACCOUNT_SESSION_KEY", "another key");
    EXPECT_EQ(load_error(), Kind::SessionStoreInaccessible);
    EXPECT_TRUE(fs::exists(file)) << "with the right key it can still be read";
}

TEST_F(SavedLogin, IsDeletedByALogout) {
    ASSERT_TRUE(save_session(session_with("2"), file));
    // Both files are needed to bring the login back later in a form that could be decrypted.
    const std::string old = content(), key = base::read_text_file(beside(".key"), 100).value();
    EXPECT_EQ(discard_session_file_reporting(file), std::vector<std::string>());
    EXPECT_FALSE(fs::exists(file));
    EXPECT_FALSE(fs::exists(beside(".key")));
    EXPECT_EQ(load_error(), Kind::NoSessionFile);

    // An older client that is still running writes the login again.
    write(file, old);
    // With its key restored the login is intact again, so the earlier logout is what makes the
    // load remove it.
    write(beside(".key"), key);
    EXPECT_EQ(load_error(), Kind::SessionFileRemoved);
    EXPECT_FALSE(fs::exists(file));
    // The marker of the logout must not block a login that is saved after it.
    ASSERT_TRUE(save_session(session_with("3"), file));
    EXPECT_EQ(load_session_reporting(file).session, session_with("3"));
}

TEST_F(SavedLogin, LogoutReportsFilesItCannotRemove) {
    // A folder with something in it can't be removed like a file, which makes the removal fail
    // without depending on permissions.
    fs::create_directories(beside(".key") / "x");
    // A key that stays behind is reported as a message, while a login file that stays behind makes
    // the whole logout an error.
    EXPECT_EQ(discard_session_file_reporting(file),
              std::vector{"key file not removed: " + beside(".key").string()});
    fs::create_directories(file / "x");
    EXPECT_EQ(discard_session_file_reporting(file).error(),
              (AccountError{Kind::LocalLogoutIncomplete, file.string()}));
    // The logout is recorded even though the login couldn't be removed, so that a later load can
    // still tell that it is outdated.
    EXPECT_TRUE(fs::exists(beside(".logged-out")));
}

TEST_F(SavedLogin, OnlyUnusableFilesAreRemoved) {
    ASSERT_TRUE(save_session(session_with("4"), file));
    const std::string good = content();
    // Works on a copy of the good login. The searched text has to occur in it, since
    // std::string::replace throws for a position past the end.
    const auto replaced = [&](std::string_view from, std::string_view to) {
        return std::string(good).replace(good.find(from), from.size(), to);
    };
    struct Case {
        std::string text;
        Kind error;
    };
    // An unknown version 3 is kept, as another client may be able to read it. Version 2 content
    // labelled as version 1, a nonce that is four characters too long and an empty file are of no
    // use to any client and are removed.
    const Case cases[] = {
        {replaced("\"version\": 2", "\"version\": 3"), Kind::SessionStoreInaccessible},
        {replaced("\"version\": 2", "\"version\": 1"), Kind::SessionFileRemoved},
        {replaced("\"nonce\": \"", "\"nonce\": \"AAAA"), Kind::SessionFileRemoved},
        {"", Kind::SessionFileRemoved},
    };
    const std::string key = base::read_text_file(beside(".key"), 100).value();
    for (const Case& c : cases) {
        write(file, c.text);
        // The load of the previous case may have removed the key together with the login, so it is
        // written again for each case.
        write(beside(".key"), key);
        const bool is_kept = c.error == Kind::SessionStoreInaccessible;
        EXPECT_EQ(load_error(), c.error) << c.text;
        EXPECT_EQ(fs::exists(file), is_kept);
        EXPECT_EQ(fs::exists(beside(".key")), is_kept);
    }

    // A folder in place of the key can't be read by any user, not even root.
    write(file, good);
    // The folder can't be created while the key file still has that name.
    fs::remove(beside(".key"));
    fs::create_directory(beside(".key"));
    EXPECT_EQ(load_error(), Kind::SessionStoreInaccessible);
    EXPECT_EQ(content(), good);
    // Saving must fail here as well, without touching the old login, which could be read again
    // once its key is back.
    EXPECT_EQ(save_session(session_with("5"), file).error().kind, Kind::NetworkError);
    EXPECT_EQ(content(), good);
}

TEST_F(SavedLogin, OversizedLoginDoesntReplaceTheSavedOne) {
    ASSERT_TRUE(save_session(session_with("kept"), file));
    // Both tokens contain the 1,048,576 characters, so the session is over 2 MiB. It has to be
    // refused before the old file is replaced.
    EXPECT_EQ(save_session(session_with(std::string(1 << 20, 'x')), file).error().kind, Kind::NetworkError);
    EXPECT_EQ(load_session_reporting(file).session, session_with("kept"));
}

TEST_F(SavedLogin, ReplacesAnOrphanedKey) {
    // The key has 33 bytes instead of 32 and no login beside it. Nothing depends on it, so saving
    // may replace it.
    write(beside(".key"), base::to_base64(Bytes(33)));
    ASSERT_TRUE(save_session(session_with("6"), file));
    EXPECT_EQ(load_session_reporting(file).session, session_with("6"));
}

TEST_F(SavedLogin, SeedStoredByOldClientsIsRemoved) {
    write_version_1(R"({"base_url":"https://example.com","access_token":"old","mfa_secret":"seed"})");
    const RestoredLogin restored = load_session_reporting(file);
    EXPECT_EQ(restored.session->access_token, "old");
    EXPECT_TRUE(restored.had_legacy_seed);
    EXPECT_TRUE(fs::exists(beside(".totp-rebind-required")));
    // Reads the file without the loading logic, to show that the load has rewritten it as version
    // 2 and dropped the seed on disk, not just in its result.
    const auto stored = read_stored_session_versioned(file);
    EXPECT_EQ(stored->value().version, 2);
    EXPECT_FALSE(stored->value().has_legacy_seed);

    write_version_1(R"({"base_url":"https://example.com","access_token":"old","mfa_secret":"seed"})");
    const RestoredLogin again = load_session_reporting(file);
    EXPECT_EQ(again.session.error().kind, Kind::LegacySessionRemoved) << "version 1 is no longer accepted";
    // The seed is reported even if the session is refused, so the caller learns of it in both
    // cases.
    EXPECT_TRUE(again.had_legacy_seed);
}

TEST_F(SavedLogin, IsntTouchedWhileAnotherProcessHoldsTheLock) {
    // A load that got the lock would remove this content, so finding it unchanged proves that
    // nobody went past the lock.
    write(file, "damaged");
    const auto lock = lock_login_file(file);
    ASSERT_TRUE(lock);
    // The three calls wait at the same time, so the test takes about one wait limit of 5 seconds
    // instead of three. The lock also keeps out other threads of the process that holds it, which
    // is why threads can play the other clients.
    std::vector<std::thread> waiting;
    waiting.emplace_back([&] { EXPECT_EQ(load_error(), Kind::SessionLockUnavailable); });
    waiting.emplace_back([&] {
        EXPECT_EQ(save_session(session_with("7"), file).error().message(),
                  "session store is busy or cannot be locked: held by another Quillomar process for longer "
                  "than the "
                  "wait limit");
    });
    waiting.emplace_back([&] {
        const auto logout = discard_session_file_reporting(file);
        EXPECT_TRUE(logout.error().message().ends_with("wait limit; retry)")) << logout.error().message();
    });
    for (std::thread& thread : waiting) thread.join();
    EXPECT_EQ(content(), "damaged");
    // A logout that didn't get the lock must not leave its marker, or the login would later count
    // as logged out.
    EXPECT_FALSE(fs::exists(beside(".logged-out")));
}

TEST_F(SavedLogin, SurvivesAKillDuringSaving) {
    const AccountSession old = session_with("old"), fresh = session_with("new");
    struct Case {
        const char* before;
        std::function<void()> prepare;
        bool had_login;
    };
    // The flag tells if a usable login exists before the save. After a logout there is none, just
    // as in an empty folder.
    const Case cases[] = {
        {"nothing", [] {}, false},
        {"a login", [&] { write_login_file(file, old).value(); }, true},
        {"a version 1 login", [&] { write_version_1(base::write_json(old)); }, true},
        {"a logout", [&] { discard_session_file_reporting(file).value(); }, false},
    };
    for (const Case& c : cases) {
        bool is_killed = true;
        // Kills the save before its first change, then before its second and so on. The last round
        // is the one in which the save runs to its end.
        for (int change = 0; is_killed; ++change) {
            // Markers and keys of the previous round would change the outcome, so each round
            // starts from an empty folder.
            for (const auto& entry : fs::directory_iterator(folder.path())) fs::remove_all(entry);
            c.prepare();
            is_killed = killed_before(change, [&] { (void)write_login_file(file, fresh); });

            const AccountResult<AccountSession> restored = load_session_reporting(file).session;
            // With a login before, either the old or the new one must load. Without one, it must
            // be the new one or a plain "no file", so a half-finished save may not show up as
            // damage.
            const bool is_intact = restored ? restored == fresh || (c.had_login && restored == old)
                                            : !c.had_login && restored.error().kind == Kind::NoSessionFile;
            EXPECT_TRUE(is_intact) << "after " << c.before << ", before change " << change << ": "
                                   << (restored ? "another login" : restored.error().message());
        }
    }
}

TEST(SessionCompanions, OnlyOneClientUsesAFolder) {
    testing::TemporaryFolder folder;
    // The folder doesn't exist yet and is created by the call. The result has to stay alive, since
    // the checks below need the lock to be held.
    const auto held = acquire_instance_lock(folder / "new", 0s);
    ASSERT_TRUE(held);
    EXPECT_EQ(fs::status(folder / "new").permissions(), fs::perms::owner_all);
    EXPECT_EQ(acquire_instance_lock(folder / "new", 0s).error().kind, Kind::AnotherInstanceRunning);
    // The lock file is used as a folder here, so the path can't be created. This must not be
    // mistaken for another running client.
    EXPECT_EQ(acquire_instance_lock(folder / "new/client-instance.lock/x", 0s).error().kind,
              Kind::SessionStoreInaccessible);
}

TEST(SessionCompanions, SessionPathNeedsAFileName) {
    // The names of the lock and the other companions are built from the file name, which "/"
    // doesn't have.
    EXPECT_EQ(save_session({"", "nameless"}, "/").error().message(),
              "session store is busy or cannot be locked: lock file cannot be opened: session path needs a "
              "file name");
    EXPECT_EQ(write_logged_out_tombstone("/").error().message(),
              "decode error: session path needs a file name");
    // There is nothing to compare here. The call just has to return for such a path.
    write_totp_rebind_marker("/");
}

}  // namespace
}  // namespace quillomar::client
