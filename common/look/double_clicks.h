#pragma once

// Many people click twice on every button. The first click on "OK" closes its dialog, and the second one would choose
// or press whatever lies below: an entry of the list, or the answer to the next question. With large letters a menu may
// find room only over its own title, and the second click would choose one of its commands. From here on it does
// nothing, in all windows. A click somewhere else, or later than a double click may take, always counts.
void EndDoubleClicksWithDialogs();
