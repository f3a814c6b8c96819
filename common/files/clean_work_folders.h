#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

// Removes what lies in the work folders of runs that are gone, what they left unfinished beside the user's files, and
// "opened" folders after their day. Work is put into Data/rescued first. Gives where it lies now: what could not be
// moved, as on a full disk, is still in its work folder and waits there for the next time. Where nobody reads that,
// Unsaved::Stays leaves all of it. What can still be pasted stays, and what programs work with.
enum class Unsaved { IsRescued, Stays };
struct Cleaning {
    Unsaved unsaved = Unsaved::IsRescued;
    // Files that the clipboard names. Nothing: nobody can tell, and lent files stay a week.
    std::optional<std::vector<std::string>> clipboard = std::vector<std::string>();
    // Once it is set, files that nobody would miss wait for the next time: there may be very many.
    const std::atomic<bool>* stop = nullptr;
    // Of programs that still run nothing is touched, not even what they have closed: they ask about it themselves.
    bool onlyEnded = false;
    // Work that stays where it is for now.
    std::set<std::filesystem::path> waiting = {};
};
std::vector<std::filesystem::path> CleanTempWorkFolders(const Cleaning& cleaning = {});

// At the end of the program: of this run's folder only work and lent files stay.
void RemoveOwnWorkFolders();

// The archive has got a password. What was opened of it before, and of archives inside it, in whichever run, goes with
// the last window from now on.
void MakeCopiesSecret(const std::filesystem::path& archive);

// LaidFolders with files from encrypted archives that runs have left which are gone, and this one's.
enum class Runs { Dead, DeadAndOwn };
std::vector<std::filesystem::path> SecretFolders(Runs runs);

// Their larger LaidFolders, where all together take much of the little room that a disk has left, or would with `more`
// bytes. Those from which a program has just got something are not among them: it may still be starting. Neither are
// those with a rescued edit that its archive is to get.
std::vector<std::filesystem::path> CrowdingFolders(Runs runs, uint64_t more = 0);
