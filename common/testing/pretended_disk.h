#pragma once

// The type that statfs() tells of every disk instead of the real one, as long as it is not 0. The function that does so
// stands in work_folders_test.cpp.
inline unsigned pretendedDisk = 0;
