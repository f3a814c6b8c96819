#include "app/operations/archive_place.h"

#include <algorithm>
#include <set>

#include "app/core/file_jobs.h"
#include "common/archives/backup_copy.h"
#include "common/archives/stored_source.h"
#include "common/archives/volumes.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "engine/dialogs/progress.h"

namespace fs = std::filesystem;

namespace {

// All or none.
bool moveAll(const std::vector<std::pair<std::string, fs::path>>& moves, std::error_code& trouble) {
    const auto failed = std::ranges::find_if_not(
        moves, [&](const auto& move) { return MoveFile(move.first, move.second, false, trouble); });
    std::error_code ignored;
    for (auto at = failed; failed != moves.end() && at != moves.begin();) {
        --at;
        MoveFile(at->second, at->first, false, ignored);
    }
    return failed == moves.end();
}

}  // namespace

ArchivePlace::ArchivePlace(QWidget* owner, const CompressPlan& plan, ArcOperation& running)
    : m_owner(owner), m_plan(plan), m_running(running), m_isSet(plan.hasVolumes()) {
    if (plan.existing != CompressPlan::Replace) return;
    // Volumes know one another by name. Where others' files may be in the way, the set gets a name of its own.
    const VolumePlaces places =
        m_isSet ? FindVolumePlaces(plan.archive(), *plan.choices.format) : VolumePlaces{{plan.archive()}, {}};
    if (!places.others.empty()) return;
    m_replaces = true;
    for (const std::string& file : places.set) m_replaced.emplace_back(file, FreshFileStamp(file));
}

std::string ArchivePlace::take(std::optional<NearbyFolder>& privately, std::error_code& trouble) const {
    const fs::path folder = fs::path(m_plan.archive()).parent_path();
    const auto isTaken = [&](const std::string& name) {
        const auto isThere = [&] {
            if (!m_isSet) return IsThere(folder / name);
            const VolumePlaces places = FindVolumePlaces(folder / name, *m_plan.choices.format);
            return !places.set.empty() || !places.others.empty();
        };
        return !ClaimFreeName(folder / name, isThere, privately, trouble);
    };
    // A link leads to a disk with room for the archive, which the link's own may lack.
    if (m_replaces) privately.emplace(BehindLinks(m_plan.archive()), trouble);
    const bool joins = m_plan.existing == CompressPlan::Add && !m_isSet;  // what another run makes meanwhile
    return m_replaces || joins ? m_plan.archive() : (folder / MakeUniqueName(m_plan.name, isTaken)).string();
}

// Between the last look at the old archive and the move no other run of ours can change it.
bool ArchivePlace::takeTurn(ChangeLock& lock, const std::string& place) const {
    return RunOnWorker([&] { return lock.take(place, [&] { return !m_running.cancel; }); }, &m_running.cancel);
}
bool ArchivePlace::isOldUnchanged() const {
    return std::ranges::all_of(m_replaced, [](const auto& old) { return IsFileUnchanged(old.first, old.second); });
}

bool ArchivePlace::moveInto(const std::string& made, bool isWhole, std::string& place, std::error_code& trouble) {
    ChangeLock lock;
    if (m_replaces && (!FlushVisibly(m_owner, m_plan.archive(), made, trouble) || !takeTurn(lock, place))) return false;
    if (m_replaces && isWhole && !m_isSet && isOldUnchanged()) m_untold = BackUpVisibly(m_owner, place);
    const bool isUnchanged = isOldUnchanged();
    if (m_isSet) return moveSet(made, isUnchanged, place, trouble);
    if (m_replaces && isWhole && isUnchanged) return MoveFile(made, BehindLinks(place), trouble);
    const fs::path behind = BehindLinks(place), folder = behind.parent_path();
    // Another program may have made a file of that name meanwhile.
    const auto isTaken = [&](const std::string& name) {
        return !MoveFile(made, folder / name, false, trouble) && trouble == std::errc::file_exists;
    };
    const std::string wanted = place;
    const fs::path free = folder / MakeUniqueName(behind.filename(), isTaken);
    if (free != behind) place = free;
    if (trouble || place == wanted || (isWhole && !m_replaces)) return !trouble;
    tellOtherPlace(wanted, place, isWhole);
    return true;
}

// When the turn is over: other programs that want to change the archive would wait as long as the user reads.
void ArchivePlace::tellOtherPlace(const std::string& wanted, const std::string& place, bool isWhole) {
    const char* reason = isWhole ? "作成中に変更されたため、この書庫は元のまま残しました。\n新しい書庫"
                                 : "格納できなかった項目があるため、この書庫は元のまま残しました。"
                                   "\n格納できた項目";
    m_untold = ToQString("'" + wanted + "'\n\n" + reason + "は、次の場所にあります。\n\n'" + place + "'");
}

// All volumes. Where others have changed something, the new set gets a folder of its own: volumes know one another
// by name.
bool ArchivePlace::moveSet(std::string made, bool isOldUnchanged, std::string& place, std::error_code& trouble) {
    std::set<std::string> old;
    for (const auto& [file, stamp] : m_replaced) old.insert(file);
    std::vector<std::pair<std::string, fs::path>> moves;
    bool mayLieThere = isOldUnchanged;
    for (std::string wanted = place; moves.empty() || IsThere(made); wanted = FollowingVolume(wanted)) {
        moves.emplace_back(made, wanted);
        mayLieThere = mayLieThere && (old.contains(wanted) || !IsThere(wanted));
        made = FollowingVolume(made);
    }
    fs::path aside;  // in sight, so that nothing is lost when the program is killed meanwhile
    if (!mayLieThere || !old.empty()) aside = makeFolderBeside(place, trouble);
    if (trouble) return false;
    if (!mayLieThere) {
        for (auto& [from, to] : moves) to = aside / to.filename();
    } else {  // also those that the old set had more: they would be taken for the new one's end
        for (const std::string& file : old) moves.insert(moves.begin(), {file, aside / fs::path(file).filename()});
    }
    if (!moveAll(moves, trouble)) {
        std::error_code ignored;
        fs::remove(aside, ignored);
        return false;
    }
    if (!mayLieThere) {
        tellOtherPlace(std::exchange(place, moves.front().second), moves.front().second, true);
    } else if (!old.empty()) {
        std::error_code ignored;  // then it stays in its folder, where it harms nothing
        // After a power cut a stick may else have neither set.
        if (!FlushVisibly(m_owner, m_plan.archive(), place, ignored)) return true;
        for (const std::string& file : old) fs::remove(aside / fs::path(file).filename(), ignored);
        fs::remove(aside, ignored);
    }
    return true;
}

// A new one with the archive's name.
fs::path ArchivePlace::makeFolderBeside(const fs::path& place, std::error_code& trouble) const {
    const fs::path above = place.parent_path();
    const auto isTaken = [&](const std::string& name) {
        return IsThere(above / name) || (!fs::create_directory(above / name, trouble) && !trouble);
    };
    return above / MakeUniqueName(fs::path(m_plan.name).stem(), isTaken);
}

QString BackUpVisibly(QWidget* owner, const std::string& old) {
    if (!IsThere(old) || BackupPlaceOf(old).empty()) return {};
    CMyAnimate progress(owner, ProgressKind::Create);
    constexpr bool mayCancel = false;
    progress.setStatus("前の書庫をバックアップしています...", mayCancel);
    progress.setText(old);
    std::error_code reason;
    if (RunOnWorker([&] { return MakeBackupCopy(old, reason); })) return {};
    return ToQString(NoBackupText + ("\n\n" + old) + "\n" + SystemErrorText(reason));
}

bool FlushVisibly(QWidget* owner, const std::string& archive, const std::string& made, std::error_code& trouble,
                  std::atomic<bool>* stop) {
    CMyAnimate progress(owner, ProgressKind::Create);
    constexpr bool mayCancel = false;
    progress.setStatus("ディスクに書き込んでいます...", mayCancel);
    progress.setText(archive);
    return RunOnWorker([&] { return FlushArchive(made, trouble); }, stop);
}
