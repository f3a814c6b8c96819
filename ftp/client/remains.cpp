/*
 * Keeps a list for each account of what is still to be done on its site, packed into one binary
 * value of the settings. ChangeRemains() reads the list through StoredRemains(), lets the caller's
 * function change a copy, and writes that back in the same six fields and the same order in which
 * it is read.
 */
#include "ftp/client/remains.h"

#include <array>
#include <cstdlib>

#include "common/settings/profile.h"

namespace {

Setting remainsOn(const SiteLogin& login) {
    return Setting("FtpSite\\SFTP\\Remains", "%s").of(login.user + "@" + login.host + ":" + std::to_string(login.port));
}

}  // namespace

// Each field ends with a zero byte, which no path can hold. The last one has both times; earlier versions wrote one.
std::vector<Remain> StoredRemains(const SiteLogin& login) {
    const std::string bytes = GetProfileBinary(remainsOn(login));
    std::vector<Remain> remains;
    for (size_t start = 0; start < bytes.size();) {
        std::array<std::string, 6> field;
        for (std::string& one : field) {
            // A block that ends too early gives empty fields: the start is held at the closing
            // zero byte, while `start` itself runs past the end and so ends the outer loop.
            one = bytes.c_str() + std::min(start, bytes.size());
            start += one.size() + 1;
        }
        char* rest = nullptr;
        // "5 7" gives 5 here and leaves " 7" for the second time; a lone "5" leaves nothing, and
        // the second becomes NoTime.
        const FileTime broken = std::strtoll(field[5].c_str(), &rest, 10);
        remains.push_back({static_cast<Remain::Task>(field[0][0]), field[1], field[2], field[3],
                           std::strtoll(field[4].c_str(), nullptr, 10), broken,
                           *rest ? std::strtoll(rest, nullptr, 10) : NoTime});
    }
    return remains;
}

void ChangeRemains(const SiteLogin& login, const std::function<void(std::vector<Remain>&)>& change) {
    ProfileTransaction together;
    const std::vector<Remain> before = StoredRemains(login);
    std::vector<Remain> remains = before;
    change(remains);
    // An unchanged list is not written.
    if (remains == before) return;
    std::string bytes;
    for (const Remain& remain : remains) {
        const std::string times = std::to_string(remain.broken) + " " + std::to_string(remain.written);
        for (const std::string& field : {std::string(1, remain.task), remain.path, remain.added, remain.former,
                                         std::to_string(remain.most), times})
            bytes.append(field).append(1, '\0');
    }
    if (remains.empty())
        DeleteProfileValue(remainsOn(login));
    else
        WriteProfileBinary(remainsOn(login), bytes);
    together.commit();
}
