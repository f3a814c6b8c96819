#pragma once

// Stands for whoever is in the middle of something in this program's windows, for as long as it lives. It is a member
// or a local variable of the very thing that it stands for, so nobody can be forgotten in it. For the window's thread.
//
// What arrives from outside (another program's archive, the news that a file has changed) waits until nobody is at
// work: CKAVORODoc::whenAtRest. The user's own next step waits for handlers only.
class AtWork {
public:
    enum Who {
        User,    // drags, types a name or a folder, chooses from a menu
        Handler  // asks, works or waits, and counts on what it saw when it began
    };
    explicit AtWork(Who who) : m_who(who) { ++s_count[who]; }
    ~AtWork() { --s_count[m_who]; }
    AtWork(const AtWork&) = delete;
    AtWork& operator=(const AtWork&) = delete;

    // Open menus and the dialogs of the program's libraries count, too; for anybody also a mouse button that is held.
    static bool isHandler();
    static bool isAnybody();

private:
    const Who m_who;
    inline static int s_count[2] = {};
};
