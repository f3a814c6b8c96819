// GIO and Qt both use the word "signals", so this file does without Qt's.
#undef signals
#include <gio/gio.h>
// The GIO header has been read by now, so the word gets its Qt meaning back for the Qt headers
// that come in below.
#define signals Q_SIGNALS

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <semaphore>
#include <thread>

#include "app/core/file_jobs.h"
#include "common/base/users_trash.h"
#include "common/files/disk_names.h"
#include "common/files/folded_names.h"
#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/files/times.h"
#include "common/files/trash.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/session_bus.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "engine/dialogs/questions.h"

namespace {

namespace fs = std::filesystem;

// Gives the job's total for the progress in bytes. A folder is walked and its regular files are
// summed, while links met inside count nothing, since they are copied as links. A source that is
// itself a link is not walked: a link to a folder gives 0, one to a file gives the size of that
// file. An error in the walk ends it with what was summed so far.
uint64_t sizeOf(const fs::path& path) {
    std::error_code ignored;
    if (fs::is_symlink(path, ignored) || !fs::is_directory(path, ignored)) {
        return fs::is_regular_file(path, ignored) ? fs::file_size(path, ignored) : 0;
    }
    uint64_t bytes = 0;
    for (fs::recursive_directory_iterator i(path, fs::directory_options::skip_permission_denied, ignored), end;
         i != end && !ignored; i.increment(ignored)) {
        std::error_code gone;
        if (i->is_regular_file(gone) && !i->is_symlink(gone)) bytes += i->file_size(gone);
    }
    return bytes;
}

// stat follows links, so a link is described by the file it leads to. Where stat fails, the item
// has size 0 and NoTime. mayReplace compares two such items to see which is newer and whether the
// one in the way has changed.
ZelborItem itemOf(const std::string& path) {
    struct stat status = {};
    if (stat(path.c_str(), &status) != 0) return {path.c_str(), 0, NoTime};
    return {path.c_str(), static_cast<uint64_t>(status.st_size), WriteTimeOf(status)};
}

// One job on its worker.
class Run {
public:
    Run(QWidget* owner, FileJob job, const FileJobOptions& options, CMyAnimate& progress)
        : m_owner(owner),
          m_moves(job == FileJob::Move),
          m_options(options),
          m_progress(progress),
          m_existing(options.existing) {}

    FileJobResult result;
    // CopyFileWithProgress sets this after the target's folder is made and before the first
    // transfer, because placeIn and ownPlace both decide by it.
    DiskRules rules = DiskRules::Unix;  // of the disk that everything goes to

    // What that disk does not take in names is replaced.
    fs::path placeIn(const fs::path& folder, const fs::path& source) const {
        // Just the last part of the source is cleaned, so the folder stays as given. Where
        // SanitizeExtractPath has no value to give, the name is kept as it is.
        const std::string name = source.filename();
        return folder / SanitizeExtractPath(name, rules).value_or(name);
    }

    // False when the item, or anything in it, did not arrive. Then the source stays.
    bool transfer(const fs::path& source, const fs::path& wanted) {
        // A cancel adds no failure. The false alone reaches CopyFileWithProgress, where it makes
        // the job incomplete and so cancelled.
        if (m_progress.cancelled()) return false;
        m_progress.setText(source);
        std::error_code trouble;
        // The status is that of a link itself, not of what it leads to. So a link to a folder goes
        // on to put like a file and is not walked.
        const fs::file_status status = fs::symlink_status(source, trouble);
        if (trouble) return fail(source, trouble);
        if (fs::is_directory(status)) return transferFolder(source, wanted);
        const fs::path target = ownPlace(source, wanted);
        bool replaces = false, isPut = false;
        do {  // what appears there while a long copy runs has to be asked about, too
            replaces = IsThere(target);
            if (replaces && !mayReplace(source, target)) return false;
            // If nothing was there but put meets file_exists, somebody made the file in between.
            // The next pass then finds it, sets replaces and lets mayReplace decide. A pass that
            // already replaces is the last one, whatever comes of it.
            isPut = put(source, target, replaces, status, trouble);
        } while (!isPut && !replaces && trouble == std::errc::file_exists && !m_progress.cancelled());
        if (!isPut) {
            // A copy that the watch stopped is no failure of the file. Another error is still
            // noted, even if the user has cancelled by then.
            const bool isStopped = m_progress.cancelled() && trouble == std::errc::operation_canceled;
            return !isStopped && fail(source, trouble);
        }
        // Measured at the target, since after a move the source is gone. Links add 0, as they do
        // inside folders in sizeOf.
        m_done += fs::is_regular_file(fs::symlink_status(target, trouble)) ? fs::file_size(target, trouble) : 0;
        m_progress.setDone(m_done);
        return true;
    }

    // The result is false in every case, so that a caller can note the failure and leave in one
    // statement.
    bool fail(const fs::path& path, const std::error_code& reason) {
        result.failures.push_back({path, reason});
        return false;
    }

private:
    // Names that are two here may be one on that disk, as "1:2" and "1?2" or "a" and "A". Neither file replaces the
    // other.
    fs::path ownPlace(const fs::path& source, const fs::path& target) {
        if (rules != DiskRules::Windows) return target;
        const std::string name = source.filename();
        // The key is the folded target path, the value the source's name. If "1:2" and "1?2" both
        // become "1_2", the first one keeps that place, and the second finds it taken under
        // another name and gets a unique one.
        const auto [taken, isFree] = m_taken.try_emplace(FoldCase(target.native()), name);
        // The same source name may come twice, as when two folders are merged. That is an ordinary
        // meeting of two files, and mayReplace decides about it.
        if (isFree || taken->second == name) return target;
        const fs::path own = target.parent_path() / MakeUniqueName(target.parent_path(), target.filename());
        // The new place is noted as well, so that a later source whose name leads to it has to
        // give way in turn.
        m_taken.try_emplace(FoldCase(own.native()), name);
        return own;
    }

    bool transferFolder(const fs::path& source, const fs::path& target) {
        std::error_code trouble;
        // The target may not exist yet, so it is resolved as far as it does. Without resolving
        // both, a link on the way could hide that one lies in the other.
        const fs::path inner = fs::weakly_canonical(target, trouble), outer = fs::canonical(source, trouble);
        const fs::path way = inner.lexically_relative(outer);
        // From /a to /a/inner/a the way is "inner/a": it doesn't begin with "..", so the target
        // lies inside and is refused. From /a to /b it is "../b" and allowed. The folder itself
        // gives "." and is refused, too. A flat job makes no such subfolder and skips this.
        if (!m_options.flat && !way.empty() && *way.begin() != "..") {
            return fail(source, std::make_error_code(std::errc::invalid_argument));  // into itself
        }
        // Has to be asked before the folder is made, or nothing would count as new.
        const bool isNew = !IsThere(target);
        if (!m_options.flat && !MakeFolderTree(target, trouble)) return fail(target, trouble);
        std::vector<fs::path> children;  // read first: what we make must not be met again
        for (fs::directory_iterator i(source, trouble), end; !trouble && i != end; i.increment(trouble)) {
            children.push_back(i->path());
        }
        if (trouble) return fail(source, trouble);
        bool complete = true;
        for (const fs::path& child : children) {
            // In a flat job the subfolder's files go into the same target, so no name is added for
            // it. A link to a folder counts as a file here and gets a place of its own.
            const fs::path to = m_options.flat && fs::is_directory(fs::symlink_status(child, trouble))
                                    ? target
                                    : placeIn(target, child);
            // transfer runs for the remaining children even after one has failed. After a cancel
            // they return at once.
            complete &= transfer(child, to);
        }
        if (!complete) return false;
        // Comes after the children, because putting them in would change the folder's write time
        // again, and a mode without write permission could keep them out.
        if (!m_options.flat && isNew) keepFolderFacts(source, target);  // others may share one that was there
        // This removes an empty folder only. If something was saved into the source meanwhile, the
        // removal fails and the folder stays with it.
        if (m_moves && !fs::remove(source, trouble)) return fail(source, trouble);
        return true;
    }

    // Gives the folder the source's mode, with the set-id and sticky bits, and its write time. It
    // is done as far as it goes: an error here doesn't fail the job.
    static void keepFolderFacts(const fs::path& source, const fs::path& target) {
        struct stat status = {};
        std::error_code ignored;
        if (stat(source.c_str(), &status) != 0) return;
        chmod(target.c_str(), status.st_mode & 07777);
        SetFileTimes(target, WriteTimeOf(status), NoTime, ignored);
    }

    bool put(const fs::path& source, const fs::path& target, bool replace, const fs::file_status& status,
             std::error_code& trouble) const {
        // The bytes are those of the present file, so they are added to what the finished ones
        // made. m_done itself grows in transfer, once the file has arrived. A false from here asks
        // the copy to stop.
        const auto watch = [this](uint64_t bytes) {
            m_progress.setDone(m_done + bytes);
            return !m_progress.cancelled();
        };
        const bool keepsLink = m_options.followLinks;
        // With followLinks the move goes to the path behind the link, so that the link stays and
        // its file gets the new contents.
        if (m_moves) return MoveFile(source, keepsLink ? BehindLinks(target) : target, replace, trouble, watch);
        if (!fs::is_symlink(status) || m_options.followLinks)
            return CopyFile(source, target, replace, trouble, watch, m_options.rights);
        // An earlier pass of the loop in transfer may have left its file_exists in here.
        trouble.clear();
        return CopyLink(source, target, replace, trouble);
    }

    bool mayReplace(const fs::path& source, const fs::path& target) {
        std::error_code trouble;
        // Source and target can be one file by way of a link or a second hard link. This stands
        // before the choices below, so that not even All replaces a file by itself.
        if (fs::equivalent(source, target, trouble)) return fail(source, std::make_error_code(std::errc::file_exists));
        const std::string there = target, coming = source;
        const ZelborItem old = itemOf(there), young = itemOf(coming);
        // Settled without a question. Newer wants a strictly later write time, so files of the
        // same age stay. A no from here is not noted as a failure: the job can be done and yet not
        // whole.
        if (m_existing != FileJobOptions::Ask) {
            const bool isNewer = young.writeTime > old.writeTime;
            return m_existing == FileJobOptions::All || (m_existing == FileJobOptions::Newer && isNewer);
        }
        if (m_options.noQuestions) return fail(target, std::make_error_code(std::errc::file_exists));
        ZelborAnswer answer = ZelborCancel;
        const std::string question = "保存先のフォルダには既に '" + target.filename().string() + "' が存在します。";
        // The answer is written by reference and read right below, so the worker has to wait here
        // until the window has it.
        RunInWindow([&] { answer = AskOverwrite(m_owner, old, young, nullptr, question); });
        // The flag ends the whole job, not just this file. A plain No leaves this file and goes on
        // with the next.
        if (answer == ZelborCancel) m_progress.cancelFlag() = true;
        if (answer == ZelborAll) m_existing = FileJobOptions::All;
        if (answer == ZelborNewer) m_existing = FileJobOptions::Newer;
        // A Yes is for the file that the user was told of, not for what somebody has saved there since.
        const ZelborItem now = itemOf(there);
        const bool isOther = IsThere(target) && (now.size != old.size || now.writeTime != old.writeTime);
        // The second call looks at both files afresh. After Newer it decides by their times
        // without asking, as m_existing has changed. After a Yes m_existing is still Ask, so the
        // question comes once more.
        if (answer == ZelborNewer || (answer == ZelborYes && isOther)) return mayReplace(source, target);
        return answer == ZelborYes || answer == ZelborAll;
    }

    QWidget* m_owner;
    bool m_moves;
    // Held by reference, so the caller's options have to outlive the job.
    const FileJobOptions& m_options;
    CMyAnimate& m_progress;
    // A copy of the option, because an answer for all files changes it for the rest of the job.
    FileJobOptions::Existing m_existing;
    uint64_t m_done = 0;
    std::map<std::string, std::string>
        m_taken;  // places of this job's files on a disk of Windows, and their names here
};

// With GIO the file managers bring everything back, whatever its name. Qt notes the old place without the encoding that
// they expect. What is in the trash stays as it is: put there once more, it would be brought back into the trash's own
// folder, where nobody sees it.
bool moveToTrash(const std::string& path) {
    if (LiesInTrash(path)) return true;
    // The path goes in as raw bytes, so a name that is not UTF-8 reaches the trash, too.
    g_autoptr(GFile) file = g_vfs_get_file_for_path(g_vfs_get_local(), path.c_str());
    return g_file_trash(file, nullptr, nullptr);
}

// A connection for what the desktop is told of the trash. Null where nobody listens. GIO tells it something, too, and
// would wait without an end for a bus that doesn't answer: then it gets to know none.
GDBusConnection* connectToDesktop() {
    constexpr std::chrono::seconds longest(5);
    constexpr auto asClient = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    if (!IsSessionBusNamed()) return nullptr;
    g_autoptr(GCancellable) stop = g_cancellable_new();
    std::binary_semaphore hasAnswered(0);
    // Declared after the cancellable and the semaphore, so it is joined before they are destroyed.
    // An answer within five seconds ends its wait; otherwise it cancels whichever of the two calls
    // below is still waiting.
    const std::jthread limit([&] {
        if (!hasAnswered.try_acquire_for(longest)) g_cancellable_cancel(stop);
    });
    g_autofree char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, stop, nullptr);
    GDBusConnection* const bus =
        address ? g_dbus_connection_new_for_address_sync(address, asClient, nullptr, stop, nullptr) : nullptr;
    // Needed after a failure as well: without it the thread would wait out its five seconds, and
    // the return would wait for the thread.
    hasAnswered.release();
    if (!bus) {
        constexpr auto choice = "GIO_USE_VFS";  // read once
        const QByteArray before = qgetenv(choice);
        qputenv(choice, "local");
        // This call makes GIO choose its VFS while the variable says "local". It has to come
        // before the first use of the trash, and the variable can be put back right after.
        g_vfs_get_default();
        // Unset and empty are told apart, so that programs started later find the environment as
        // it was.
        if (before.isNull())
            qunsetenv(choice);
        else
            qputenv(choice, before);
    }
    return bus;
}

// Dolphin watches no trash: one that was empty when it looked stays empty there, and nothing can be restored.
void tellOfNewTrash(GDBusConnection* desktop) {
    g_dbus_connection_emit_signal(desktop, nullptr, "/", "org.kde.KDirNotify", "FilesAdded",
                                  g_variant_new("(s)", "trash:/"), nullptr);
    // Emitting only queues the signal. The connection is dropped soon after, so it has to be sent
    // out first.
    g_dbus_connection_flush_sync(desktop, nullptr, nullptr);
}

// Takes items to the trash or deletes them, one by one, and notes what stays in the failures of
// the Run. An item that fails doesn't keep the next from its turn.
class Removal {
public:
    Removal(Run& run, QWidget* owner, FileJob job, const FileJobOptions& options, const std::atomic<bool>& cancel)
        : m_run(run),
          m_owner(owner),
          m_usesTrash(job == FileJob::Trash),
          m_mayStillGo(options.mayStillGo),
          m_guardsTrash(options.guardsTrash),
          m_cancel(cancel) {
        // The answer is settled as No beforehand, so mayDelete never gets to its question.
        if (options.noQuestions) m_mayDelete = false;
    }

    // False when the user has stopped it; of a folder a part may be gone then.
    bool remove(const std::string& path, bool isLast) {
        std::error_code trouble;
        if (m_usesTrash) {
            if (m_guardsTrash && IsThere(path) && !mayGo(path)) return true;
            if (moveToTrash(path)) return true;
            // Without this the user would be asked whether to delete something that isn't there.
            if (!IsThere(path)) {
                m_run.fail(path, std::make_error_code(std::errc::no_such_file_or_directory));
                return true;
            }
            if (!mayDelete(path, isLast)) {
                m_run.fail(path, std::make_error_code(std::errc::operation_canceled));
                return true;
            }
        }
        if (m_mayStillGo && !mayGo(path)) return true;
        const bool isFolder = fs::is_directory(fs::symlink_status(path, trouble));
        // mayGo notes a failure for each thing in the folder that has to stay. If the number has
        // grown, the folder itself is not reported on top: one file kept in it gives one entry,
        // not two.
        const size_t told = m_run.result.failures.size();
        const MayGo mayEachGo = m_mayStillGo ? [this](const std::string& one) { return mayGo(one); } : MayGo();
        const bool gone = isFolder ? RemoveFolderTree(path, trouble, m_cancel, mayEachGo) : fs::remove(path, trouble);
        // A cancel counts only if the item is still there. One that went completely is done, and
        // the caller looks at the flag before the next.
        if (!gone && m_cancel) return false;
        if (!gone && m_run.result.failures.size() == told)
            m_run.fail(path, trouble ? trouble : std::make_error_code(std::errc::no_such_file_or_directory));
        return true;
    }

private:
    // Calls m_mayStillGo without looking whether it is set, so options with guardsTrash need that
    // function as well.
    bool mayGo(const std::string& path) {
        if (m_mayStillGo(path)) return true;
        m_run.fail(path, std::make_error_code(std::errc::device_or_resource_busy));
        return false;
    }

    // The first item's answer holds for the others: a script gives one, whatever it removes.
    bool mayDelete(const std::string& path, bool isLast) {
        if (m_mayDelete) return *m_mayDelete;
        QString question = "ごみ箱に移動できません。完全に削除しますか？\n\n" + ToQString(path);
        if (!isLast) question += "\n\n※ 残りの項目も同じように扱います。";
        constexpr int flags = Box::YesNo | Box::Warning | Box::SecondDefault;
        m_mayDelete = AppMessageBox(question, flags, m_owner) == Button::Yes;
        return *m_mayDelete;
    }

    Run& m_run;
    QWidget* m_owner;
    const bool m_usesTrash;
    const std::function<bool(const std::string& path)>& m_mayStillGo;
    const bool m_guardsTrash;
    const std::atomic<bool>& m_cancel;
    std::optional<bool> m_mayDelete;
};

}  // namespace

// Runs the job on a worker and sums up its result here. For the trash, the preparations before the
// worker and the steps after it belong together and have to keep their order.
FileJobResult CopyFileWithProgress(QWidget* owner, const std::vector<std::string>& sources, const std::string& target,
                                   FileJob job, const FileJobOptions& options) {
    CMyAnimate progress(owner);
    progress.setStatus(FromQString(options.title));
    Run run(owner, job, options, progress);
    if (job == FileJob::Trash) MakeUsersTrash();
    // Has to come before the worker starts, since it may settle which VFS GIO uses for the trash.
    g_autoptr(GDBusConnection) desktop = job == FileJob::Trash ? connectToDesktop() : nullptr;
    bool complete = true;  // a cancel that comes when all is done changes nothing
    RunOnWorker(
        [&] {
            if (job == FileJob::Trash || job == FileJob::Delete) {
                Removal removal(run, owner, job, options, progress.cancelFlag());
                for (const std::string& source : sources) {
                    progress.setText(source);
                    // Addresses are compared, not texts, so a path that is listed twice is last
                    // only at its last place.
                    complete = !progress.cancelled() && removal.remove(source, &source == &sources.back());
                    if (!complete) return;
                }
                return;
            }
            uint64_t total = 0;
            for (const std::string& source : sources) total += sizeOf(source);
            progress.setTotal(total);
            std::error_code trouble;
            // With the single source "one" and the target "deep/two", the folder is "deep" and the
            // file is called "two". With "to/", or with a "to" that is a folder already, the
            // source keeps its name inside.
            const bool intoFolder = sources.size() > 1 || target.ends_with('/') || fs::is_directory(target, trouble);
            const fs::path folder = intoFolder ? fs::path(target) : fs::path(target).parent_path();
            if (!MakeFolderTree(folder, trouble)) {
                run.fail(folder, trouble);
                return;
            }
            // The folder has to exist by now, as its disk is what gets tried.
            run.rules = TriedDiskRules(folder);
            for (const std::string& given : sources) {
                // With a slash at its end a path has an empty filename, and placeIn would have no
                // name to work with.
                const std::string source = WithoutSlashButRoot(given);
                const bool isFolder = fs::is_directory(fs::symlink_status(source, trouble));
                complete &= run.transfer(source, !intoFolder                ? fs::path(target)
                                                 : options.flat && isFolder ? folder
                                                                            : run.placeIn(folder, source));
            }
        },
        &progress.cancelFlag());
    if (job == FileJob::Trash) GiveTrashNotesToUser();
    if (desktop) tellOfNewTrash(desktop);
    // With existing set to None and a file in the way there is no cancel and no failure: done is
    // true, isWhole is false. A cancel leaves both false.
    run.result.cancelled = progress.cancelled() && !complete;
    run.result.done = !run.result.cancelled && run.result.failures.empty();
    run.result.isWhole = run.result.done && complete;
    return run.result;
}

std::string CopyToTempFile(const std::string& first, const std::string& second, std::error_code& reason) {
    const fs::path joined = GetUniqueTempPath("stage", fs::path(first).filename(), reason);
    if (joined.empty() || !CopyFile(first, joined, reason)) return {};
    fs::permissions(joined, fs::perms::owner_write, fs::perm_options::add, reason);  // the first may be read-only
    // O_APPEND makes the writes go behind the first file's contents.
    const Descriptor from(open(second.c_str(), O_RDONLY | O_CLOEXEC)),
        to(open(joined.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    // errno is saved first, because the clean-up may change it. The folder around the file goes
    // with it, so a failure leaves nothing behind.
    const auto fail = [&] {
        reason = {errno, std::generic_category()};
        std::error_code ignored;
        RemoveFolderTree(joined.parent_path(), ignored);
        return std::string();
    };
    struct stat status = {};
    if (!from || !to || fstat(from.get(), &status) != 0) return fail();
    std::string buffer(1 << 20, '\0');
    for (off_t copied = 0;;) {
        const ssize_t count = read(from.get(), buffer.data(), buffer.size());
        // With a second file of 4 bytes the first read gives 4, the next 0, and 4 of 4 is a true
        // end. A 0 after fewer bytes than fstat told is an error. A file that has grown meanwhile
        // is read up to its new end.
        if (count == 0 && copied >= status.st_size) return joined;
        if (count == 0) errno = EIO;  // a disk in a network may tell of an end where only the connection has ended
        if (count <= 0 || !WriteAll(to.get(), std::string_view(buffer).substr(0, static_cast<size_t>(count)), reason))
            return fail();
        copied += count;
    }
}
