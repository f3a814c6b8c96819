#pragma once

class QWidget;

// Under X11, GNOME's file manager (43) makes links of what other programs drop on its sidebar, and tells them that it
// copies the files. KDE's desktop and file manager offer a link in the menu that they open at each drop. What is made
// for a drag doesn't stay, so such a link would soon lead nowhere. After a drop this looks for links to such files, on
// the desktop and in the user's other main folders, and puts copies in their place. With other desktops it does
// nothing.
void ReplaceSidebarLinks(QWidget* owner);
