#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace NameListControl {
constexpr int Names = 1757, Prompt = 1147, Note = 1941, Add = 1754, Edit = 1758, Remove = 1755;
}  // namespace NameListControl

namespace LevelControl {
constexpr int Most = 1102;
}  // namespace LevelControl
