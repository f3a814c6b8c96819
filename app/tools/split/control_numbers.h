#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace SplitControl {
constexpr int Size = 1006, Unit = 1646, MediaSizes = 1495, SizeOfMedium = 1493, OpenAfter = 1198, File = 1081,
              BrowseFile = 1018, Folder = 1001, BrowseFolder = 1017, PieceCount = 1201, JoinByScript = 1062,
              JoinByProgram = 1063, ProgramAlone = 1600, CheckCrc = 1601, Split = 1199, Help = 1026;
}  // namespace SplitControl
