#pragma once

#include <string>

#include "common/base/descriptor.h"

class CKAVORODoc;
struct TabData;

// What other programs got from an archive goes along with it when another window takes it over, so that their edits are
// offered there.

// The tab lets go of its copies. Gives their folder for whoever goes on with them; empty: there are none. Until he has
// them the result has to live, or they would count as forgotten.
struct MovedCopies {
    std::string folder;
    Descriptor held;
};
MovedCopies LeaveCopies(TabData& tab);
// The tab shows that archive now. The copies that it has already stay noted beside those that come. Where these cannot
// be had, work in them is rescued at the next start.
void TakeOverCopies(TabData& tab, const std::string& folder);

// The window has closed. Editors may still have something of its archives, which another window may open again: that
// one gets to know of it, and offers their edits then.
void HandOnClosedCopies(CKAVORODoc& document);
// What another window has handed on.
void NoteClosedCopies(CKAVORODoc& document, const std::string& archive, const std::string& folder);
