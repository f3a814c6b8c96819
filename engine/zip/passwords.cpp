#include "engine/zip/passwords.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "common/text/coding.h"
#include "engine/frontend/name_code_page.h"

namespace {

// Archives hold no word on how a password became bytes: today it is UTF-8, older tools took the system's code page.
// That of another country is known when the user has chosen it for the names. Accents are nearly always those of
// Western Windows, whose own programs and whose command line have a page each.
std::vector<std::string> formsOf(const std::string& password, const std::string& archive) {
    std::vector<std::string> forms = {password};
    if (IsAscii(password)) return forms;
    constexpr int western = 1252, westernCommandLine = 850;
    const int usual = OldCodePage();
    for (const int page : {usual, ChosenNameCodePage(archive).value_or(usual), western, westernCommandLine}) {
        bool lossy = false;
        std::string old = EncodeText(password, page, &lossy);
        if (!lossy && !std::ranges::count(forms, old)) forms.insert(forms.begin(), std::move(old));
    }
    return forms;  // the last one comes first
}

}  // namespace

bool ZipPasswords::fitsAnother(const std::function<ZipState()>& attempt) {
    for (const std::string& other : m_run.knownPasswords()) {
        for (const std::string& form : formsOf(other, m_run.command.archive)) {
            if (form == m_current) continue;
            m_reader.usePassword(form);
            if (attempt() != ZipState::Good) continue;
            m_current = form;
            m_unproven = other;
            return true;
        }
    }
    m_reader.usePassword(m_current);
    return false;
}

ZipState ZipPasswords::read(const ZipEntry& entry, const std::string& path, const std::function<ZipState()>& contents) {
    const auto attempt = [&] {
        const ZipState state = contents();
        const bool isRead = state == ZipState::Good || state == ZipState::Stopped || !m_reader.isUnreadable();
        return isRead ? state : ZipState::Unreadable;
    };
    ZipState state = attempt();
    if (!entry.encrypted()) return state;
    const bool mayPassWrong = !entry.hasAes() && !entry.hasStrongEncryption();
    std::optional<std::string> tried;
    std::vector<std::string> forms, doubted;
    while (true) {
        // The old encryption lets one wrong password in 256 pass; then the data makes no sense. With one that has
        // opened another entry, here or in another thread, it is the data that is damaged.
        const bool isProven = m_current == m_proven || (forms.empty() && m_unproven && m_run.hasOpened(*m_unproven));
        const bool doubtful = state == ZipState::BadData && mayPassWrong && !isProven;
        if (state != ZipState::NeedsPassword && state != ZipState::WrongPassword && !doubtful) break;
        if (doubtful && tried) doubted.push_back(*tried);
        if (forms.empty()) {
            // One of its forms fitted but made no sense, and by now it has opened others: the data are damaged.
            if (m_unproven && std::ranges::count(doubted, *m_unproven) && m_run.hasOpened(*m_unproven))
                return ZipState::BadData;
            std::string next;
            if (m_run.password(path, tried, next) != EngineRun::Answer::Given) return ZipState::Stopped;
            if (std::ranges::count(doubted, next))
                return ZipState::BadData;  // whoever insists is right: it is the data
            tried = m_unproven = next;
            forms = formsOf(next, m_run.command.archive);
        }
        m_current = std::move(forms.back());
        forms.pop_back();
        m_reader.usePassword(m_current);
        state = attempt();
    }
    if (state == ZipState::BadData && mayPassWrong && fitsAnother(attempt)) state = ZipState::Good;
    const bool isProof = entry.size != 0 || entry.hasAes() || entry.hasStrongEncryption();
    if (state == ZipState::Good && isProof) {
        m_proven = m_current;
        if (m_unproven) m_run.passwordAccepted(*std::exchange(m_unproven, std::nullopt));
    }
    return state;
}
