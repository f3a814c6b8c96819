#include "app/core/file_dialogs.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QListView>
#include <QPushButton>
#include <filesystem>

#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/testing/window_tests.h"

TEST(FileDialogs, SavingAddsTheChosenFormatsExtension) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    const struct {
        const char *name, *extension, *expected;
    } cases[] = {{"data.zip", "tar.gz", "data.tar.gz"}, {"data.tar.xz", "tgz", "data.tgz"}};
    for (const auto& one : cases) {
        FileRequest request;
        request.mode = FileRequest::Save;
        request.start = folder;
        request.name = one.name;
        request.choices = {{"ZIP", "zip", 2}, {"TAR-GZ", one.extension, 5}};
        WhenDialogOpens([](QWidget* window) {
            auto* dialog = qobject_cast<QFileDialog*>(window);
            ASSERT_TRUE(dialog);
            const QString second = dialog->nameFilters().at(1);
            dialog->selectNameFilter(second);
            emit dialog->filterSelected(second);
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        });
        const std::vector<std::string> chosen = ShowFileDialog(request);
        ASSERT_EQ(chosen.size(), 1u);
        EXPECT_EQ(chosen.front(), folder / one.expected);
        EXPECT_EQ(request.choice, 1);
    }
    RemoveFolderTree(folder, reason);
}

TEST(FileDialogs, ALargerFontCutsNoPlaces) {
    const QFont usual = QApplication::font();
    for (const int factor : {1, 2}) {  // Qt keeps the width of the first
        QFont font = usual;
        font.setPointSizeF(usual.pointSizeF() * factor);
        QApplication::setFont(font);
        WhenDialogOpens([](QWidget* dialog) {
            const auto* places = dialog->findChild<QListView*>("sidebar");
            ASSERT_TRUE(places);
            EXPECT_GE(places->viewport()->width(), places->sizeHintForColumn(0));
            dialog->close();
        });
        FileRequest request;
        EXPECT_TRUE(ShowFileDialog(request).empty());
    }
    QApplication::setFont(usual);
}

TEST(FileDialogs, FormatsLeaveOutTheArchivesOwn) {
    const std::vector<FormatChoice> choices = ArchiveFormatChoices(ArchiveTypeCode::Zip, TarArchiveKind::NotTar, "zip");
    EXPECT_EQ(choices.front().value, KeepFormat);
    for (const FormatChoice& choice : choices) EXPECT_NE(choice.value, FormatValue(ArchiveTypeCode::Zip));
}

TEST(FileDialogs, HistoriesKeepNewestFirstWithoutTwins) {
    WriteHistory({"DirHistory", "File%d"}, {"/a", "/b/", "/A"});
    QComboBox box;
    LoadHistoryCombo(&box, {"DirHistory", "File%d"}, true);
    ASSERT_EQ(box.count(), 3);
    SaveHistoryCombo(&box, "/b", {"DirHistory", "File%d"}, 2, true);
    EXPECT_EQ(ReadHistory({"DirHistory", "File%d"}), (std::vector<std::string>{"/b/", "/a/"}));
    WriteHistory({"DirHistory", "File%d"}, {});
}
