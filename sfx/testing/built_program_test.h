#pragma once

#include <fcntl.h>
#include <sys/file.h>

#include <QAbstractButton>
#include <QApplication>
#include <QProgressBar>
#include <QThread>
#include <QTimer>
#include <deque>

#include "app/archiver/arc.h"
#include "app/core/sfx_kinds.h"
#include "app/operations/store_files.h"
#include "app/tools/sfx/make_sfx.h"
#include "app/tools/sfx/named_settings.h"
#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/settings/profile.h"
#include "sfx/testing/sample_tree.h"

// Handles the windows that open, one step for each, also those that a step itself opens. Others are closed.
class WindowSteps {
public:
    using Step = std::function<void(QWidget*)>;
    explicit WindowSteps(std::deque<Step> all) : m_steps(std::move(all)) {
        QObject::connect(&m_timer, &QTimer::timeout, [this] { look(); });
        m_timer.start(1);
    }
    ~WindowSteps() { EXPECT_EQ(m_steps.size(), 0u) << "windows did not open"; }

    template <typename Control = QAbstractButton>
    static Control* control(QWidget* window, int number) {
        auto* found = window->findChild<Control*>(QString::number(number));
        if (!found) throw std::runtime_error(window->windowTitle().toStdString() + " lacks " + std::to_string(number));
        return found;
    }
    // After the step has returned, so that the next one gets the window that the button opens.
    static void press(QWidget* window, int number) {
        QMetaObject::invokeMethod(control(window, number), "click", Qt::QueuedConnection);
    }
    // A message box with these words.
    static Step box(const QString& words, int button) {
        return [=](QWidget* window) {
            EXPECT_TRUE(window->accessibleDescription().contains(words))
                << window->accessibleDescription().toStdString();
            press(window, button);
        };
    }

private:
    void look() {
        QWidget* window = QApplication::activeModalWidget();
        if (!window || !window->isVisible() || window->findChild<QProgressBar*>()) return;
        // The window in front has just closed, and the code that opened it has not gone on yet.
        const int level = QThread::currentThread()->loopLevel();
        if (!window->property("loopLevel").isValid()) window->setProperty("loopLevel", level);
        if (window->property("loopLevel") != level) return;
        if (m_steps.empty()) {
            ADD_FAILURE() << (window->windowTitle() + ": " + window->accessibleDescription()).toStdString();
            window->close();
            return;
        }
        const Step step = m_steps.front();
        m_steps.pop_front();
        step(window);
    }

    std::deque<Step> m_steps;
    QTimer m_timer;
};

// For tests of the real stubs, which lie beside this test program.
class BuiltProgramTest : public SampleTreeTest {
protected:
    BuiltProgramTest() { WriteProfileInt({"Option", "ShowBudSfxCfg"}, 0); }
    ~BuiltProgramTest() override {
        // The next test must not meet a server that is about to end.
        if (m_wineLock)
            start({"sh", "-c", "wineserver -k; wineserver -w"}, {.environment = {{"WINEPREFIX", m_winePrefix}}});
    }

    // As the creation dialog and the command line do it.
    int create(CompressFormat format, const std::string& module, const std::filesystem::path& program,
               ArcChoices choices = {}, std::optional<std::string> password = {}) const {
        ArcOperation operation;
        operation.kind = OperationKind::Create;
        operation.choices = std::move(choices);
        operation.choices.format = format;
        operation.choices.sfxModule = module;
        operation.password = std::move(password);
        std::vector<std::string> items;
        for (const auto& item : std::filesystem::directory_iterator(in)) items.push_back(item.path());
        return StoreFiles({.path = program, .type = archiveType(format)}, items, {}, operation).result.code;
    }

    static void saveOptions(const SfxOptions& options) { ASSERT_FALSE(SfxNamedSettings(true).save("試験", options)); }

    // All tests share one prefix in the build folder, one after another: it is large and slow to make.
    ConsoleResult wine(std::vector<std::string> words, const std::string& input = {}) {
        words.insert(words.begin(), "wine");
        return besideWine(words, input);
    }
    // For what starts wine itself.
    ConsoleResult besideWine(const std::vector<std::string>& words, const std::string& input = {}) {
        if (!m_wineLock) {
            m_wineLock.reset(open((m_winePrefix + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
            flock(m_wineLock.get(), LOCK_EX);
            // Its servers must not inherit a pipe that we read to its end.
            start({"sh", "-c", "mkdir -p \"$WINEPREFIX\"; (wineserver -p60; wine wineboot) >/dev/null 2>&1"},
                  wineOptions({}));
        }
        return start(words, wineOptions(input));
    }

    const std::string kavoro = GetProgramFolder() / "kavoro";

private:
    ConsoleOptions wineOptions(const std::string& input) const {
        return {.input = input,
                .environment = {{"WINEPREFIX", m_winePrefix},
                                {"WINEDEBUG", "-all"},
                                {"WINEDLLOVERRIDES", "mscoree=;mshtml=;winemenubuilder.exe=d"}}};
    }

    const std::string m_winePrefix = GetProgramFolder() / "wine";
    Descriptor m_wineLock;
};
