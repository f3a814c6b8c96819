/*
 * Plays random sequences of archive commands against a model in memory. One generator, seeded anew
 * for a sequence, makes all the choices, so the seed alone brings a run back. After a step the
 * archive is listed, read and compared with the model; the extracting step also keeps a model of
 * the output folder. Steps that break a command off or damage the archive check besides that
 * nothing is half done or lost. The steps share the model, the encryption flag and the notes of
 * what was done, and the first failure ends the run.
 */
#include <signal.h>
#include <sys/resource.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <set>

#include "common/archives/contents.h"
#include "common/files/times.h"
#include "engine/frontend/archive_test.h"

namespace fs = std::filesystem;

// Random commands on each format that can be changed. After each one the archive must hold what a model of it says.
// The sequences are the same in every run; KAVORO_SEED begins with another one and KAVORO_SEQUENCES makes more of them.

namespace {

constexpr const char* password = "secret";

struct Item {
    std::string text;
    int64_t written = 0;  // seconds
    bool isFolder = false;
    // The time is left out because contents() reads back only text and kind; it matters to the
    // Newer rule alone.
    bool operator==(const Item& other) const { return isFolder == other.isFolder && text == other.text; }
};
using Items = std::map<std::string, Item>;

// GoogleTest finds this by the argument's namespace. Texts can have thousands of bytes, so a
// message shows the first 20.
void PrintTo(const Item& item, std::ostream* out) {
    *out << (item.isFolder ? "/" : item.text.substr(0, 20));
}

// Archive or disk: a folder may also stand only in the paths below it.
class Model {
public:
    bool hasBelow(const std::string& path) const {
        // Keys are sorted, so the first one not less than "d/" lies below "d" if anything does.
        // "d.txt" comes before it, as a dot sorts before a slash.
        const auto next = items.lower_bound(path + "/");
        return next != items.end() && next->first.starts_with(path + "/");
    }
    bool hasFile(const std::string& path) const {
        const auto found = items.find(path);
        return found != items.end() && !found->second.isFolder;
    }
    bool isBelowFile(const std::string& path) const {
        // Goes from the nearest folder upwards: "d/e/c.bin" tests "d/e", then "d". A slash at 0
        // ends the loop, since end - 1 would wrap round and the search would start again from the
        // back.
        for (size_t end = path.rfind('/'); end != path.npos; end = end ? path.rfind('/', end - 1) : path.npos) {
            if (hasFile(path.substr(0, end))) return true;
        }
        return false;
    }

    // False: something of the other kind is in the way.
    bool add(const std::string& path, const Item& item, Overwrite rule) {
        const auto there = items.find(path);
        // A folder need not have an entry of its own, so a file is also refused where only paths
        // below its name exist.
        if (isBelowFile(path) || (item.isFolder ? hasFile(path) : hasBelow(path))) return false;
        if (there == items.end()) return items.emplace(path, item), true;
        // Still open here is a file meeting the entry of an empty folder, which hasBelow() does
        // not notice.
        if (there->second.isFolder != item.isFolder) return false;
        if (item.isFolder) return true;
        // Equal times keep the old file under Newer. Skip changes nothing either, yet counts as
        // success, for nothing was in the way.
        if (rule == Overwrite::All || (rule == Overwrite::Newer && item.written > there->second.written))
            there->second = item;
        if (rule == Overwrite::Rename) items.emplace(freeName(path), item);
        return true;
    }

    Items items;

private:
    std::string freeName(const std::string& path) const {
        // The number goes before the extension, and a dot in a folder's name is none: "d/a.txt"
        // becomes "d/a (1).txt", but in "f.x/b" the dot at 1 lies before the name's start at 4,
        // which gives "f.x/b (1)". Without a slash, npos + 1 is 0 and any dot counts.
        const size_t dot = path.rfind('.'), cut = dot == path.npos || dot < path.rfind('/') + 1 ? path.size() : dot;
        for (int number = 1;; ++number) {
            std::string name = path;
            name.insert(cut, " (" + std::to_string(number) + ")");
            if (!items.contains(name)) return name;
        }
    }
};

struct Format {
    const char* file;
    ArchiveTypeCode type;
    // Where folders are not kept, add() expects no entry for them, only that no file is in their
    // way.
    bool keepsFolders = true, encrypts = false;
};
void PrintTo(const Format& format, std::ostream* out) {
    *out << format.file;
}

class RandomChanges : public ArchiveTest, public testing::WithParamInterface<Format>, private ArcContentsTaker {
protected:
    // A write beyond RLIMIT_FSIZE raises SIGXFSZ, which would end the test program. Ignored, it
    // lets the write fail with an error, as breakOff() needs.
    RandomChanges() : ArchiveTest(GetParam().type, GetParam().file) { signal(SIGXFSZ, SIG_IGN); }

    static unsigned setting(const char* name, unsigned otherwise) {
        const char* value = std::getenv(name);
        return value ? static_cast<unsigned>(std::atoi(value)) : otherwise;
    }

    void runSequence(unsigned seed) {
        SCOPED_TRACE("seed " + std::to_string(seed) + ": KAVORO_SEED=" + std::to_string(seed));
        m_random.seed(seed);
        fs::remove(archive);
        m_model.items.clear();
        // The generator must have its seed before this first draw. About one sequence in three is
        // encrypted, where the format can do it.
        m_isEncrypted = GetParam().encrypts && below(3) == 0;
        using Step = void (RandomChanges::*)();
        // Adding stands here twice and so has two chances in eight. It must also be the first, as
        // the loop below falls back on index 0.
        constexpr Step steps[] = {&RandomChanges::add,      &RandomChanges::add,     &RandomChanges::remove,
                                  &RandomChanges::rename,   &RandomChanges::recrypt, &RandomChanges::extract,
                                  &RandomChanges::breakOff, &RandomChanges::damage};
        add();
        // Without an archive on the disk only adding is possible, since other steps read the
        // existing file. A failure stops the steps: model and archive have parted, and what
        // follows would only repeat that.
        for (int step = 0; step < 12 && !HasFailure(); ++step) {
            (this->*steps[fs::exists(archive) ? below(std::size(steps)) : 0])();
            compare();
        }
        // Another program has to accept the result too. An empty model is left out, as there may
        // be no archive then.
        if (!m_model.items.empty() && !HasFailure()) expectSound((std::string("7z t -p") + password).c_str());
        if (HasFailure()) std::cout << m_done;
        m_done.clear();
    }

private:
    // The end must not be 0, which is why anyEntry() looks for an empty model first.
    size_t below(size_t end) { return m_random() % end; }
    template <size_t Size>
    std::string oneOf(const char* const (&names)[Size]) {
        return names[below(Size)];
    }
    std::string anyEntry() {
        // No source has this name, so a delete must fail with it and a rename gives up.
        if (m_model.items.empty()) return "none";
        return std::next(m_model.items.begin(), static_cast<ptrdiff_t>(below(m_model.items.size())))->first;
    }
    Item newFile() {
        // Random numbers make most texts differ, so a mix-up of two files shows. Resizing cuts the
        // number or fills it up with zero bytes, to 2999 at most.
        std::string text = std::to_string(m_random());
        if (below(4) == 0) text.resize(below(3000));
        if (below(8) == 0) text.clear();
        // Times are whole tens of seconds. A format that rounds to two seconds, as ZIP's DOS times
        // do, cannot change which of two files is newer.
        return {text, 1'600'000'000 + 10 * static_cast<int64_t>(below(5'000'000))};
    }
    void note(const std::string& what) { m_done += what + "\n"; }

    // A new source folder with some files and folders, and what of it goes in.
    Names makeSources(Items& wanted) {
        // The names are meant to collide: "d" and "d/e" can be files or folders, "f.x/b" has its
        // dot in the folder, and "d/e f" begins like "d/e" without lying below it.
        constexpr const char* paths[] = {"a.txt",     "b",     "d",           "d/a.txt", "d/e",
                                         "d/e/c.bin", "f.x/b", "日本/ソ.txt", "d/e f"};
        fs::remove_all(source);
        fs::create_directories(source);
        Names names;
        for (size_t left = 1 + below(4); left > 0; --left) {
            const std::string path = oneOf(paths);
            const fs::path place = source / path;
            std::error_code trouble;
            // The comma lets the error decide, because create_directories() also returns false for
            // a folder that was there. An error means that a file stands where a parent is needed;
            // such a draw is dropped, so fewer names may come out.
            if (fs::exists(place, trouble) || (fs::create_directories(place.parent_path(), trouble), trouble)) continue;
            Item item = newFile();
            item.isFolder = below(5) == 0;
            if (item.isFolder) {
                item.text.clear();
                fs::create_directory(place);
            } else {
                put(path, item.text);
                // Comes after the writing, which would set the time to now.
                SetFileTimes(place, FromUnixTime(item.written), NoTime, trouble);
            }
            names.push_back({path});
            wanted.emplace(path, item);
        }
        return names;
    }

    void add() {
        constexpr Overwrite rules[] = {Overwrite::All, Overwrite::Newer, Overwrite::Skip, Overwrite::Rename};
        Items wanted;
        Names names;
        const auto isFile = [](const auto& item) { return !item.second.isFolder; };
        // A new archive needs at least one file: folders alone would leave a cabinet with nothing
        // to hold.
        while (names.empty() || (!fs::exists(archive) && std::ranges::none_of(wanted, isFile)))
            names = makeSources(wanted = {});
        command.overwrite = rules[below(std::size(rules))];
        command.password = passwordForMore();
        std::string text = "add, rule " + std::to_string(static_cast<int>(command.overwrite)) + ":";
        bool isComplete = true;
        for (const ArcName& name : names) {
            const Item& item = wanted.at(name.path);
            text += " " + name.path + (item.isFolder ? "/" : "");
            // The &= below does not stop at the first refusal, so the model also takes the names
            // after it, as the command is expected to.
            const bool isKept = !item.isFolder || GetParam().keepsFolders;
            isComplete &= isKept ? m_model.add(name.path, item, command.overwrite)
                                 : !m_model.hasFile(name.path) && !m_model.isBelowFile(name.path);
        }
        note(text);
        const int code = run('a', names);
        // Checked both ways: a name that the model refuses must make the command fail. Nothing to
        // do is a success, since Skip or Newer may keep all that was there.
        EXPECT_EQ(code == ArcDone || code == ArcNothingToDo, isComplete) << code << " " << failures();
    }

    void remove() {
        const ArcName name = {anyEntry(), below(2) ? ArcName::Tree : ArcName::Entry};
        note("delete " + name.path + (name.kind == ArcName::Tree ? " and all below" : ""));
        // What the model erases is the expected result. With ArcName::Entry a folder loses only
        // its own entry and what lies below stays.
        EXPECT_EQ(run('d', {name}) == ArcDone, m_model.items.erase(name.path) > 0) << failures();
        if (name.kind != ArcName::Tree) return;
        std::erase_if(m_model.items, [&](const auto& item) { return item.first.starts_with(name.path + "/"); });
    }

    // A file onto another place, or a folder with its contents to a new one.
    void rename() {
        constexpr const char* places[] = {"a.txt", "b", "d/a.txt", "new", "new/deep.x", "d/e/文書"};
        const std::string from = anyEntry();
        if (!m_model.items.contains(from)) return;
        const bool isFolder = m_model.items.at(from).isFolder;
        // Folders get a new random name, so only files meet the overwrite rule.
        const std::string to = isFolder ? "moved" + std::to_string(m_random()) : oneOf(places);
        // A file "new" cannot become "new/deep.x", as it would have to be its own folder.
        if (to == from || to.starts_with(from + "/")) return;
        command.overwrite = below(2) ? Overwrite::All : Overwrite::Skip;
        command.targets = {to};
        note("rename " + from + " to " + to + (command.overwrite == Overwrite::All ? " over all" : ""));
        // Works on a copy, so a refused rename leaves the model alone. The source goes out first,
        // or "new/deep.x" would itself keep the name "new" from becoming a file.
        Model after = m_model;
        std::erase_if(after.items,
                      [&](const auto& item) { return item.first == from || item.first.starts_with(from + "/"); });
        // Cabinets refuse to move a file over another one.
        const bool isTaken =
            after.items.contains(to) && (command.overwrite != Overwrite::All || type == ArchiveTypeCode::Cab);
        bool isDone = !isTaken && after.add(to, m_model.items.at(from), Overwrite::All);
        // Only the front is exchanged: with "d" moved to "moved7", "d/e/c.bin" becomes
        // "moved7/e/c.bin".
        for (const auto& [path, item] : m_model.items) {
            if (path.starts_with(from + "/")) after.items.emplace(to + path.substr(from.size()), item);
        }
        if (isDone) m_model = after;
        EXPECT_EQ(run('n', {{from, isFolder ? ArcName::Tree : ArcName::Entry}}) == ArcDone, isDone) << failures();
        // The steps share one command, and targets left in it would still be there for the next.
        command.targets.clear();
    }

    void recrypt() {
        if (type != ArchiveTypeCode::Zip) return;
        const char letter = m_isEncrypted ? 'D' : 'E';
        command.password = password;
        note(letter == 'E' ? "encrypt" : "decrypt");
        const int code = run(letter);
        EXPECT_TRUE(code == ArcDone || code == ArcNothingToDo) << code << " " << failures();
        // After ArcNothingToDo the archive is as it was, and so must be the flag, which decides
        // whether later additions get a password.
        if (code == ArcDone) m_isEncrypted = letter == 'E';
    }
    std::optional<std::string> passwordForMore() const {
        return m_isEncrypted ? std::optional<std::string>(password) : std::nullopt;
    }

    void extract() {
        constexpr Overwrite rules[] = {Overwrite::All, Overwrite::Newer, Overwrite::Skip, Overwrite::Rename};
        fs::remove_all(out);
        fs::create_directories(out);
        Model disk;
        for (const auto& [path, item] : m_model.items) {
            // About half of the files find an older or newer one in their place, so that the
            // overwrite rule has something to decide.
            if (item.isFolder || below(2)) continue;
            const Item old = newFile();
            std::error_code trouble;
            FolderTest::write(out / path, old.text);
            SetFileTimes(out / path, FromUnixTime(old.written), NoTime, trouble);
            disk.items.emplace(path, old);
        }
        command.overwrite = rules[below(std::size(rules))];
        command.password = password;
        note("extract, rule " + std::to_string(static_cast<int>(command.overwrite)));
        for (const auto& [path, item] : m_model.items) disk.add(path, item, command.overwrite);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        Items arrived;
        for (const fs::directory_entry& one : fs::recursive_directory_iterator(out)) {
            const std::string path = one.path().lexically_relative(out);
            // Folders that the model does not list came about as parents of files and are no
            // difference.
            if (!one.is_directory())
                arrived.emplace(path, Item{read(one.path())});
            else if (disk.items.contains(path))
                arrived.emplace(path, Item{.isFolder = true});
        }
        // With Rename the names depend on the order. If "a.txt" is on the disk and the archive
        // holds "a.txt" and "a (1).txt", the first to arrive takes "a (1).txt". Then only the
        // texts can be compared.
        const bool isNamedByOrder = command.overwrite == Overwrite::Rename;
        EXPECT_TRUE(isNamedByOrder || arrived == disk.items) << testing::PrintToString(arrived);
        EXPECT_EQ(textsOf(arrived), textsOf(disk.items));
    }
    // A multiset, so that two files with the same text count twice.
    static std::multiset<std::string> textsOf(const Items& items) {
        std::multiset<std::string> texts;
        for (const auto& [path, item] : items) texts.insert(item.text);
        return texts;
    }

    // By the user or by a full disk, for which a limit on file sizes stands. All or nothing.
    void breakOff() {
        const std::string before = read(archive);
        const Item item = {std::string(below(200'000), 'x') + std::to_string(m_random()), 1'700'000'000};
        std::error_code trouble;
        // An earlier step may have left a folder with this name.
        fs::remove_all(source / "b");
        put("b", item.text);
        SetFileTimes(source / "b", FromUnixTime(item.written), NoTime, trouble);
        command.overwrite = Overwrite::All;
        command.password = passwordForMore();
        rlimit old{};
        getrlimit(RLIMIT_FSIZE, &old);
        const bool isCancelled = below(2);
        // The limit lies anywhere from 0 to 1999 bytes above the old size, so writing can fail
        // early, late or not at all. Only the soft limit falls; a lowered hard one could not be
        // raised again without privileges.
        const rlimit small = {below(before.size() + 2000), old.rlim_max};
        note(isCancelled ? "cancel" : "full disk");
        // Counts the calls that may pass: with 2, the first two return 0 and the third returns -1
        // and cancels.
        size_t looks = below(4);
        host.owner = &looks;
        if (isCancelled)
            host.position = [](void* owner, uint64_t) { return (*static_cast<size_t*>(owner))-- == 0 ? -1 : 0; };
        else
            setrlimit(RLIMIT_FSIZE, &small);
        const int code = run('a', {{"b"}});
        // Must come before the checks, as the limit holds for the whole process and would also hit
        // test output that goes to a file.
        setrlimit(RLIMIT_FSIZE, &old);
        // The owner points to a local variable, so the callback must be gone before this returns.
        host.position = nullptr;
        // A late cancel or a generous limit lets the command finish. Otherwise the old archive
        // must be there byte for byte.
        if (code == ArcDone)
            EXPECT_TRUE(m_model.add("b", item, Overwrite::All));
        else
            EXPECT_TRUE(read(archive) == before) << code;
        size_t left = 0;
        for (const fs::directory_entry& one : fs::directory_iterator(folder))
            left += one.path().filename().string().starts_with('.');
        EXPECT_EQ(left, 0u) << "parts of a new archive";
    }

    // Whatever a change makes of a damaged archive, nothing that could be read before is lost.
    void damage() {
        const std::string sound = read(archive);
        std::string bytes = sound;
        // Drawn in thousandths: 450 in an archive of 2000 bytes gives 900. As 999 is the highest
        // draw, the place stays inside the file.
        const size_t at = bytes.size() * below(1000) / 1000;  // encrypted archives have no fixed size
        if (below(4))
            bytes[at] ^= static_cast<char>(1 << below(8));
        else
            bytes.resize(at);
        note("damage at " + std::to_string(at) + " of " + std::to_string(sound.size()));
        ArchiveTest::write(bytes);
        // Measured on the damaged archive, not taken from the model: only what can still be read
        // now has to survive.
        const Items before = contents();
        put("fresh", "fresh");
        command.overwrite = Overwrite::All;
        command.password = passwordForMore();
        const int code = run('a', {{"fresh"}});
        const Items after = contents();
        // Refusing the change is allowed as well; only a reported success must have brought the
        // new file.
        EXPECT_TRUE(code != ArcDone || after.contains("fresh"));
        EXPECT_TRUE(code != ArcDone || fs::file_size(archive) >= bytes.size()) << "what could not be read is gone";
        for (const auto& [path, item] : before) {
            const auto now = after.find(path);
            EXPECT_TRUE(now != after.end() && now->second == item) << path << " " << code << " " << failures();
        }
        // The model knows nothing of this step, so the archive has to be put back before
        // compare().
        ArchiveTest::write(sound);
    }

    void compare() {
        const Items now = fs::exists(archive) ? contents() : Items();
        EXPECT_EQ(now, m_model.items);
        EXPECT_FALSE(m_hasDoubles);
    }

    // What the archive lists and gives out whole.
    Items contents() {
        m_found.clear();
        m_hasDoubles = false;
        ArcCommand look;
        look.type = type;
        look.archive = archive;
        look.password = password;
        const auto add = [](void* owner, const ArcListItem* items, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i) {
                if (items[i].facts.kind & EntryFolder)
                    static_cast<Items*>(owner)->emplace(items[i].path, Item{.isFolder = true});
            }
            return 0;
        };
        // Errors are passed over on purpose: an entry that cannot be read is missing from the
        // result, and the callers notice that.
        ArcResult ignored;
        listEntries(look, nullptr, &m_found, add, ignored);
        look.letter = 'x';
        readContents(look, nullptr, *this, ignored);
        return m_found;
    }

    // Gathers the text by itself and hands it over in complete(), so an entry that breaks off does
    // not count as found.
    class Reader final : public ArcContentsReader {
    public:
        Reader(RandomChanges& test, std::string_view path) : m_test(test), m_path(path) {}
        void write(std::string_view bytes) override { m_text += bytes; }
        void hole(uint64_t length) override { m_text.append(length, '\0'); }
        void complete() override {
            const std::lock_guard hold(m_test.m_lock);
            // The insertion fails when the path is there already, from another file or from a
            // listed folder.
            m_test.m_hasDoubles |= !m_test.m_found.emplace(m_path, Item{m_text}).second;
        }

    private:
        RandomChanges& m_test;
        const std::string m_path;
        std::string m_text;
    };
    std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) override {
        return std::make_unique<Reader>(*this, item.path);
    }
    void hardLink(const ArcContentsItem&, std::string_view) override {}

    std::mt19937 m_random;
    Model m_model;
    bool m_isEncrypted = false;
    std::mutex m_lock;  // for the next two
    Items m_found;
    bool m_hasDoubles = false;
    std::string m_done;  // the commands so far
};
constexpr Format formats[] = {{"a.zip", ArchiveTypeCode::Zip, true, true},
                              {"a.7z", ArchiveTypeCode::SevenZip, true, true},
                              {"a.lzh", ArchiveTypeCode::Lzh},
                              {"a.cab", ArchiveTypeCode::Cab, false}};
// Test names may not contain a dot, so "a.zip" gives "zip".
INSTANTIATE_TEST_SUITE_P(Formats, RandomChanges, testing::ValuesIn(formats),
                         [](const auto& info) { return std::string(info.param.file).substr(2); });

}  // namespace

TEST_P(RandomChanges, LeaveWhatTheyShould) {
    // To repeat one failed sequence, set KAVORO_SEED to its number and KAVORO_SEQUENCES to 1.
    const unsigned first = setting("KAVORO_SEED", 1), count = setting("KAVORO_SEQUENCES", 10);
    for (unsigned seed = first; seed < first + count && !HasFailure(); ++seed) runSequence(seed);
}
