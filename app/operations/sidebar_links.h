#pragma once

class QWidget;

// Under X11, GNOME's file manager (43) makes links of what other programs drop on its sidebar, and tells them that it
// copies the files. What is made for a drag doesn't stay, so such a link would soon lead nowhere. This looks for links
// to such files for a few seconds after a drop, and puts copies in their place. Elsewhere it does nothing.
void ReplaceSidebarLinks(QWidget* owner);
