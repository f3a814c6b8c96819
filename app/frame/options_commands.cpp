#include "app/frame/options_commands.h"

#include "app/core/show_options.h"
#include "app/frame/main_frame.h"
#include "app/options/options_dialog.h"

void BindOptionsCommands(CMainFrame& frame) {
    CommandTable& commands = frame.commands();
    commands.bind(Cmd::ShowOptions, [&frame] {
        const bool isSite = frame.document().current().isSite();
        RunOptionsDialog(&frame, isSite ? OptionsPage::FtpHosts : OptionsPage::ShownLast, OptionsPage::All);
    });
    commands.bind(Cmd::ShowTabOptions, [&frame] { RunOptionsDialog(&frame, OptionsPage::Tabs, OptionsPage::Tabs); });
}
