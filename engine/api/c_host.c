/* Other hosts are written in C, too: the header must serve them alone, and its records must be theirs. */
#include "engine/api/zelbor.h"

_Static_assert(sizeof(struct ArcItemInfo) == 622 && offsetof(struct ArcItemInfo, wideName) == 590, "as in C++");
_Static_assert(sizeof(struct ArcEntryChange) == 36, "as in C++");
