#include "common/settings/profile.h"
#include "engine/frontend/archive_test.h"

namespace {

template <ArchiveTypeCode Type>
class Adding : public ArchiveTest {
protected:
    Adding() : ArchiveTest(Type, "archive") {}

    void replacesDecomposedNames() {
        constexpr const char* name = "か\u3099.txt";  // as Macs write it, with the voice mark as a character of its own
        WriteProfileInt({"Option", "NfdToNfc"}, 1);
        for (const char* text : {"old", "new"}) {
            put(name, text);
            ASSERT_EQ(run('a', {{name}}), ArcDone) << failures();
        }
        EXPECT_EQ(list(), "が.txt");
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "が.txt"), "new");
        command.overwrite = Overwrite::Rename;
        for (int copy = 0; copy < 2; ++copy) EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
        EXPECT_EQ(list(), "が.txt が (1).txt が (2).txt");
    }
};
using AddingToLzh = Adding<ArchiveTypeCode::Lzh>;
using AddingToZip = Adding<ArchiveTypeCode::Zip>;

}  // namespace

TEST_F(AddingToLzh, ReplacesDecomposedNames) {
    replacesDecomposedNames();
}

TEST_F(AddingToZip, ReplacesDecomposedNames) {
    replacesDecomposedNames();
}

TEST_F(AddingToZip, KeepsTwoFilesWhoseNamesLookAlike) {
    const std::string names[] = {"か\u3099.txt", "が.txt"};
    for (const char* state : {"old ", "new "}) {
        for (const std::string& name : names) put(name, state + name);
        ASSERT_EQ(run('a', {{names[0]}, {names[1]}}), ArcDone) << failures();
        ASSERT_EQ(run('x'), ArcDone) << failures();
        for (const std::string& name : names) EXPECT_EQ(read(out / name), state + name);
    }
}
