/*
 * Answers what the archive engine reports and asks during one operation. Progress is gathered
 * under a lock and passed to the operation and its dialog by show(), on the thread of m_receiver.
 * Questions are settled from earlier answers and known passwords first, then by a dialog, or
 * without a display by the terminal or a fixed reply. Once the work is over, finish() brings over
 * the last state, closes the dialog and leaves the accepted password to the archives that follow.
 */
#include "app/archiver/host.h"

#include <unistd.h>

#include <QApplication>
#include <algorithm>
#include <cstring>
#include <iostream>
#include <utility>

#include "app/archiver/passwords.h"
#include "app/archiver/tab.h"
#include "app/core/file_jobs.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/files/laid_folder.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/password_spellings.h"
#include "common/text/path_words.h"
#include "engine/dialogs/progress.h"
#include "engine/dialogs/questions.h"

namespace {

// False when the text does not fit: half a name or password would be a wrong one.
bool give(const std::string& text, char* answer, size_t room) {
    // The ending zero needs a byte of the room, too: 8 bytes hold a text of 7 characters but not
    // one of 8.
    if (!answer || text.size() >= room) return false;
    std::memcpy(answer, text.c_str(), text.size() + 1);
    return true;
}

std::string orEmpty(const char* text) {
    // A std::string must not be built from a null pointer, and the callbacks pass the engine's
    // pointers on unchecked.
    return text ? text : "";
}

void tellUnasked(const std::string& name, const char* what) {
    std::cerr << name + ": " + what + "\n";
}

// Each entry of a ZIP archive is encrypted by itself. When the password fits one of them no more, that one may be
// damaged, and the others still open.
bool canLeaveOutOne(OperationKind kind, const std::string& archive) {
    using enum OperationKind;
    std::error_code ignored;
    // The kind is compared first, so other operations don't read the archive for this.
    return (kind == Extract || kind == ExtractAll || kind == Test) &&
           probeArchive(archive, ProbeDepth::Quick, ignored).type == ArchiveTypeCode::Zip;
}

// By the command's letter, because one operation may extract, pack and test in turn.
std::optional<ProgressKind> dialogKind(OperationKind kind, char letter) {
    using enum OperationKind;
    if (kind == List || kind == Thumbnails || kind == Search) return std::nullopt;  // they show it in the window itself
    switch (letter) {
        case 'l':
            return ProgressKind::Read;
        case 'x':
            return ProgressKind::Extract;
        case 't':
            return ProgressKind::Test;
        case 'a':
        case 'f':
            return kind == Add || kind == Freshen || kind == WriteBack ? ProgressKind::Update : ProgressKind::Create;
        case 'd':
            return ProgressKind::Delete;
        case 'c':
            return ProgressKind::Comment;
        case 'E':
            return ProgressKind::Encrypt;
        case 'D':
            return ProgressKind::Decrypt;
        case 'F':
            return ProgressKind::Repair;
        case 'J':
        case 'j':
            return ProgressKind::Offsets;
        default:
            return ProgressKind::Rewrite;
    }
}
}  // namespace

// The pointer has to be the very OperationHost* that the constructor stored as owner, because a
// cast from void* adjusts nothing. The host must therefore stay at its address while the engine
// holds the callbacks.
OperationHost& OperationHost::from(void* owner) {
    return *static_cast<OperationHost*>(owner);
}

OperationHost::OperationHost(ArcOperation& operation, const std::optional<std::string>& tried,
                             const std::string& archive)
    : m_operation(operation),
      m_archive(LastPart(archive)),
      m_callbacks{},
      m_receiver(std::make_unique<QObject>()),
      m_caller(HasDisplay() ? QApplication::activeModalWidget() : nullptr) {
    // This password has already been used, so offer() must not hand it out again.
    if (tried) m_triedPasswords.insert(*tried);
    // The flag is cleared as it is read, so that a later host doesn't take its first password for
    // a typed one.
    if (tried && std::exchange(operation.passwordWasTyped, false)) {
        m_typedPassword = *tried;
        m_askedOthers = true;  // the user types one only after they and the password manager were asked
    }
    m_callbacks.size = sizeof m_callbacks;
    m_callbacks.owner = this;
    // Total and done change under one lock, so show() can't pair the new total with the count of
    // the command before.
    m_callbacks.started = [](void* owner, char letter, uint64_t bytes, uint32_t items) {
        return from(owner).update([&](Progress& now) {
            now.total = {bytes, items};
            now.done = {};
            now.letter = letter;
        });
    };
    m_callbacks.position = [](void* owner, uint64_t bytes) {
        return from(owner).update([&](Progress& now) { now.done.bytes = bytes; });
    };
    // The result of update() is dropped here and in status, so a cancel reaches the engine through
    // started, position or the next question.
    m_callbacks.name = [](void* owner, const char* path, uint32_t number) {
        from(owner).update([&](Progress& now) {
            now.name = orEmpty(path);
            now.done.items = number;
        });
    };
    m_callbacks.status = [](void* owner, const char* text, int mayCancel) {
        from(owner).update([&](Progress& now) {
            now.status = orEmpty(text);
            now.mayCancel = mayCancel;
        });
    };
    m_callbacks.password = [](void* owner, const char* archive, const char* item, int wrong, char* answer,
                              size_t room) { return from(owner).password(archive, item, wrong, answer, room); };
    m_callbacks.passwordAccepted = [](void* owner, const char* archive, const char* password) {
        if (!archive || !password) return;
        ArcPasswords().RememberArcPassword(archive, password);
        OperationHost& host = from(owner);
        // The engine may have opened the archive with another spelling of what it was given, and
        // that working spelling is the one to keep. Passwords offered from the operation or the
        // store are noted in neither string, as they need no promotion.
        for (const std::string& known : {host.m_typedPassword, host.m_likelyPassword}) {
            if (std::ranges::count(PasswordSpellings(known), password)) host.m_acceptedPassword = password;
        }
    };
    m_callbacks.overwrite = [](void* owner, const ZelborItem* there, const ZelborItem* coming, char* newName,
                               size_t room) { return from(owner).overwrite(*there, *coming, newName, room); };
    m_callbacks.rename = [](void* owner, const char* path, const char* why, char* newName, size_t room) {
        return from(owner).rename(path, why, newName, room);
    };
    m_callbacks.nextVolume = [](void* owner, const char* wanted, char* path, size_t room) {
        return from(owner).nextVolume(wanted, path, room);
    };
    m_callbacks.codePage = [](void* owner, const char* bytes, size_t length) {
        return from(owner).codePage(bytes, length);
    };
    m_callbacks.comment = [](void* owner, const char* old, char* answer, size_t room) {
        return from(owner).comment(old, answer, room);
    };
    m_callbacks.message = [](void* owner, int flags, const char* text, const char* help, const char* yes,
                             const char* no) { return from(owner).message(flags, text, help, yes, no); };
    if (operation.kind == OperationKind::Thumbnails) {  // nobody waits for these, so nobody is asked
        m_callbacks.password = nullptr;
        m_callbacks.nextVolume = nullptr;
        m_callbacks.codePage = nullptr;
        m_callbacks.message = nullptr;
    }
}

OperationHost::~OperationHost() = default;

// Changes the shared progress and queues a show() unless one is already on its way, so a burst of
// position reports costs one redraw, which then shows the newest state. A cancel is held back
// while the engine's status says that it can't be stopped.
template <typename Change>
int OperationHost::update(Change change) {
    bool tell, mayCancel;
    {
        const std::lock_guard guard(m_lock);
        change(m_progress);
        mayCancel = m_progress.mayCancel;
        tell = !std::exchange(m_told, true);
    }
    // The call is queued because the engine may report from a worker thread. It is bound to
    // m_receiver, and Qt drops queued calls when their receiver is destroyed.
    if (tell)
        QMetaObject::invokeMethod(
            m_receiver.get(), [this] { show(); }, Qt::QueuedConnection);
    return mayCancel && m_operation.cancel ? ZelborCancel : 0;
}

void OperationHost::show() {
    Progress now;
    {
        const std::lock_guard guard(m_lock);
        now = m_progress;
        // Cleared under the same lock as the copy: a change that comes after it queues another
        // show(), and none is left undisplayed.
        m_told = false;
    }
    m_operation.total = now.total;
    m_operation.done = now.done;
    m_operation.currentName = now.name;
    m_operation.status = now.status;
    m_operation.comment = now.comment;
    m_operation.mayCancel = now.mayCancel;
    // After finish() no dialog may open, neither from its own call of show() nor from one still in
    // the queue. Until then each show() without a dialog tries again.
    if (now.letter && !m_dialog && !m_finished) openDialog(now.letter);
    if (m_dialog) {
        m_dialog->setTotal(now.total.bytes);
        m_dialog->setDone(now.done.bytes);
        m_dialog->setText(now.name);
        // Without a number of items there is nothing to count against. An item number above the
        // total is capped, so 12 of 10 shows as 10 of 10.
        if (now.total.items) m_dialog->setCounts(std::min(now.done.items, now.total.items), now.total.items);
        m_dialog->setStatus(now.status, now.mayCancel);
        if (m_operation.cancel) m_dialog->cancelFlag() = true;  // it says that the work is being stopped
        // Cancelling works both ways: the line above passes the operation's cancel to the dialog,
        // and this one passes the dialog's button to the operation, where update() and the
        // questions look for it.
        if (m_dialog->cancelled()) m_operation.cancel = true;
    }
    if (m_operation.changed) m_operation.changed();
}

void OperationHost::openDialog(char letter) {
    const std::optional<ProgressKind> kind = dialogKind(m_operation.kind, letter);
    if (!kind || !m_operation.mayOpenWindow || !HasDisplay()) return;
    // What opened since then is no owner: it would be blocked, and the operation could not end before it is answered.
    const QWidget* modal = QApplication::activeModalWidget();
    if (modal && modal != m_caller) return;  // the next progress tries again
    m_dialog = std::make_unique<CMyAnimate>(FrontWindow(), *kind);
    if (!m_operation.blocksWindow) m_dialog->leaveWindowFree();
    if (!GetProfileInt({"Option", "ArcDlgBox"})) m_dialog->keepUnseen();
}

// Call it when the engine is done. The flag must be set before show(), or a short operation would
// open a dialog just to close it. Then the accepted password becomes the operation's own and the
// former one the newest of the earlier ones: with "a" in use, "b" and "c" earlier and "b"
// accepted, "b" is in use and "c", "a" are earlier.
void OperationHost::finish() {
    m_finished = true;
    show();
    m_dialog.reset();
    if (m_acceptedPassword.empty() || m_operation.password == m_acceptedPassword) return;
    std::vector<std::string>& earlier = m_operation.earlierPasswords;
    std::erase(earlier, m_acceptedPassword);
    if (m_operation.password) earlier.push_back(*m_operation.password);
    m_operation.password = m_acceptedPassword;
}

std::vector<std::string> OperationHost::likelyPasswords(const std::string& archive) const {
    constexpr size_t mostOfBatch = 3;  // a wrong one may cost as much as reading the archive
    std::vector<std::string> likely = ArcPasswords().likelyPasswords(archive);
    const auto newest = m_operation.earlierPasswords.rbegin();
    const size_t count = std::min(m_operation.earlierPasswords.size(), mostOfBatch);
    // The newest come first: of a, b, c, d this adds d, c, b. Repeats do no harm, since offer()
    // passes over what was tried.
    likely.insert(likely.end(), newest, newest + static_cast<ptrdiff_t>(count));
    return likely;
}

// The engine calls again after each password that doesn't fit, and every call moves on to the next
// candidate: the operation's own, those stored for the archive, the likely ones, and at last the
// user. ZelborNo leaves out the item, ZelborCancel ends the work.
int OperationHost::password(const char* archive, const char* item, bool wrong, char* answer, size_t room) {
    m_asked = true;
    if (m_operation.cancel) return ZelborCancel;
    const auto offer = [&](const std::optional<std::string>& known) {
        // Inserting into the set is the test for a repeat, so a known password is offered once per
        // host and the engine's retries come to an end. One too long for the room counts as tried
        // and is skipped.
        return known && !known->empty() && m_triedPasswords.insert(*known).second && give(*known, answer, room);
    };
    if (offer(m_operation.password)) return ZelborYes;
    if (!std::exchange(m_askedOthers, true)) {
        if (offer(ArcPasswords().FindArcPasswordAnywhere(orEmpty(archive)))) return ZelborYes;
        // Only now, when a password is really wanted, may the password manager ask to be unlocked.
        // Without a display the key still comes from a window that has it: likelyPasswords() needs all of them.
        if (HasDisplay())
            RunInWindow([&] { LoadMasterKeyOnce(FrontWindow(), m_operation.hasDeclinedKey); });
        else
            ArcPasswords().RequestMasterKey();
        if (offer(ArcPasswords().FindArcPassword(orEmpty(archive)))) return ZelborYes;
    }
    std::error_code ignored;
    const bool takesKeyFile = probeArchive(orEmpty(archive), ProbeDepth::Quick, ignored).type == ArchiveTypeCode::Dgca;
    // Where a key file is wanted, any password ends the work.
    const auto likelyOnes = takesKeyFile ? std::vector<std::string>() : likelyPasswords(orEmpty(archive));
    for (const std::string& likely : likelyOnes) {
        if (!offer(likely)) continue;
        // Kept so that passwordAccepted can recognise the guess and finish() can put it first for
        // the next archive.
        m_likelyPassword = likely;
        return ZelborYes;
    }

    std::string name = item && *item ? item : orEmpty(archive);
    // No tab shows whose password is wanted, and a batch wants several.
    if (!m_operation.tab && name != orEmpty(archive)) name = LastPart(orEmpty(archive)) + "/" + name;
    const bool typedWrong =
        wrong && !m_typedPassword.empty();  // a remembered one that did not fit is not the user's slip
    std::string typed;
    // Whatever sets no other answer below ends the work.
    int what = ZelborCancel;
    if (HasDisplay()) {
        RunInWindow([&] {
            what = takesKeyFile ? AskPasswordOrKeyFile(FrontWindow(), name, typedWrong, typed)
                                : AskPassword(FrontWindow(), name, typedWrong, typed, room - 1);
        });
    } else {
        if (typedWrong) tellUnasked(name, GetText(Str::WrongPassword).c_str());
        // A script may go on with wrong answers for ever.
        constexpr int mostAnswers = 3, mostItemsLeft = 3;
        // Counted for each name: from a pipe or file three lines are read, and the fourth request
        // is over. At a terminal the user may go on trying.
        const bool isOver = ++m_asksWithoutWindow[name] > mostAnswers && !isatty(STDIN_FILENO);
        const auto line = isOver ? std::nullopt : ReadPassword(name, &m_operation.cancel);
        if (line) {
            typed = *line;
            what = ZelborYes;
        } else if (!typedWrong) {
            tellUnasked(name, "パスワードが必要です。");
        } else if (!isOver && (!m_acceptedPassword.empty() || ++m_itemsLeft <= mostItemsLeft) &&
                   canLeaveOutOne(m_operation.kind, orEmpty(archive))) {
            // Reached when the input has ended after a wrong answer. If a password has been
            // accepted before, the damage is likely in this item, and any number may be left out.
            // If none has, three are left out and the fourth ends the work, as the password is
            // probably wrong for all.
            what = ZelborNo;
        }
    }
    if (what != ZelborYes) return what;
    // A cut password would only be reported as wrong, so one that doesn't fit stops the work.
    if (!give(typed, answer, room)) return ZelborCancel;
    m_triedPasswords.insert(typed);
    m_typedPassword = typed;
    // A script gives each line once, and one that does not fit here may be meant for an archive behind this one.
    std::vector<std::string>& earlier = m_operation.earlierPasswords;
    if (!HasDisplay() && std::ranges::count(earlier, typed) == 0) earlier.push_back(typed);
    return ZelborYes;
}

// An answer for all files is kept in the operation, so it also holds for the archives that follow.
// "All" goes to the engine as such only when files brought by this run need no protection.
// Otherwise each older file gets a plain yes, which keeps the engine asking.
int OperationHost::overwrite(const ZelborItem& there, const ZelborItem& coming, char* newName, size_t room) {
    if (m_operation.cancel) return ZelborCancel;
    const std::string path = orEmpty(there.path);
    const std::optional<int> known = m_operation.overwriteAnswer;
    // "All" was said of older files. What another archive of the batch has just brought may lie nowhere else by now, so
    // the engine has to go on asking.
    const bool sparesReceived = m_operation.receivesSince != NoTime && !m_operation.replacesReceived;
    // With receivesSince at 100, a file changed at 90 is covered by an earlier "All", while one
    // changed at 105 came with this run and is put to the user again.
    const bool isReceived = sparesReceived && ChangeTimeOf(path) >= m_operation.receivesSince;
    const int allOlder = sparesReceived ? ZelborYes : ZelborAll;
    if (known && !(known == ZelborAll && isReceived)) return known == ZelborAll ? allOlder : *known;
    if (!HasDisplay()) {
        tellUnasked(path, "同名のファイルが存在するため上書きしませんでした。");
        return ZelborNo;
    }
    std::string name, question;
    if (isReceived) question = "'" + path + "' は、今回の解凍で取り出したファイルです。";
    int answer = ZelborCancel;
    RunInWindow([&] { answer = AskOverwrite(FrontWindow(), there, coming, newName ? &name : nullptr, question); });
    // Without a usable new name the file that is there stays.
    if (answer == ZelborRename && !give(name, newName, room)) return ZelborNo;
    if (answer == ZelborAll || answer == ZelborNewer || answer == ZelborRenameAll) m_operation.overwriteAnswer = answer;
    if (answer != ZelborAll) return answer;
    // "All" said of a file from this run lifts the protection: from now on sparesReceived is false
    // and the engine gets ZelborAll.
    m_operation.replacesReceived |= isReceived;
    return isReceived ? ZelborAll : allOlder;
}

int OperationHost::rename(const char* path, const char* why, char* newName, size_t room) {
    if (m_operation.cancel) return ZelborCancel;
    if (!HasDisplay()) {
        tellUnasked(orEmpty(path), why && *why ? why : "名前を変更できないため省きました。");
        return ZelborNo;
    }
    std::optional<std::string> name;
    RunInWindow([&] { name = AskRename(FrontWindow(), orEmpty(path), orEmpty(why)); });
    // Closing the dialog leaves out just this item; the operation goes on.
    return name && give(*name, newName, room) ? ZelborYes : ZelborNo;
}

// ZelborYes comes with the path of the volume, ZelborNo goes on without it, and ZelborCancel ends
// the work. Who chooses no file is asked which of the last two is meant.
int OperationHost::nextVolume(const char* wanted, char* path, size_t room) {
    if (m_operation.cancel) return ZelborCancel;
    if (!HasDisplay()) return ZelborNo;  // the engine names what is missing, and goes on with the rest
    std::optional<std::string> chosen;
    bool goesOn = false;
    RunInWindow([&] {
        goesOn = IsToldAtEnd();  // the same: a batch of archives has others to go on with
        if (goesOn) return;
        chosen = AskNextVolume(FrontWindow(), orEmpty(wanted));
        const QString question =
            ToQString(orEmpty(wanted)) + "\n\nこのボリュームなしで、ほかのボリュームにある項目だけを処理しますか？";
        goesOn = !chosen && !m_operation.cancel &&
                 AppMessageBox(question, Box::YesNo | Box::Question, FrontWindow()) == Button::Yes;
    });
    if (goesOn) return ZelborNo;
    return chosen && give(*chosen, path, room) ? ZelborYes : ZelborCancel;
}

int OperationHost::codePage(const char* bytes, size_t length) {
    if (m_operation.cancel) return 0;
    // One choice serves all further names of this host. As long as it is 0, the next unreadable
    // name asks again.
    if (namesCodePage) return namesCodePage;
    if (m_operation.kind == OperationKind::Test && HasDisplay()) return -1;  // it makes no files of these names
    if (!HasDisplay()) {
        tellUnasked(
            std::string(bytes, length),
            "UTF-8 ではない名前です。設定 Option/OldCodePage の文字コードか EUC-JP で読める名前は、それで読みました。");
        return 0;
    }
    const std::string which = m_operation.tab ? "" : m_archive;
    RunInWindow([&] { namesCodePage = AskCodePage(FrontWindow(), std::string_view(bytes, length), which); });
    return namesCodePage;
}

int OperationHost::comment(const char* old, char* answer, size_t room) {
    if (!answer) {  // only to be shown; whoever opened the archive does that
        update([&](Progress& now) { now.comment = orEmpty(old); });
        return ZelborYes;
    }
    if (m_operation.cancel || !HasDisplay()) return ZelborCancel;
    std::optional<std::string> changed;
    std::string entry;  // none for the archive's own comment
    // Changes nothing: update() is used here to read the current name under the lock.
    update([&](const Progress& now) { entry = now.name; });
    // One byte of the room is left for the ending zero, as give() demands.
    RunInWindow([&] { changed = AskComment(FrontWindow(), entry, orEmpty(old), room - 1); });
    return changed && give(*changed, answer, room) ? ZelborYes : ZelborCancel;
}

int OperationHost::message(int flags, const char* text, const char* help, const char* yes, const char* no) {
    // The second hex digit of the flags holds the icon and the lowest the buttons, so each is
    // masked before it is compared.
    const bool onlyInforms = (flags & 0xF0) == Box::Information;
    if (!HasDisplay() && onlyInforms) return Button::Closed;  // a script does without
    const bool asks = (flags & 0x0F) != Box::OkOnly;
    if (onlyInforms && !asks) {
        // The engine gets its answer at once and isn't held up by a box. The text waits for
        // showNotice(), and a later one replaces it.
        m_notice = orEmpty(text);
        m_noticeHelp = orEmpty(help);
        return Button::Ok;
    }
    BoxExtras extras;
    extras.timeOut = true;  // whoever went away finds the operation done
    extras.helpTopic = ToQString(orEmpty(help));
    extras.yes = ToQString(orEmpty(yes));
    extras.no = ToQString(orEmpty(no));
    return AppMessageBox(withArchive(orEmpty(text)), flags, nullptr, extras);
}

QString OperationHost::withArchive(const std::string& words) const {
    // Without a tab, "disk full" for a.zip becomes "'a.zip'", a blank line and "disk full". Words
    // that already name the archive stay as they are.
    const bool isKnown = m_operation.tab || words.find(m_archive) != words.npos;
    return ToQString(isKnown ? words : "'" + m_archive + "'\n\n" + words);
}

// Meant for the end of the work, when a box holds nothing up. The notice isn't cleared, so a
// second call would show it again.
void OperationHost::showNotice() const {
    if (m_notice.empty()) return;
    const int flags = Box::Information | (m_noticeHelp.empty() ? 0 : Box::Help);
    AppMessageBox(withArchive(m_notice), flags, nullptr, {.helpTopic = ToQString(m_noticeHelp), .timeOut = true});
}
