#include "app/operations/may_lack_edits.h"

#include <QCborMap>
#include <algorithm>
#include <iostream>

#include "app/operations/later_runs.h"
#include "common/files/awaited_edits.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace fs = std::filesystem;

namespace {

// What the windows know of it: "nothing", "edits", "refused" or "closed", when opening it offers the edits. Empty: one
// of them does not answer, or there is none, as for a job of the night, which has no way to them.
QString lackingIn(const fs::path& archive) {
    constexpr int timeLimit = 1000;  // milliseconds
    const QCborMap request = {{"request", "lacking"}, {"archive", QByteArray::fromStdString(archive)}};
    QString lacking;
    bool isSilent = false;
    for (const Instance& window : OtherInstances()) {
        const std::optional<QCborMap> answer = AskInstance(window, request, timeLimit);
        const QString told = answer ? answer->value(QLatin1String("answer")).toString() : QString();
        if (told == "edits" || told == "refused" || told == "closed") return told;
        isSilent |= !answer;
        if (told == "nothing") lacking = told;
    }
    return isSilent ? QString() : lacking;
}

std::string textOf(const ArchivesThatLackEdits& lacking) {
    std::string names;
    for (const fs::path& archive : lacking.archives) names += (names.empty() ? "" : ", ") + archive.string();
    return names.empty() ? names : "次の書庫には、編集した内容がまだ入っていません: " + names;
}

// By which the edits get there.
const char* wayFor(const ArchivesThatLackEdits& lacking) {
    if (lacking.areRefusing)
        return "※ この書庫は変更できません。先に Kavoro のウィンドウの [名前を付けて保存] で ZIP などの形式を選ぶと、"
               "編集した内容も新しい書庫に入れられます。";
    if (lacking.areOpen) return "※ 先に Kavoro のウィンドウで書庫のタブを閉じて更新すると、編集した内容も入ります。";
    return "※ 先に Kavoro のウィンドウで書庫を開いて更新すると、編集した内容も入ります。";
}

}  // namespace

ArchivesThatLackEdits ArchivesLackingEdits(const std::vector<std::string>& items) {
    ArchivesThatLackEdits found;
    const auto isFound = [&](const fs::path& archive) {
        return std::ranges::find(found.archives, archive) != found.archives.end();
    };
    const auto add = [&](const fs::path& archive, const QString& lacking) {
        if (!isFound(archive)) found.archives.push_back(archive);
        found.areRefusing &= lacking == "refused";
        found.areOpen &= lacking != "closed";
    };
    for (const fs::path& archive : ArchivesAwaitingEdits(items)) {
        if (const QString lacking = lackingIn(archive); lacking != "nothing") add(archive, lacking);
    }
    for (const fs::path& archive : ArchivesEditedSinceClosing(items)) add(archive, "closed");
    std::vector<fs::path> rescued = ArchivesOfRescuedEdits(items);
    std::erase_if(rescued, isFound);
    if (rescued.empty()) return found;
    const std::set<std::string> offering = ArchivesToGetEdits();
    for (const fs::path& archive : rescued) {
        // A window that has closed the archive may still be open, or one shows it and the user has put the edit off.
        const QString lacking = offering.contains(archive) ? QString("closed") : lackingIn(archive);
        if (!lacking.isEmpty() && lacking != "nothing") add(archive, lacking);
    }
    return found;
}

std::string TextOfMissingEdits(const std::vector<std::string>& items) {
    return textOf(RunOnWorker([&] { return ArchivesLackingEdits(items); }));
}

bool MayLackEdits(QWidget* owner, const std::vector<std::string>& items, ArchivesGo where) {
    const ArchivesThatLackEdits lacking = RunOnWorker([&] { return ArchivesLackingEdits(items); });
    if (lacking.archives.empty()) return true;
    const std::string text = textOf(lacking);
    if (!HasDisplay()) {
        std::cerr << "Kavoro: " << text << '\n';
        return true;
    }
    const int flags = Box::OkCancel | Box::Warning | (where == ArchivesGo::ToOthers ? Box::SecondDefault : 0);
    return AppMessageBox(ToQString(text) + "\n\nこのまま続けますか？\n" + wayFor(lacking), flags, owner) == Button::Ok;
}
