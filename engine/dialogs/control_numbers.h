#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace OverwriteControl {
constexpr int Icon = 1010, Question = 1009, ThereIcon = 1105, ThereFacts = 1007, ComingIcon = 1106, ComingFacts = 1102,
              All = 1002, NewerOnly = 1004, Rename = 1011, RenameAll = 1013, Cancel = 1101;
}  // namespace OverwriteControl

namespace CodePageControl {
constexpr int List = 1015, Prompt = 1017;
}  // namespace CodePageControl

namespace CommentControl {
constexpr int Text = 1004;
}  // namespace CommentControl

namespace AskPasswordControl {
constexpr int Skip = 1003, Unmask = 1009, Question = 1008, Password = 1005;
}  // namespace AskPasswordControl

namespace ProgressControl {
constexpr int Phase = 1002, Bar = 1006, Item = 1100, Counts = 1000, TimeLeft = 1001;
}  // namespace ProgressControl

namespace RenameControl {
constexpr int Icon = 1105, Name = 1005;
}  // namespace RenameControl
