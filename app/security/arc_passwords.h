#pragma once

#include <QCborMap>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

// One remembered password and what tells its archive from others, wherever it lies.
struct CArcPass {
    std::string password;
    std::string digest;   // of size and samples of the contents; empty when the file could not be read
    uint64_t number = 0;  // grows with each password that is remembered
};

// The passwords that opened or made archives while the program runs. An archive is known by its path, links followed,
// and after renaming, moving or copying by its contents. Kept in memory alone; any thread may ask.
class CMemArcPassData {
public:
    CMemArcPassData() = default;
    ~CMemArcPassData();
    CMemArcPassData(const CMemArcPassData&) = delete;
    CMemArcPassData& operator=(const CMemArcPassData&) = delete;

    // An empty password: the archive has changed; the one that is known stays with it.
    void RememberArcPassword(const std::string& archive, const std::string& password);
    std::optional<std::string> FindArcPassword(const std::string& archive);
    void ForgetArcPassword(const std::string& archive);
    std::vector<std::string> archives();  // that are still there, the newest password first

    // Asks the other running programs of this user, too. Waits for them: not for the window's thread.
    std::optional<std::string> FindArcPasswordAnywhere(const std::string& archive);
    QCborMap answer(const QCborMap& request);  // to another program that asks

private:
    std::optional<std::string> find(const std::string& path, const std::string& digest);

    std::mutex lock;
    std::map<std::string, CArcPass> known;
    uint64_t lastNumber = 0;
};
CMemArcPassData& ArcPasswords();
