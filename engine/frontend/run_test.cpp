/*
 * Checks how a run deals with passwords, progress and missing hosts, and how entries are batched
 * and selected. A listener with prepared answers stands in for the host and records what it was
 * asked, and openAll() plays the part of a handler that tries passwords until one fits. The
 * progress tests depend on the real clock, so their limits leave room for slow machines. The last
 * two tests feed an EntryBatch and a Selection with small made-up lists.
 */
#include "engine/frontend/run.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "engine/frontend/handler.h"
#include "engine/frontend/selection.h"

namespace {

// The callbacks capture nothing and reach the object through `owner`. A copy would still point to
// the first object, so it has to stay where it was made.
struct Listener {
    std::vector<std::string> answers;  // to questions for a password; "" skips, "!" cancels
    std::vector<int> wrong;
    int positions = 0, accepted = 0;
    ZelborHost host{.size = sizeof(ZelborHost), .owner = this};

    Listener() {
        // The comma yields 0 after counting, so the run is not cancelled.
        host.position = [](void* owner, uint64_t) { return ++static_cast<Listener*>(owner)->positions, 0; };
        host.passwordAccepted = [](void* owner, const char*, const char*) {
            ++static_cast<Listener*>(owner)->accepted;
        };
        host.password = [](void* owner, const char*, const char*, int wrong, char* answer, size_t room) -> int {
            auto& self = *static_cast<Listener*>(owner);
            self.wrong.push_back(wrong);
            // The question was recorded just before, so the count less one is its index. One
            // question more than there are answers makes at() throw, and so does not go unnoticed.
            const std::string text = self.answers.at(self.wrong.size() - 1);
            // copy() writes no ending zero; the run's buffer is filled with zeros beforehand.
            text.copy(answer, room - 1);
            return text.empty() ? ZelborNo : text == "!" ? ZelborCancel : ZelborYes;
        };
    }
};

// Opens items as an encrypted archive would; gives how many were opened.
int openAll(EngineRun& run, const std::vector<std::string>& keys) {
    int opened = 0;
    for (const std::string& key : keys) {
        // Begins empty for each key, as for a new item: that makes the run start with the password
        // that fitted last.
        std::optional<std::string> tried;
        std::string password;
        // Skip and Cancel both end the tries for this key. After a cancel the remaining keys get
        // Cancel at once, without a question.
        while (run.password("item", tried, password) == EngineRun::Answer::Given) {
            if (password == key) {
                run.passwordAccepted(password);
                ++opened;
                break;
            }
            tried = password;
        }
    }
    return opened;
}

}  // namespace

TEST(EngineRun, Passwords) {
    struct Case {
        std::optional<std::string> own;
        std::vector<std::string> keys, answers;
        int opened;
        std::vector<int> wrong;
        int code;
    };
    // In the second row "old" fails, so both questions come with wrong = 1, and the second "k"
    // needs none. In the third, "m" is asked for after "k" failed, and the last "k" is found among
    // the known ones after "m". The empty password of the sixth asks nothing and leaves only a
    // failed item. The last two rows give answers spelled otherwise than the keys, which must open
    // them all the same.
    const Case cases[] = {
        {"k", {"k", "k"}, {}, 2, {}, ArcDone},
        {"old", {"k", "k"}, {"bad", "k"}, 2, {1, 1}, ArcDone},
        {std::nullopt, {"k", "k", "m", "k"}, {"k", "m"}, 4, {0, 1}, ArcDone},
        {std::nullopt, {"k", "m"}, {"k", ""}, 1, {0, 1}, ArcSomeFailed},
        {std::nullopt, {"k", "m"}, {"!"}, 0, {0}, ArcPasswordWrong},
        {"", {"k"}, {}, 0, {}, ArcSomeFailed},
        {std::nullopt, {"か\u3099", "é", "m"}, {"が", "e\u0301", "m"}, 3, {0, 1, 1}, ArcDone},
        {std::nullopt, {"k", "é", " m "}, {"k ", "\u3000e\u0301\u00a0", " m "}, 3, {0, 1, 1}, ArcDone},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        Listener listener;
        listener.answers = c.answers;
        ArcCommand command;
        command.password = c.own;
        ArcResult result;
        EngineRun run(command, &listener.host, result);
        EXPECT_EQ(openAll(run, c.keys), c.opened);
        EXPECT_EQ(listener.wrong, c.wrong);
        // The comparison with a bool also demands that it is told once at most, however many items
        // were opened.
        EXPECT_EQ(listener.accepted, c.opened > 0);
        EXPECT_EQ(run.outcome(), c.code);
    }
}

TEST(EngineRun, APasswordThatAnotherWorkerWasToldIsNotAskedAgain) {
    Listener listener;
    listener.answers = {"bad", "k", "m"};
    const ArcCommand command;
    ArcResult result;
    EngineRun run(command, &listener.host, result);
    EXPECT_EQ(openAll(run, {"k"}), 1);
    std::string password;
    // "bad" and "k" are known now, and "k" fitted last, so this thread begins at "k" and goes on
    // to "bad".
    run.password("item", std::nullopt, password);
    run.password("item", "k", password);
    EXPECT_EQ(password, "bad");
    // The other thread tries "k" and "bad" and is then told "m", which becomes the one that fitted
    // last. This thread must still reckon from its own beginning: after "bad" it passes over "k"
    // and gets "m" without a fourth question.
    std::thread([&] { EXPECT_EQ(openAll(run, {"m"}), 1); }).join();
    EXPECT_EQ(run.password("item", "bad", password), EngineRun::Answer::Given);
    EXPECT_EQ(password, "m");
    EXPECT_EQ(listener.wrong.size(), 3u);
}

TEST(EngineRun, NobodyListening) {
    ArcCommand command;
    ArcResult result;
    EngineRun run(command, nullptr, result);
    run.start(10, 1);
    run.advance(10);
    run.item("x");
    std::string text;
    EXPECT_EQ(run.overwrite({}, {}, &text), ZelborNo);
    EXPECT_EQ(run.codePage("\xFF"), -1);
    EXPECT_EQ(run.password("x", std::nullopt, text), EngineRun::Answer::Skip);
    EXPECT_FALSE(run.nextVolume("b.r01"));
    // The skipped password and the refused overwriting are both failures, but the missing password
    // outweighs them.
    EXPECT_EQ(run.outcome(), ArcPasswordWrong);
}

TEST(EngineRun, TheLastItemIsToldWithItsNumberWhileItLasts) {
    std::string told;
    const ZelborHost host{
        .size = sizeof(ZelborHost), .owner = &told, .name = [](void* owner, const char* path, uint32_t number) {
            *static_cast<std::string*>(owner) = path + std::to_string(number);
        }};
    ArcCommand command;
    ArcResult result;
    EngineRun run(command, &host, result);
    // The first name goes out at once and opens a pause. Those that follow within it are only
    // kept, each replacing the one before.
    for (int i = 0; i < 99; ++i) run.item("small");
    run.item("large");
    for (int tries = 0; tries < 1000 && !told.starts_with("large"); ++tries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // No timer tells the name that waits; it takes another call that makes progress. The loop
        // gives up after some ten seconds.
        run.advance(1);
    }
    EXPECT_EQ(told, "large100");
}

TEST(EngineRun, ProgressIsThrottledAndAFullDiskToldOnce) {
    Listener listener;
    ArcCommand command;
    command.switches = {"-mx=7", "-j"};
    ArcResult result;
    EngineRun run(command, &listener.host, result);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 100'000; ++i) run.advance(1);
    const auto tenths = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(100);
    // Reports come 200 milliseconds apart, so about one in two tenths is expected; the bound
    // allows more than that.
    EXPECT_LE(listener.positions, 5 + tenths);
    EXPECT_GE(listener.positions, 1);
    EXPECT_EQ(run.number("-mx=", 5), 7);
    EXPECT_EQ(run.number("-mmt=", 5), 5);
    EXPECT_TRUE(run.has("-j"));
    run.abort("a", "full");
    // Adds nothing, since the run is already broken: one failure remains.
    run.failed("b", "cannot write");
    EXPECT_TRUE(run.cancelled());
    EXPECT_EQ(result.failures.size(), 1u);
    EXPECT_EQ(run.outcome(), ArcFailed);
}

TEST(EntryBatch, HandsOverAllInOrderUntilTheSinkStops) {
    struct Seen {
        std::vector<std::string> paths;
        size_t stopAt;
    };
    const ArcListSink sink = [](void* owner, const ArcListItem* items, uint32_t count) {
        auto& seen = *static_cast<Seen*>(owner);
        for (uint32_t i = 0; i < count; ++i)
            seen.paths.push_back(std::string(items[i].path) + items[i].method.data()[0]);
        return seen.paths.size() >= seen.stopAt ? -1 : 0;
    };
    // The sink is only heard between batches. It wants to stop at 1500, but the batch that reaches
    // this number comes whole, and 2000 have been handed over by then.
    for (const auto& [stopAt, expected] : {std::pair<size_t, size_t>{9999, 2500}, {1500, 2000}}) {
        ArcCommand command;
        ArcResult result;
        EngineRun run(command, nullptr, result);
        Seen seen{{}, stopAt};
        EntryBatch batch(run, &seen, sink);
        for (int i = 0; i < 2500 && batch.add(std::to_string(i), "m", "", {}); ++i) {
        }
        // Hands over what did not fill a batch; without it the end of the 2500 would be missing.
        if (!run.cancelled()) batch.flush();
        // Must end the test on a difference, because the next line reads element 1999.
        ASSERT_EQ(seen.paths.size(), expected);
        EXPECT_EQ(seen.paths[1999], "1999m");
    }
}

TEST(Selection, NamesMeanExactlyTheirEntries) {
    const std::vector<std::string_view> entries = {"README", "readme", "*",     "a?.txt", "ab.txt", "d/",
                                                   "d/x/y",  "dd",     "twice", "twice",  "moved"};
    struct Case {
        ArcName name;
        std::vector<uint32_t> wanted;
    };
    // Wildcards count only in a Pattern, which also ignores case; otherwise "*" is the entry of
    // that name. "d" alone means the folder, and as a Tree what lies in it, but not "dd". An index
    // picks one of two equal names: 9 gives the second "twice", while 4 belongs to another name
    // and gives the first. For "moved" the index 99 is past the end, and the name alone decides.
    const Case cases[] = {{{"README"}, {0}},
                          {{"*"}, {2}},
                          {{"a?.txt"}, {3}},
                          {{"A?.TXT", ArcName::Pattern}, {3, 4}},
                          {{"d"}, {5}},
                          {{"d", ArcName::Tree}, {5, 6}},
                          {{"d/x/", ArcName::Tree}, {6}},
                          {{"twice"}, {8, 9}},
                          {{"twice", ArcName::Entry, 9}, {9}},
                          {{"twice", ArcName::Entry, 4}, {8}},
                          {{"moved", ArcName::Entry, 99}, {10}},
                          {{"gone"}, {}}};
    for (const Case& c : cases) {
        const std::vector<ArcName> names = {c.name};
        Selection selection(names);
        selection.settle(entries);
        std::vector<uint32_t> wanted;
        for (uint32_t i = 0; i < entries.size(); ++i) {
            if (selection.wants(entries[i], i)) wanted.push_back(i);
        }
        EXPECT_EQ(wanted, c.wanted) << c.name.path << " " << c.name.index;
        // A name is reported as not found exactly when it selected nothing.
        EXPECT_EQ(selection.notFound().empty(), !wanted.empty());
    }
    // Without names everything is wanted, even before settle() was called.
    EXPECT_TRUE(Selection({}).wants("anything", 0));
}
