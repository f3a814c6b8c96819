#pragma once

#include <atomic>
#include <filesystem>
#include <string>

// Notes the hidden name under which a new file or folder grows beside the user's, from before it is made until it is
// finished. When this run is killed, the next start finds the note and removes what has that name.
class UnfinishedNote {
public:
    explicit UnfinishedNote(const std::filesystem::path& part);
    ~UnfinishedNote();
    UnfinishedNote(const UnfinishedNote&) = delete;
    UnfinishedNote& operator=(const UnfinishedNote&) = delete;

    // For a part file that may grow large: the disk begins to write the note at once, and nobody waits for that.
    // Otherwise a power cut within half a minute could take the note, and leave the part file.
    void hurry();

    // For what could not be removed, as when the connection to its share has ended: that is left to the next start.
    void keep() { m_name.clear(); }
    static bool isAnyLeft();  // of this run's

    // For the installer, which has a record of its own and must not give a home from which it removes Kavoro a work
    // folder again.
    static void turnOff();

private:
    std::string m_name;  // as it is noted
};

// Removes what the notes in a dead run's folder name, except what somebody works on now. False: the notes are still
// needed, since `stop` was set before the end, or the share or stick is away on which some of it may lie.
bool RemoveUnfinished(const std::filesystem::path& notes, const std::atomic<bool>* stop = nullptr);
