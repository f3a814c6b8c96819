#pragma once

#include <string>

#include "common/archives/command.h"

class QWidget;

// What testing found in one or more archives, for a single window.
class TestReport {
public:
    void add(const std::string& archive, const ArcResult& result);
    void addUntestable(const std::string& archive, const std::string& reason);

    bool isEmpty() const { return m_archives == 0; }
    bool isGood() const { return m_damaged + m_untested == 0; }
    void show(QWidget* owner) const;  // waits until it is closed

private:
    std::string m_log;
    int m_archives = 0, m_damaged = 0, m_untested = 0;
};

// Every entry is whole; an archive may lack its end mark.
inline bool isSound(const ArcResult& result) {
    return result.code == ArcDone || result.code == ArcEndMarkMissing;
}
std::string HeaderNote(const ArcResult& result);  // that headers of a sound ZIP are damaged; empty when none are
