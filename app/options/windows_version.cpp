/*
 * Turns the facts about a Windows system into a version code and a line of text, and describes the
 * running Linux system under the code of Windows 10. WindowsVersionCode decides by the major
 * version first and leaves 6 to 9 to codeOf6. Names outside that range are chosen by the code, so
 * changing a code can change the text as well.
 */
#include "app/options/windows_version.h"

#include <QSysInfo>
#include <array>

namespace {

// Windows 11 still reports major version 10, so only the build number tells the two apart.
constexpr int firstBuildOf11 = 21996;
constexpr int windows11 = -20;

// By the product number, from 1.
constexpr std::array editions = {
    " Ultimate",
    " Home Basic",
    " Home Premium",
    " Enterprise",
    " Home Basic",
    " Business",
    " Standard",
    " Datacenter",
    " Small Business Server",
    " Enterprise",
    " Starter",
    " Datacenter",
    " Standard",
    " Enterprise",
    " Enterprise",
    " Business",
    " Web Server",
    " HPC Server",
    " Home Server",
    "",
    "",
    "",
    "",
    " for Small Business",
    " Small Business Server Premium",
    " Home Premium",
    " Enterprise",
    " Ultimate",
    " Web Server",
    " Essential Business Management Server",
    " Essential Business Security Server",
    " Essential Business Messaging Server",
    " Foundation",
    " Home Server Premium",
    " for Essential Server Solutions",
    " Standard",
    " Datacenter",
    " Enterprise",
    " Datacenter",
    " Standard",
    " Enterprise",
    " Hyper-V Server",
    "",
    "",
    "",
    "",
    " Starter",
    " Professional",
    " Professional",
};
// The place in the table is the product number less one: product 8 is " Datacenter" at index 7.
// Empty entries hold the place of numbers without a name, and leaving one out would shift all that
// follow.
static_assert(editions.size() == 49);

// Versions 6 to 9 by their minor number.
int codeOf6(const WindowsVersion& version) {
    const bool workstation = version.type == WindowsVersion::Workstation;
    switch (version.minor) {
        case 0:
            return -11;
        case 1:
            return -15;
        case 2:
        case 3:
            return -17;
        case 4:
            return workstation ? -19 : -13;
        // Reached by minor numbers from 5 up.
        default:
            return workstation ? -15 : -13;
    }
}

QString nameOf6(const WindowsVersion& version) {
    constexpr std::array workstations = {" Vista", " 7", " 8", " 8.1"};
    constexpr std::array servers = {" 2008", " 2008 R2", " 2012"};
    // A negative minor number becomes a huge one here, so the single comparison with the size
    // below catches it too.
    const auto minor = static_cast<size_t>(version.minor);
    if (version.type == WindowsVersion::Workstation)
        return minor < workstations.size() ? workstations[minor] : " (unknown)";
    return minor < servers.size() ? servers[minor] : " (unknown)";
}

QString nameOf(const WindowsVersion& version) {
    if (version.major >= 10) return WindowsVersionCode(version) == windows11 ? "Windows 11 x64" : "Windows 10";
    if (version.major >= 6) {
        // Product 0 and product 50 both lie outside the table and give " Unknown Edition". Product
        // 20 lies inside with an empty name, so nothing is added.
        const bool known = version.product >= 1 && version.product <= static_cast<int>(editions.size());
        return (version.major == 6 ? "Windows" + nameOf6(version) : "Windows NT (unknown)") + " x64" +
               (known ? editions[static_cast<size_t>(version.product) - 1] : " Unknown Edition");
    }
    // Only major versions below 6 get this far, so the codes run from 0 to -4, and -4 falls to the
    // default.
    switch (WindowsVersionCode(version)) {
        case 0:
            return "Windows NT";
        case -1:
            return "Windows 2000";
        case -2:
            return "Windows XP x64";
        case -3:
            return "Windows 2003 x64";
        default:
            return "Windows NT x64";
    }
}

}  // namespace

int WindowsVersionCode(const WindowsVersion& version) {
    if (version.major >= 10) return version.build >= firstBuildOf11 ? windows11 : windows10;
    if (version.major >= 6) return codeOf6(version);
    // Everything before version 5 shares one code, whatever its minor number.
    if (version.major < 5) return 0;
    switch (version.minor) {
        case 0:
            return -1;
        case 1:
            return -2;
        // Version 5.2 stands for two systems, Windows XP x64 and Windows 2003, which only the type
        // can separate.
        case 2:
            return version.type == WindowsVersion::Server ? -3 : -2;
        default:
            return -4;
    }
}

QString WindowsVersionLine(const WindowsVersion& version) {
    const QString name = nameOf(version);
    // Asks whether a revision is present, not whether it is above zero, so build 22631 with
    // revision 0 reads "22631.0". Windows 10 keeps the longer form even if it has a revision.
    if (WindowsVersionCode(version) <= windows11 && version.updateRevision) {
        return QString("%1  (OS Build %2.%3)").arg(name).arg(version.build).arg(*version.updateRevision);
    }
    return QString("%1 Version %2.%3 (OS Build %4 )")
        .arg(name)
        .arg(version.major)
        .arg(version.minor)
        .arg(version.build);
}

int GetWindowsVersionText(QString* text) {
    // The text is optional: callers that only compare versions pass nothing and skip the queries.
    if (text) {
        *text = QString("%1 (Linux %2, %3)")
                    .arg(QSysInfo::prettyProductName(), QSysInfo::kernelVersion(), QSysInfo::currentCpuArchitecture());
    }
    return windows10;
}
