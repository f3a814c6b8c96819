#include "engine/frontend/read_source.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>

#include "common/base/descriptor.h"
#include "common/testing/folder_test.h"
#include "common/testing/refused_call.h"

namespace {

// As the files of FTP sites are that a file manager shows.
TEST_F(FolderTest, AFileWithoutPlacesIsFetchedOnceUnlessTheUserCancels) {
    const ArcCommand command;
    ArcResult result;
    write(folder / "far", "text");
    const Descriptor file(open((folder / "far").c_str(), O_RDONLY | O_CLOEXEC));
    struct stat before {
    }, now{};
    ASSERT_EQ(fstat(file.get(), &before), 0);
    char bytes[4] = {};
    for (const bool isCancelled : {true, false}) {
        EngineRun run(command, nullptr, result);
        if (isCancelled) run.cancel();
        RunWithRefusedCall(SYS_pread64, ESPIPE, [&] {
            EXPECT_EQ(ReadSource(run, file.get(), 0, bytes, sizeof bytes), -1);
            EXPECT_EQ(errno, isCancelled ? ECANCELED : ESPIPE);
        });
        ASSERT_EQ(fstat(file.get(), &now), 0);
        EXPECT_EQ(now.st_ino == before.st_ino, isCancelled);
        EXPECT_EQ(now.st_mtim.tv_nsec, before.st_mtim.tv_nsec) << "it would count as changed";
    }
    EngineRun run(command, nullptr, result);
    EXPECT_EQ(ReadSource(run, file.get(), 0, bytes, sizeof bytes), 4);
    EXPECT_EQ(std::string_view(bytes, sizeof bytes), "text");
}

}  // namespace
