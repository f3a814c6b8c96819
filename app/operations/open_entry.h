#pragma once

#include <cstdint>

#include "app/core/desktop.h"

class ArcEntryMap;
class CKAVORODoc;
class QWidget;

// Opens a file of the shown archive in the program that the desktop knows for it, or runs it when it is a program and
// the user agrees. A trial run takes the whole archive out, so that the program finds its neighbours. What fails is
// told.
enum class RunMode { Entry, Trial };
void RunItem(CKAVORODoc& document, QWidget* owner, uint32_t entry, RunMode mode = RunMode::Entry);

// The same with a program that the user has chosen.
void OpenWithProgram(CKAVORODoc& document, QWidget* owner, uint32_t entry, const AssociatedProgram& program);

// Where a link leads inside the archive; the entry itself when it is no link, None when it leads out or nowhere.
uint32_t FollowLinks(const ArcEntryMap& entries, uint32_t entry);
