/*
 * Decodes the stored bytes of entry names and makes paths of them. ASCII names pass straight
 * through; the first other one makes judge() feed names to the one coding kept here until it is
 * settled, if need be by a second walk through the archive. What was settled then serves later
 * names, unless one is in doubt or cannot be read.
 */
#include "engine/formats/tar/tar_names.h"

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/formats/tar/tar_archive.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/tidy_path.h"

namespace {

constexpr int utf8 = 65001;

// Who has chosen EUC-JP in the options is asked only for names that are none.
int firstCodePage() {
    constexpr int eucJp = 51932;
    const int page = static_cast<int>(GetProfileInt({"Tar32", "CodePage"}));
    return page == utf8 && OldCodePage() == eucJp ? eucJp : page;
}

}  // namespace

TarNames::TarNames(EngineRun& run)
    : m_run(run),
      m_coding(firstCodePage()),
      m_compose(GetProfileInt({"Option", "NfdToNfc"})),
      m_skipMac(GetProfileInt({"Option", "SkipMacRes"}) && !run.has("--all")) {}

// The names follow one another in a stream. So they are looked through only when the first ones do not tell.
void TarNames::judge(std::string_view first) {
    // Set before the work, so that an archive that cannot be opened again does not by itself bring
    // every later name back here.
    m_isJudged = true;
    m_coding.look(first);
    if (!m_coding.isSettled()) {
        TarArchive again(m_run);
        if (!again.open(false)) return;
        TarReader reader(again.stream());
        for (TarEntry entry; !m_coding.isSettled() && !m_run.cancelledLately() && reader.next(entry);)
            m_coding.look(entry.name);
    }
    if (m_coding.prefersPage() && m_coding.codePage() == utf8)
        m_coding.useCodePage(ChooseNameCodePage(&m_run, m_run.command.archive, m_coding));
}

std::string TarNames::text(std::string_view bytes) {
    if (IsAscii(bytes)) return std::string(bytes);
    if (!m_isJudged || m_coding.isFirstInDoubt(bytes)) judge(bytes);
    // Nothing comes back when the bytes do not fit the coding. They are then added as evidence and
    // the code page is chosen anew; text() is the last resort.
    std::optional<std::string> name = m_coding.read(bytes);
    if (!name) {
        m_coding.look(bytes);
        m_coding.useCodePage(ChooseNameCodePage(&m_run, m_run.command.archive, m_coding));
        name = m_coding.read(bytes);
    }
    if (!name) name = m_coding.text(bytes);
    return m_compose ? NfdToNfcName(*name, true) : std::move(*name);
}

std::string TarNames::path(std::string_view bytes) {
    const std::string path = TidyPath(text(bytes));
    // A path of nothing but ".." names no place within the archive, so it becomes empty like the
    // top folder.
    return path == ".." ? "" : path;
}

bool TarNames::isLeftOut(const TarEntry& entry, std::string_view path) const {
    return m_skipMac && (entry.isMacCompanion || IsMacCompanion(path));
}
