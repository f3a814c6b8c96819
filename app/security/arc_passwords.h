#pragma once

#include <QCborMap>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/security/password_file.h"
#include "common/archives/probe.h"

class QWidget;

// The passwords that opened or made archives. An archive is known by its path, links followed, and after renaming,
// moving or copying by its contents. Any thread may call, and nothing here asks the user; that is master_key.h.
//
// While the master key is held, the memory mirrors password.dat. Every change is merged into the file at once, under
// its lock, and what other programs wrote is read before the next answer. Changes made without the key, or that could
// not be written, wait in memory for the next chance.
class CMemArcPassData {
public:
    CMemArcPassData() = default;
    ~CMemArcPassData();
    CMemArcPassData(const CMemArcPassData&) = delete;
    CMemArcPassData& operator=(const CMemArcPassData&) = delete;

    // An empty password: the archive has changed; the one that is known stays with it. The user is told when it cannot
    // be stored.
    void RememberArcPassword(const std::string& archive, const std::string& password);
    std::optional<std::string> FindArcPassword(const std::string& archive);
    void ForgetArcPassword(const std::string& archive);
    // The archive is about to be encrypted with a password that may be known nowhere else. When this program ends
    // before settlePassword(), it is still there for likelyPasswords().
    void announcePassword(const std::string& archive, const std::string& password);
    void settlePassword(const std::string& archive, bool isEncrypted);
    // The archive was decrypted. Its copies may still need the password, which then may be known nowhere else.
    void leaveToCopies(const std::string& archive);
    // Those of archives with whose name that of this one begins, wherever they lie. A copy from before the last change,
    // a repaired archive and a piece of a split one are known by nothing else: worth a try before the user is asked.
    // Then some of those whose names differ in their numbers: jobs make dated archives also while the manager is
    // locked.
    std::vector<std::string> likelyPasswords(const std::string& archive);
    // A change that needed no password may meet a file that cannot be read yet, for want of the key: its record follows
    // once it can. `before` was given before the change, and is empty when nothing has to wait.
    std::string digestToFollow(const std::string& archive);
    void followChange(const std::string& before, const std::string& archive);
    // The archive was made in a private place and has been moved to where the user will look for it.
    void followMove(const std::string& from, const std::string& to);

    PasswordRecords records();
    StoreResult removeRecords(const std::vector<std::string>& paths);  // as records() names them
    StoreResult addRecords(const PasswordRecords& added);              // paths that are known keep their password
    StoreResult SavePasswordFile();                                    // what is still waiting
    // The paths of the records, the archive written last first; those that are gone come last, or not at all.
    std::vector<std::string> archives(bool alsoMissing = false);

    bool HasMasterKey();
    std::string masterKey();                     // empty when none is held
    StoreResult unlock(const std::string& key);  // holds it when it is the stored one and opens the file
    // The first key, another one in place of the one that is held, or the one that opens the file. A failure changes
    // nothing. With the stored one, a file that belongs to another key gives way: it is kept under the name that the
    // result tells.
    StoreResult SetMasterPassword(const std::string& key, Authentication way);
    void forgetAll();     // wipes the memory, the key included; what is stored stays
    StoreResult reset();  // forgets every password, the stored key and the file

    // password_exchange.cpp: with the other running programs of this user. These wait for them on a worker.
    std::optional<std::string> FindArcPasswordAnywhere(const std::string& archive);
    bool RequestMasterKey();                   // true when one is held afterwards
    void BroadcastPasswordData();              // offers the key that is held; without one, tells of a reset
    QCborMap answer(const QCborMap& request);  // to another program

private:
    static std::string keyOf(const std::string& archive);
    std::optional<std::string> find(const std::string& path, const std::string& digest);

    // These need `m_lock` to be held.
    StoreResult synchronize();
    void takeFollowed(const PasswordRecords& stored, const std::multimap<std::string, std::string>& followed);
    void applyChanges(PasswordRecords& stored) const;
    void mirror(PasswordRecords stored);

    std::mutex m_lock;  // for all below
    PasswordRecords m_known;
    std::set<std::string> m_changed;  // paths whose record, or lack of one, the file does not have yet
    std::string m_masterKey;
    bool m_hasLostKey = false;         // another computer has changed it since, and the user may count on what waits
    std::optional<FileStamp> m_stamp;  // of the file that m_known mirrors
};
CMemArcPassData& ArcPasswords();

// Tells the user what went wrong, if anything did, and gives whether all went well.
bool TellStoreResult(const StoreResult& result, QWidget* owner = nullptr);
