#include "shell/classic/quick_look.h"

#include <signal.h>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "common/base/places.h"
#include "common/files/folders.h"

namespace {

constexpr int mostLooks = 16;  // threads that may hang on a dead mount

// What the threads report. It is never destroyed, because one of them may outlive the end of the program.
struct Shared {
    std::mutex mutex;
    std::condition_variable reported;
    int looks = 0;
    bool readingSettings = false;
    std::optional<MenuSettings> settings = DefaultMenuSettings();  // nothing after a removal
};

Shared& shared() {
    static Shared* const state = new Shared;
    return *state;
}

// The file manager's signals are not for our threads.
template <typename Work>
bool startThread(Work work) {
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    bool started = true;
    try {
        std::thread(std::move(work)).detach();
    } catch (const std::exception&) {
        started = false;
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return started;
}

void readSettings() {
    std::optional<MenuSettings> settings;
    try {
        if (IsThere(GetProgramFolder() / "kavshell")) settings = ReadMenuSettings();
    } catch (const std::exception&) {  // no menu, rather than the end of the file manager
    }
    const std::lock_guard guard(shared().mutex);
    shared().settings = std::move(settings);
    shared().readingSettings = false;
    shared().reported.notify_all();
}

// With the mutex held.
void startReadingSettings() {
    if (!shared().readingSettings) shared().readingSettings = startThread(readSettings);
}

}  // namespace

void PrepareQuickLook() {
    const std::lock_guard guard(shared().mutex);
    startReadingSettings();
}

std::optional<Look> QuickLook(const Selection& selection, std::chrono::milliseconds patience,
                              const std::function<Selection(Selection, const MenuSettings&)>& lookAtDisk) {
    const auto end = std::chrono::steady_clock::now() + patience;
    const auto seen = std::make_shared<std::optional<Selection>>();
    const auto look = [seen, selection, lookAtDisk] {
        std::optional<Selection> result;
        try {
            std::unique_lock guard(shared().mutex);
            shared().reported.wait(guard, [] { return !shared().readingSettings; });
            const MenuSettings settings = shared().settings.value_or(DefaultMenuSettings());
            guard.unlock();
            result = lookAtDisk(selection, settings);
        } catch (const std::exception&) {  // the guess will do
        }
        const std::lock_guard guard(shared().mutex);
        *seen = std::move(result);
        --shared().looks;
        shared().reported.notify_all();
    };

    std::unique_lock guard(shared().mutex);
    startReadingSettings();
    const bool looking = shared().looks < mostLooks && startThread(look);
    shared().looks += looking;
    shared().reported.wait_until(guard, end, [&] { return !shared().readingSettings && (*seen || !looking); });
    if (!shared().settings) return std::nullopt;
    Selection guessed = selection;
    guessed.type = TypeByExtension(selection.first);
    return Look{seen->value_or(guessed), *shared().settings};
}
