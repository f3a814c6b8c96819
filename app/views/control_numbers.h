#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace ColumnControl {
constexpr int Columns = 1284, Up = 1803, Down = 1804, TakeLine = 1877, Lines = 1285, LineUp = 1805, LineDown = 1806,
              RemoveLine = 1232;
}  // namespace ColumnControl
