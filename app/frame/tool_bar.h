#pragma once

#include <QToolBar>
#include <vector>

#include "app/frame/command_table.h"

// The main tool bar. Which commands it shows, and in which order, is the user's.
class CMainToolBar : public QToolBar {
    Q_OBJECT

public:
    CMainToolBar(CommandTable& commands, QWidget* parent);

    const std::vector<int>& buttons() const { return m_buttons; }  // command numbers, 0 for a separator
    void setButtons(std::vector<int> buttons);                     // stored at once
    void setDropDown(Cmd command, QMenu* menu);                    // null: a plain button
    void takePictures();                                           // size and theme from the settings

private:
    void fill();

    CommandTable& m_commands;
    std::vector<int> m_buttons;
    std::map<int, QMenu*> m_dropDowns;
};

// Lets the user arrange the buttons; changes show at once.
void CustomizeToolBar(CMainToolBar& bar, const CommandTable& commands, QWidget* owner);
